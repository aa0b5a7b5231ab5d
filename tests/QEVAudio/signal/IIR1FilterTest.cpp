/*
 * Measures each filter mode by its impulse response. The plain sum of the response is the gain at
 * zero frequency, and the sum with alternating signs is the gain at half the sampling rate.
 */
#include "QEVAudio/signal/IIR1Filter.h"

#include <gtest/gtest.h>

namespace QevHQ::Dsp {
namespace {

TEST(IIR1Filter, GainsAtBothEndsOfTheSpectrum) {
    const struct {
        FilterMode mode;
        float amount;
        double low, high;
    } cases[] = {
        {FilterMode::Off, 0.5f, 1, 1},
        {FilterMode::LowPass, 0, 1, 1},
        {FilterMode::LowPass, 0.5f, 1, 1.0 / 49}, // a pole at ¾: (¼ ÷ 1¾)²
        {FilterMode::LowPass, 7, 0, 0},
        {FilterMode::HighPass, 0.5f, 0, 1},
        {FilterMode::AllPass, 0.5f, 1, -1},
    };
    for (const auto& c : cases) {
        float response[200] = {1};
        IIR1Filter filter(c.mode, c.amount);
        // The filter runs in place and in two uneven calls, so the sums come out right only if its
        // state carries over from the first call to the second.
        filter.processBuffer(response, response, 77);
        filter.processBuffer(response + 77, response + 77, 123);
        double low = 0, high = 0;
        for (int i = 0; i < 200; ++i) {
            low += response[i];
            high += i % 2 ? -response[i] : response[i];
        }
        EXPECT_NEAR(low, c.low, 1e-5) << int(c.mode) << " " << c.amount;
        EXPECT_NEAR(high, c.high, 1e-5) << int(c.mode) << " " << c.amount;
    }
}

} // namespace
} // namespace QevHQ::Dsp
