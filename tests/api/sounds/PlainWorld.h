#pragma once

#include <numeric>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"
#include "api/sounds/SoundWorld.h"
#include "render/Signals.h"

/// An HRTF for numbers worked out on paper. A point is heard as it is, from every direction. Its
/// harmonics make each ear a cardioid: ½ W + ½ Y on the left, and ½ W − ½ Y on the right.
struct PlainHRTF : UnitHRTFDataSet {
    PlainHRTF() {
        constexpr int row = 256;
        for (const int ear : {0, 1}) {
            for (const int channel : {0, 1}) {
                const int first = (ear * kShChannels + channel) * row;
                const float gain = ear == 1 && channel == 1 ? -0.5f : 0.5f;
                shHrirs[first] = gain;
                std::fill_n(&shMagnitudes[first], row, gain);
            }
        }
    }
};

/// A context that hears through a PlainHRTF, and whose reflections have no jitter.
struct PlainWorld : PlainHRTF, SoundWorld {
    /// The gain of everything on its way to the ears.
    static constexpr float headroom = 0.4f;
    /// What the convolution's transforms may round off a sample of about 1.
    static constexpr float rounding = 1e-5f;

    explicit PlainWorld(uint32_t blockLength = 256) : SoundWorld(blockLength) {
        useHRTF();
        qevAudio_Enable(context, qevAudioEnable_ReflectionJitter, 0);
    }

    /// Again after a change of `set` or its tables.
    void useHRTF() {
        int32_t index = 0;
        EXPECT_EQ(qevAudio_RegisterHRTFDataSet(context, &set, &index), qevAudioSuccess);
        EXPECT_EQ(qevAudio_SetHRTFDataSetIndex(context, index), qevAudioSuccess);
    }

    /// Renders a block of a sound in which one sample is 1. The others are inaudible, but no pause.
    void click(int32_t sound = 0, int sample = 0) {
        std::vector<float> input(blockLength, 1e-9f);
        input[sample] = 1;
        render(sound, input.data());
    }

    /// The gain at 0 Hz with which an ear has heard a click, apart from the headroom.
    static double gainOf(const std::vector<float>& ear) {
        return std::accumulate(ear.begin(), ear.end(), 0.0) / headroom;
    }

    /// Samples by which the last click reached the left ear after the right one.
    int leftLag() const {
        return int(signals::onset(left, 0, rounding)) - int(signals::onset(right, 0, rounding));
    }

    /// With the default head, the lag of a sound on the right. The radius is 10.92 samples, and the
    /// ears' delays are (π/2 + π/2) and (π/2 − 1) radii: 34 and 6 whole samples.
    static constexpr int lagFromTheRight = 28;
};
