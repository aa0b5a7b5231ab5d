#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "platform/RunProgram.h"
#include "platform/TemporaryFile.h"

/// Runs an example and keeps the stereo sound that it makes.
class Recording {
public:
    /// Of one that plays it. The `aplay` in this folder takes the player's place.
    explicit Recording(const std::string& program) {
        const TemporaryFile file;
        const std::string folders = PROJECT_FOLDER "/tests/examples:" + std::string(getenv("PATH"));
        const std::string target = file.path();
        EXPECT_EQ(runProgram({"env", "PATH=" + folders, "RECORDING=" + target, program}), 0);
        std::istringstream bytes(file.bytes());
        for (float sample; bytes.read(reinterpret_cast<char*>(&sample), sizeof sample);)
            samples_.push_back(sample);
    }

    /// Of one that writes a WAV file, the first of its arguments.
    static Recording ofFile(const std::string& program, std::vector<std::string> arguments = {}) {
        const TemporaryFile file;
        arguments.insert(arguments.begin(), {program, file.path()});
        EXPECT_EQ(runProgram(arguments), 0);
        std::istringstream bytes(file.bytes());
        constexpr int headerLength = 44;
        bytes.ignore(headerLength);
        Recording recording;
        for (int16_t sample; bytes.read(reinterpret_cast<char*>(&sample), sizeof sample);)
            recording.samples_.push_back(sample / 32768.0f);
        return recording;
    }

    bool operator==(const Recording&) const = default;

    double seconds() const { return double(samples_.size()) / 2 / 48000; }

    /// By how many decibels the left ear gets more than the right one.
    double leftOverRight(double from, double to) const {
        return level(0, from, to) - level(1, from, to);
    }
    double level(int ear, double from, double to) const {
        double energy = 0;
        for (auto i = size_t(from * 48000); i < size_t(to * 48000); ++i) {
            const double sample = samples_.at(2 * i + ear);
            energy += sample * sample;
        }
        return 10 * std::log10(energy / ((to - from) * 48000) + 1e-12);
    }
    /// In decibels below full level.
    double peak() const {
        const auto [lowest, highest] = std::ranges::minmax(samples_);
        return 20 * std::log10(std::max(-lowest, highest));
    }

private:
    Recording() = default;

    std::vector<float> samples_;
};
