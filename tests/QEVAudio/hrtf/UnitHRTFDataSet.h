#pragma once

#include <vector>

#include "QEVAudio/hrtf/HRTFDataSet.h"

/// A flat HRTF, in the layout of the built-in set at 48 kHz: every filter is 1 at tap 0, whatever
/// the direction and the ear. Whoever renders with it can count samples.
class UnitHRTFDataSet {
public:
    static constexpr int kDirections = 439;
    static constexpr int kShChannels = 81;

    UnitHRTFDataSet() {
        for (size_t row = 0; row < 2 * kDirections; ++row) hrirs[row * 128] = 1.0f;
        for (size_t ear = 0; ear < 2; ++ear) {
            // The first harmonic alone is the same in every direction.
            const size_t first = ear * kShChannels * 256;
            shHrirs[first] = 1.0f;
            for (size_t k = 0; k < 256; ++k) shMagnitudes[first + k] = 1.0f;
        }
        set.hrirs = hrirs.data();
        set.delays = delays.data();
        set.shHrirs = shHrirs.data();
        set.shMagnitudes = shMagnitudes.data();
    }
    UnitHRTFDataSet(const UnitHRTFDataSet&) = delete;
    UnitHRTFDataSet& operator=(const UnitHRTFDataSet&) = delete;

    std::vector<float> hrirs = std::vector<float>(2 * kDirections * 128);
    std::vector<int> delays = std::vector<int>(2 * kDirections, 45);
    std::vector<float> shHrirs = std::vector<float>(2 * kShChannels * 256);
    std::vector<float> shMagnitudes = std::vector<float>(2 * kShChannels * 256);
    HRTFDataSet set = QevHQ::builtInHRTFDataSet(48000);
};
