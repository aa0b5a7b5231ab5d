/*
 * Transforms complex arrays by treating them as four interleaved sequences, one in each lane.
 * Forward, the values are sorted into vectors, run through the radix passes and merged into one
 * spectrum; the inverse splits the spectrum first and ends by interleaving the values. The passes
 * alternate between the work array and the caller's output, so these two must not overlap. `build`
 * has to succeed before either direction is used.
 */
#include "math/FFTComplex.h"

#include "math/FFTLanes.h"
#include "math/FFTPasses.h"
#include "math/FFTShort.h"
#include "math/WorkArray.h"

namespace qeva::math {

namespace {

/// From the lanes' spectra to the one of all.
void cplx_finalize(size_t Ncvec, const ComplexVector* input, float* output, const Vector4* e,
                   bool ordered) {
    for (size_t k = 0; k < Ncvec; k += 4, e += 6) {
        ComplexVector z[4] = {input[k], input[k + 1], input[k + 2], input[k + 3]};
        mergeLanes(z, e);
        for (size_t q = 0; q < 4; ++q) {
            // For 32 values, k = 4 and q = 1 give bins 12 to 15. Ordered, they start at float 24;
            // otherwise they are pair 5, at float 40.
            if (ordered)
                storeComplex(z[q], output + 2 * (k + q * Ncvec));
            else
                reinterpret_cast<ComplexVector*>(output)[k + q] = z[q];
        }
    }
}

/// The inverse of cplx_finalize, times four.
void cplx_preprocess(size_t Ncvec, const float* input, ComplexVector* output, const Vector4* e,
                     bool ordered) {
    // Four bins use six vectors of `e`: three twiddles, each with its real and its imaginary part.
    for (size_t k = 0; k < Ncvec; k += 4, e += 6) {
        ComplexVector z[4];
        for (size_t q = 0; q < 4; ++q)
            z[q] = ordered ? loadComplex(input + 2 * (k + q * Ncvec))
                           : reinterpret_cast<const ComplexVector*>(input)[k + q];
        splitLanes(z, e);
        for (size_t i = 0; i < 4; ++i) output[k + i] = z[i];
    }
}

template <bool inverse>
void transform_internal(const FFTPlan& setup, const float* input, float* output, Vector4* work,
                        bool ordered) {
    const size_t n = setup.Ncvec;
    if (n == 0) return transformShort<inverse>(setup, input, output);
    // The room is as large as the output: 2N floats.
    if (!work) {
        return withWorkArray<Vector4>(2 * n, [&](Vector4* room) {
            transform_internal<inverse>(setup, input, output, room, ordered);
        });
    }

    auto* const out = reinterpret_cast<ComplexVector*>(output);
    auto* const room = reinterpret_cast<ComplexVector*>(work);
    const auto* const e = reinterpret_cast<const Vector4*>(setup.e);
    const auto pass = [&](ComplexVector* first) {
        return FFTComplexPasses<inverse>::cfftf1_ps(n, first, room, out, setup.twiddle, setup.ifac);
    };
    if constexpr (inverse) {
        // Reads the whole spectrum before anything is written to `output`, so here both may be the
        // same array.
        cplx_preprocess(n, input, room, e, ordered);
        // The passes may end in either array. Their factor N/4 and the four from splitting make N.
        const ComplexVector* result = pass(room);
        for (size_t i = 0; i < n; ++i) storeComplex(result[i], output + 8 * i);
    } else {
        // Where the passes begin so that they end in the work array.
        ComplexVector* first = setup.ifac[1] % 2 == 0 ? room : out;
        // Two passes go from room to out to room, three from out to room to out to room. The
        // merging then never reads from the array it fills.
        for (size_t i = 0; i < n; ++i) first[i] = loadComplex(input + 8 * i);
        cplx_finalize(n, pass(first), output, e, ordered);
    }
}

} // namespace

bool FFTComplexBase<float>::Setup::build(int length) {
    if (length == N) return N != 0;
    // The old tables go before the new length is checked, so a refused length doesn't keep the
    // former plan.
    release();
    if (buildShort(length, 8)) return true;
    // Four lanes, merged four bins at a time, need a multiple of 16. 48 leaves 12 = 3 × 4 for the
    // passes; 112 leaves 28, with a factor 7 that has no butterfly.
    if (length <= 0 || length % 16 != 0 || !factorise(length / 4, {5, 3, 4, 2})) return false;
    allocate(length, 6 * size_t(length / 4), 2 * size_t(length / 4));
    Ncvec = length / 4;
    fillMergingTwiddles();
    cffti1_ps();
    return true;
}

void FFTComplexBase<float>::Setup::forward(const float* values, float* spectrum, Vector4* work,
                                           bool ordered) const {
    transform_internal<false>(*this, values, spectrum, work, ordered);
}

// `ordered` must be the same as in the forward call, as the spectrum doesn't tell its layout.
void FFTComplexBase<float>::Setup::inverse(const float* spectrum, float* values, Vector4* work,
                                           bool ordered) const {
    transform_internal<true>(*this, spectrum, values, work, ordered);
}

} // namespace qeva::math
