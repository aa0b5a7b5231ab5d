#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "dsp/convolution/Convolution.h"
#include "math/LargestError.h"
#include "platform/CountingAllocator.h"

using Samples = std::vector<float>;

/// The response's samples that aren't 0: a direct convolution with so few is cheap and exact.
struct Impulse {
    size_t sample;
    float gain;
};
using Impulses = std::vector<Impulse>;

inline qeva::AudioBuffer responseOf(const Impulses& impulses) {
    qeva::AudioBuffer ir;
    ir.resize(1, impulses.empty() ? 0 : impulses.back().sample + 1);
    std::fill_n(ir.channel(0), ir.frames(), 0.0f);
    for (const Impulse& impulse : impulses) ir.channel(0)[impulse.sample] = impulse.gain;
    return ir;
}

/// One instance in a context of its own, at 48 kHz unless a request says otherwise.
class Convolver {
public:
    explicit Convolver(const qeva::Convolution::InstanceRequest& channels = {}, float rate = 48000)
        : channels(channels),
          context(engine.newContext({.sampleRate = rate})),
          instance(engine.newInstance(context, channels)) {}

    /// At 48 kHz; two first partitions.
    static constexpr size_t delay = 256;

    void setIR(const Impulses& impulses, float transitionTime = 0.02f) {
        EXPECT_TRUE(engine.setIR(context, instance, responseOf(impulses),
                                 {.transitionTime = transitionTime}));
    }

    /// Renders a block in place. Every input gets the same samples.
    void play(const Samples& input) {
        buffer.resize(std::max<size_t>(1, channels.inputChannelCount), input.size());
        for (size_t i = 0; i < buffer.channels(); ++i) std::ranges::copy(input, buffer.channel(i));
        const qeva::Convolution::InstanceBuffer element{instance, &buffer, &buffer};
        ASSERT_TRUE(engine.convolve(context, &element, 1, input.size()));
    }

    /// Renders the input block by block and returns the first output.
    Samples play(const Samples& input, size_t blockLength) {
        Samples output;
        for (size_t done = 0; done < input.size(); done += blockLength) {
            const auto block = input.begin() + done;
            play(Samples(block, block + std::min(blockLength, input.size() - done)));
            output.insert(output.end(), buffer.channel(0), buffer.channel(0) + buffer.frames());
        }
        return output;
    }

    const qeva::Convolution::InstanceRequest channels;
    qeva::Convolution engine;
    const size_t context;
    const size_t instance;
    qeva::AudioBuffer buffer;
};

inline Samples whiteNoise(size_t length) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> value(-1, 1);
    Samples samples(length);
    for (float& sample : samples) sample = value(random);
    return samples;
}

/// Compares with the definition of a convolution, to 1e-5 of its peak.
inline void expectConvolved(const Samples& input, const Impulses& impulses, const Samples& output,
                            size_t delay = Convolver::delay) {
    ASSERT_EQ(output.size(), input.size());
    std::vector<double> expected(input.size());
    for (const Impulse& impulse : impulses) {
        for (size_t t = impulse.sample + delay; t < input.size(); ++t)
            expected[t] += double(impulse.gain) * input[t - impulse.sample - delay];
    }
    double peak = 0;
    LargestError error;
    size_t where = 0;
    for (size_t t = 0; t < input.size(); ++t) {
        peak = std::max(peak, std::abs(expected[t]));
        if (error.add(output[t] - expected[t])) where = t;
    }
    EXPECT_GT(peak, 0);
    EXPECT_LT(error.value(), 1e-5 * peak) << "at sample " << where;
}
