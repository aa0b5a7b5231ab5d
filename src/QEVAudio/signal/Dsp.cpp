/*
 * Works through blocks of samples: gains, ramps, mixes, layouts, peak levels and first-order
 * ambisonics. The functions keep no state, so what goes on from block to block, such as the gain
 * of a ramp, is the caller's to carry. The peak level and the ambisonic mixes use SSE directly,
 * four samples at a time and then the rest singly. Both ambisonic functions run through one
 * template, which moves the gains only for the fading one.
 */
#include "QEVAudio/signal/Dsp.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "platform/IndependentIterations.h"

// The loop's body follows the macro, uses its `i` and needs an `n` in scope. If an output
// overlapped an input with a shift, say out = in + 1, one iteration would read what another wrote.
#define FOR_EACH_SAMPLE INDEPENDENT_ITERATIONS for (int i = 0; i < n; ++i)

namespace QevHQ::Dsp {

namespace {

/// Adds a mono signal to an ambisonic one. Gains move on by `step` with every frame, if they fade.
template <bool kFades>
void mixIntoField(const float* in, float* out, int n, __m128 gains, __m128 step) {
    // Loads and stores a whole frame at once with the aligned instructions, which fault at
    // addresses that aren't multiples of 16.
    const auto mix = [](float* frame, __m128 gain, __m128 sample) {
        _mm_store_ps(frame, _mm_add_ps(_mm_load_ps(frame), _mm_mul_ps(gain, sample)));
    };
    // Four gains side by side, so that no frame waits for the sum of the one before.
    __m128 gain[4] = {gains, gains, gains, gains};
    // With gains at 0 and a step of 1, the four start at 0, 1, 2, 3; the stride of 4 then takes
    // them to 4, 5, 6, 7 for the next four frames.
    for (int k = 1; kFades && k < 4; ++k) gain[k] = _mm_add_ps(gain[k - 1], step);
    const __m128 stride = _mm_mul_ps(step, _mm_set1_ps(4.0f));
    int i = 0;
    for (; i + 4 <= n; i += 4, out += 16) {
        const __m128 samples = _mm_loadu_ps(in + i);
        // Each shuffle copies one of the four samples to all lanes, where it meets the gains of
        // the four channels.
        mix(out, gain[0], _mm_shuffle_ps(samples, samples, 0x00));
        mix(out + 4, gain[1], _mm_shuffle_ps(samples, samples, 0x55));
        mix(out + 8, gain[2], _mm_shuffle_ps(samples, samples, 0xaa));
        mix(out + 12, gain[3], _mm_shuffle_ps(samples, samples, 0xff));
        for (int k = 0; kFades && k < 4; ++k) gain[k] = _mm_add_ps(gain[k], stride);
    }
    // At most three frames are left. gain[k] already belongs to frame i + k, as the last round
    // moved all four on.
    for (int k = 0; i + k < n; ++k) mix(out + 4 * k, gain[k], _mm_set1_ps(in[i + k]));
}

} // namespace

void ampMono(const float* in, float* out, int n, float gain) {
    FOR_EACH_SAMPLE out[i] = gain * in[i];
}

void rampMono(const float* in, float* out, int n, float gain, float step) {
    // The gain comes from i instead of a running sum, so rounding errors don't pile up over the
    // block.
    FOR_EACH_SAMPLE out[i] = (gain + float(i) * step) * in[i];
}

void mixMono(const float* in, float* out, int n, float gain) {
    // Without this, 0 × NaN or 0 × infinity would put a NaN into the output.
    if (gain == 0.0f) return;
    FOR_EACH_SAMPLE out[i] += gain * in[i];
}

void mixRampMono(const float* in, float* out, int n, float gain, float step) {
    // A ramp that stands still at gain 0 thereby leaves the output alone as well.
    if (step == 0.0f) return mixMono(in, out, n, gain);
    FOR_EACH_SAMPLE out[i] += (gain + float(i) * step) * in[i];
}

void accumulateSignals(const float* in, float* out, int n) { FOR_EACH_SAMPLE out[i] += in[i]; }

void blendMono(const float* a, const float* b, float* out, int n, float gainA, float gainB) {
    FOR_EACH_SAMPLE out[i] = gainA * a[i] + gainB * b[i];
}

void crossFadeMono(const float* from, const float* to, float* out, int n, float way, float step) {
    FOR_EACH_SAMPLE out[i] = from[i] + (way + float(i) * step) * (to[i] - from[i]);
}

bool isFinite(const float* in, int n) {
    constexpr uint32_t exponent = 0x7f800000; // all ones in what isn't a number
    uint32_t found = 0;
    // A test of the bits holds even where the compiler may assume that NaNs don't occur. Findings
    // are gathered without an early exit, so the time doesn't depend on the samples.
    FOR_EACH_SAMPLE found |= (std::bit_cast<uint32_t>(in[i]) & exponent) == exponent;
    return !found;
}

float getPeakLevelMono(const float* in, int n) {
    // −0.0 has only the sign bit set, so the andnot below clears signs: −0.7 becomes 0.7.
    const __m128 signs = _mm_set1_ps(-0.0f);
    __m128 peaks = _mm_setzero_ps();
    int i = 0;
    for (; i + 4 <= n; i += 4) {
        // The order of the operands matters: with a NaN in either, the instruction returns the
        // second, so a NaN sample leaves the peak as it was. The std::max for the remaining
        // samples does the same.
        peaks = _mm_max_ps(_mm_andnot_ps(signs, _mm_loadu_ps(in + i)), peaks);
    }
    float lanes[4];
    _mm_storeu_ps(lanes, peaks);
    float peak = *std::max_element(lanes, lanes + 4);
    for (; i < n; ++i) peak = std::max(peak, std::fabs(in[i]));
    return peak;
}

void interleave2x32(const float* a, const float* b, float* out, int n) {
    FOR_EACH_SAMPLE {
        out[2 * i] = a[i];
        out[2 * i + 1] = b[i];
    }
}

void deinterleave2x32(const float* in, float* a, float* b, int n) {
    FOR_EACH_SAMPLE {
        a[i] = in[2 * i];
        b[i] = in[2 * i + 1];
    }
}

void interleave4x32(const float* a, const float* b, const float* c, const float* d, float* out,
                    int n) {
    FOR_EACH_SAMPLE {
        out[4 * i] = a[i];
        out[4 * i + 1] = b[i];
        out[4 * i + 2] = c[i];
        out[4 * i + 3] = d[i];
    }
}

void deinterleave4x32(const float* in, float* a, float* b, float* c, float* d, int n) {
    FOR_EACH_SAMPLE {
        a[i] = in[4 * i];
        b[i] = in[4 * i + 1];
        c[i] = in[4 * i + 2];
        d[i] = in[4 * i + 3];
    }
}

void mixInterleave2xf32(const float* a, const float* b, float* out, int n) {
    FOR_EACH_SAMPLE {
        out[2 * i] += a[i];
        out[2 * i + 1] += b[i];
    }
}

void mixDeinterleave4xf32(const float* in, float* a, float* b, float* c, float* d, int n) {
    FOR_EACH_SAMPLE {
        a[i] += in[4 * i];
        b[i] += in[4 * i + 1];
        c[i] += in[4 * i + 2];
        d[i] += in[4 * i + 3];
    }
}

void monoToAmbisonicMixInterleaved(const float* in, float* out, int n, const float gains[4]) {
    mixIntoField<false>(in, out, n, _mm_loadu_ps(gains), _mm_setzero_ps());
}

void monoToAmbisonicMixFadeInterleaved(const float* in, float* out, int n, const float from[4],
                                       const float to[4]) {
    const __m128 start = _mm_loadu_ps(from);
    // The last frame stays one step short of `to`, with which the next block can start: from 0 to
    // 1 in 4 frames gives 0, 0.25, 0.5, 0.75. For n = 0 the quotient is useless, but no frame uses
    // it.
    const __m128 step = _mm_div_ps(_mm_sub_ps(_mm_loadu_ps(to), start), _mm_set1_ps(float(n)));
    mixIntoField<true>(in, out, n, start, step);
}

void matrixMultiply4x4(const float a[16], const float b[16], float out[16]) {
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            float sum = 0.0f;
            // Row of a times column of b. Both are still read after the first results are written,
            // which is why out must be separate.
            for (int k = 0; k < 4; ++k) sum += a[4 * row + k] * b[4 * k + column];
            out[4 * row + column] = sum;
        }
    }
}

} // namespace QevHQ::Dsp
