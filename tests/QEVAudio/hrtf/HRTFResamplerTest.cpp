/*
 * Resamples a bell-shaped response in place and compares it with the same bell computed at the new
 * rate.
 */
#include "QEVAudio/hrtf/HRTFResampler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace QevHQ {
namespace {

double bell(double x) { return std::exp(-(x - 60) * (x - 60) / (2 * 6 * 6)); }

TEST(HRTFResampler, KeepsTheShapeOfAResponse) {
    const struct {
        int from, to;
        double shift, tolerance;
    } cases[] = {
        {48000, 44100, 0.022, 1e-4}, {48000, 32000, 0.022, 1e-3}, {48000, 16000, 0.022, 1e-3},
        {44100, 48000, 3.022, 1e-3}, {16000, 48000, 9.022, 1e-3}, {48000, 48000, 0, 1e-7},
    };
    for (const auto& c : cases) {
        float response[128];
        for (int i = 0; i < 128; ++i) response[i] = float(bell(i));
        HRTFResampler(c.from, c.to).resampleInPlace(response);
        // 128 samples at 48 kHz become 42 at 16 kHz, and the rest must be zero. Going up, the
        // response is cut off at 128.
        const int length = std::min(128, 128 * c.to / c.from);
        for (int k = 0; k < 128; ++k) {
            // Maps an output sample back to the input: from 48 to 16 kHz, sample 20 is the bell at
            // (20 - 0.022) * 3 = 59.93.
            const double expected = k < length ? bell((k - c.shift) * c.from / c.to) : 0;
            ASSERT_NEAR(response[k], expected, c.tolerance)
                << c.from << " to " << c.to << ": " << k;
        }
    }
}

} // namespace
} // namespace QevHQ
