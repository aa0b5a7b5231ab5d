#pragma once

#include <xmmintrin.h>

#include "math/SIMDScalar.h"

namespace qeva {

/// Multiplies the spectra of inputs bin by bin with a factor for each of some rows, and sums up for
/// each row. All spectra are as the real transform leaves them when it doesn't order them.
///
/// Two inputs and two rows at a time suit the processor best. Long responses don't fit into its
/// near caches, so that loading them is what takes the time.
template <size_t inputCount, size_t rows>
struct SpectralProduct {
    const float* inputs[inputCount];
    const float* factors[inputCount][rows];
    float* sums[rows];

    void write(size_t length) const { run(*this, length, false); }
    /// Adds to what the sums hold.
    void add(size_t length) const { run(*this, length, true); }

private:
    /// The copy lets the compiler see that storing sums doesn't change the pointers.
    static void run(const SpectralProduct product, size_t length, bool add) {
        // Two real bins share the first place. They are done apart.
        float first[rows], second[rows];
        for (size_t r = 0; r < rows; ++r) {
            first[r] = product.sumReal(r, 0, add);
            second[r] = product.sumReal(r, 4, add);
        }
        for (size_t i = 0; i < length; i += 16) {
            product.prefetch(i + 512);
            product.sumGroup(i, add);
            product.sumGroup(i + 8, add);
        }
        for (size_t r = 0; r < rows; ++r) {
            product.sums[r][0] = first[r];
            product.sums[r][4] = second[r];
        }
    }

    float sumReal(size_t row, size_t i, bool add) const {
        float sum = add ? sums[row][i] : 0.0f;
        for (size_t k = 0; k < inputCount; ++k) sum += inputs[k][i] * factors[k][row][i];
        return sum;
    }

    /// Four complex bins.
    void sumGroup(size_t i, bool add) const {
        using math::Vector4;
        Vector4 re[rows], im[rows];
        for (size_t r = 0; add && r < rows; ++r) {
            re[r] = Vector4::load(sums[r] + i);
            im[r] = Vector4::load(sums[r] + i + 4);
        }
        for (size_t k = 0; k < inputCount; ++k) {
            const Vector4 xRe = Vector4::load(inputs[k] + i);
            const Vector4 xIm = Vector4::load(inputs[k] + i + 4);
            for (size_t r = 0; r < rows; ++r) {
                const Vector4 fRe = Vector4::load(factors[k][r] + i);
                const Vector4 fIm = Vector4::load(factors[k][r] + i + 4);
                re[r] += xRe * fRe - xIm * fIm;
                im[r] += xRe * fIm + xIm * fRe;
            }
        }
        for (size_t r = 0; r < rows; ++r) {
            re[r].store(sums[r] + i);
            im[r].store(sums[r] + i + 4);
        }
    }

    /// Fetches a cache line of each spectrum, which may lie beyond its end.
    void prefetch(size_t i) const {
        for (size_t k = 0; k < inputCount; ++k) {
            _mm_prefetch(inputs[k] + i, _MM_HINT_T0);
            for (size_t r = 0; r < rows; ++r) _mm_prefetch(factors[k][r] + i, _MM_HINT_T0);
        }
    }
};

} // namespace qeva
