#include "math/FFTReal.h"

#include <algorithm>

#include "math/FFTLanes.h"
#include "math/FFTPasses.h"
#include "math/FFTShort.h"
#include "math/WorkArray.h"

namespace qeva::math {

namespace {

/// Four conjugates from falling bins: the place of the first, and that of the three below it.
ComplexVector loadMirrored(const float* first, const float* rest) {
    const auto pair = [](const float* p) { return reinterpret_cast<const __m64*>(p); };
    const __m128 zero = _mm_setzero_ps();
    const __m128 a = _mm_loadh_pi(_mm_loadl_pi(zero, pair(first)), pair(rest));
    const __m128 b = _mm_loadh_pi(_mm_loadl_pi(zero, pair(rest - 2)), pair(rest - 4));
    return {_mm_shuffle_ps(a, b, _MM_SHUFFLE(2, 0, 2, 0)),
            -Vector4(_mm_shuffle_ps(a, b, _MM_SHUFFLE(3, 1, 3, 1)))};
}

void storeMirrored(ComplexVector z, float* first, float* rest) {
    const auto pair = [](float* p) { return reinterpret_cast<__m64*>(p); };
    const Vector4 im = -z.im;
    const __m128 a = _mm_unpacklo_ps(z.re.lanes, im.lanes);
    const __m128 b = _mm_unpackhi_ps(z.re.lanes, im.lanes);
    _mm_storel_pi(pair(first), a);
    _mm_storeh_pi(pair(rest), a);
    _mm_storel_pi(pair(rest - 2), b);
    _mm_storeh_pi(pair(rest - 4), b);
}

/// Replaces lane 0 of a complex vector.
ComplexVector withFirst(ComplexVector z, Vector4 re, Vector4 im) {
    return {_mm_move_ss(z.re.lanes, re.lanes), _mm_move_ss(z.im.lanes, im.lanes)};
}

/// From the lanes' spectra to the one of all. When ordered, its bins rise in two quarters; the
/// other two mirror the upper half, so there they fall.
void real_finalize(size_t Ncvec, const Vector4* input, float* output, const Vector4* e,
                   bool ordered) {
    const size_t n = 2 * Ncvec;
    // Bins N/8 and 3N/8.
    const Vector4 last = input[n - 1];
    Vector4 x[4] = {last[0], last[1], last[2], last[3]};
    Butterfly<4>::analyse<true>(x);
    for (size_t k = 0; k < Ncvec; k += 4, e += 6) {
        // The lanes' spectra begin with Re 0 alone.
        ComplexVector z[4];
        z[0] = k ? ComplexVector{input[2 * k - 1], input[2 * k]} : ComplexVector{input[0], 0.0f};
        for (size_t i = 1; i < 4; ++i) z[i] = {input[2 * (k + i) - 1], input[2 * (k + i)]};
        mergeLanes(z, e);
        // Bins 0 and N/2 are real: one stands where the imaginary part of the other would be.
        if (k == 0) z[0] = withFirst(z[0], z[0].re, z[2].re);
        if (ordered) {
            float* top = output + 4 * n - 2 * k;
            storeMirrored(z[2], k ? top : output, top - 2);
            storeMirrored(z[3], output + 2 * (n - k), output + 2 * (n - k) - 2);
            storeComplex(z[0], output + 2 * k);
            storeComplex(z[1], output + 2 * (n + k));
        } else {
            // Where N/2 and a second N/4 would be there is room for the last two bins.
            if (k == 0) {
                z[2] = withFirst(z[2], x[0], x[1]);
                z[3] = withFirst(z[3], x[2], x[3]);
            }
            for (size_t q = 0; q < 4; ++q) reinterpret_cast<ComplexVector*>(output)[k + q] = z[q];
        }
    }
    if (!ordered) return;
    output[n] = x[0].x();
    output[n + 1] = x[1].x();
    output[3 * n] = x[2].x();
    output[3 * n + 1] = x[3].x();
}

/// The inverse of real_finalize, times four.
void real_preprocess(size_t Ncvec, const float* input, Vector4* output, const Vector4* e,
                     bool ordered) {
    const size_t n = 2 * Ncvec;
    Vector4 x[4] = {input[n], input[n + 1], input[3 * n], input[3 * n + 1]};
    for (size_t k = 0; k < Ncvec; k += 4, e += 6) {
        ComplexVector z[4];
        if (ordered) {
            const float* top = input + 4 * n - 2 * k;
            z[0] = loadComplex(input + 2 * k);
            z[1] = loadComplex(input + 2 * (n + k));
            z[2] = loadMirrored(k ? top : input, top - 2);
            z[3] = loadMirrored(input + 2 * (n - k), input + 2 * (n - k) - 2);
        } else {
            for (size_t q = 0; q < 4; ++q)
                z[q] = reinterpret_cast<const ComplexVector*>(input)[k + q];
            if (k == 0) {
                for (size_t i = 0; i < 4; ++i) x[i] = i % 2 ? z[2 + i / 2].im : z[2 + i / 2].re;
                z[3] = withFirst(z[3], z[1].re, -z[1].im);
            }
        }
        // As in real_finalize, bin N/2 stands where the imaginary part of bin 0 would be.
        if (k == 0) {
            z[2] = withFirst(z[2], z[0].im, 0.0f);
            z[0] = withFirst(z[0], z[0].re, 0.0f);
        }
        splitLanes(z, e);
        for (size_t i = 1; i < 4; ++i) {
            output[2 * (k + i) - 1] = z[i].re;
            output[2 * (k + i)] = z[i].im;
        }
        if (k == 0) {
            output[0] = z[0].re;
        } else {
            output[2 * k - 1] = z[0].re;
            output[2 * k] = z[0].im;
        }
    }
    Butterfly<4>::synthesise<true>(x);
    output[n - 1] = Vector4(x[0].x(), x[1].x(), x[2].x(), x[3].x());
}

/// Through the complex sum, whose upper half mirrors the lower.
template <bool inverse>
void transformShortReal(const FFTPlan& plan, const float* input, float* output) {
    const int N = plan.N;
    float z[32] = {};
    if constexpr (inverse) {
        for (int i = 0; i < N; ++i) z[i == 1 ? N : i] = input[i];
        for (int k = 1; k < N / 2; ++k) {
            z[2 * (N - k)] = z[2 * k];
            z[2 * (N - k) + 1] = -z[2 * k + 1];
        }
    } else {
        for (int i = 0; i < N; ++i) z[2 * i] = input[i];
    }
    transformShort<inverse>(plan, z, z);
    for (int i = 0; i < N; ++i) output[i] = inverse ? z[2 * i] : z[i == 1 ? N : i];
}

template <bool inverse>
void transform_internal(const FFTPlan& setup, const float* input, float* output, Vector4* work,
                        bool ordered) {
    const size_t vectors = 2 * size_t(setup.Ncvec);
    if (vectors == 0) return transformShortReal<inverse>(setup, input, output);
    if (!work) {
        return withWorkArray<Vector4>(vectors, [&](Vector4* room) {
            transform_internal<inverse>(setup, input, output, room, ordered);
        });
    }

    // The passes go to and fro between two arrays, so their parity says where to begin for the
    // result to end in the output. An even number of them can't do that in place: it takes a copy.
    using Passes = FFTRealPasses<Vector4>;
    auto* const out = reinterpret_cast<Vector4*>(output);
    const auto* const e = reinterpret_cast<const Vector4*>(setup.e);
    const bool even = setup.ifac[1] % 2 == 0;
    Vector4* result;
    if constexpr (inverse) {
        Vector4* first = even && input != output ? out : work;
        real_preprocess(setup.Ncvec, input, first, e, ordered);
        result = Passes::rfftb1_ps(vectors, first, work, out, setup.twiddle, setup.ifac);
    } else {
        const auto* in = reinterpret_cast<const Vector4*>(input);
        const Vector4* merged = Passes::rfftf1_ps(vectors, in, even ? work : out, even ? out : work,
                                                  setup.twiddle, setup.ifac);
        result = merged == out ? work : out;
        real_finalize(setup.Ncvec, merged, reinterpret_cast<float*>(result), e, ordered);
    }
    if (result != out) std::copy_n(result, vectors, out);
}

} // namespace

bool FFTRealBase<float>::Setup::build(int length) {
    if (length == N) return N != 0;
    release();
    if (buildShort(length, 16)) return true;
    if (length <= 0 || length % 32 != 0 || !factorise(length / 4, {4, 2, 3, 5})) return false;
    allocate(length, 6 * size_t(length / 8), length / 4);
    Ncvec = length / 8;
    fillMergingTwiddles();
    rffti1_ps();
    return true;
}

void FFTRealBase<float>::Setup::forward(const float* samples, float* spectrum, Vector4* work,
                                        bool ordered) const {
    transform_internal<false>(*this, samples, spectrum, work, ordered);
}

void FFTRealBase<float>::Setup::inverse(const float* spectrum, float* samples, Vector4* work,
                                        bool ordered) const {
    transform_internal<true>(*this, spectrum, samples, work, ordered);
}

template <size_t B>
bool FFTRealBase<SIMDArray<float, B, 4>>::Setup::build(int length) {
    if (length == N) return N != 0;
    release();
    if (length <= 0 || length % 2 != 0 || !factorise(length, {4, 2, 3, 5})) return false;
    allocate(length, 0, length);
    Ncvec = length / 2;
    rffti1_ps();
    return true;
}

template <size_t B>
void FFTRealBase<SIMDArray<float, B, 4>>::Setup::forward(const Element* samples, Element* spectrum,
                                                         Element* work) const {
    if (N == 0) return;
    if (!work) {
        return withWorkArray<Element>(N, [&](Element* room) { forward(samples, spectrum, room); });
    }
    const Element* result =
        FFTRealPasses<Element>::rfftf1_ps(N, samples, work, spectrum, twiddle, ifac);
    const Element nyquist = result[N - 1];
    std::copy_backward(result + 1, result + N - 1, spectrum + N);
    spectrum[0] = result[0];
    spectrum[1] = nyquist;
}

template struct FFTRealBase<SIMDArray<float, 4, 4>>;
template struct FFTRealBase<SIMDArray<float, 8, 4>>;
template struct FFTRealBase<SIMDArray<float, 12, 4>>;

} // namespace qeva::math
