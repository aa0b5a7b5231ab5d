#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "platform/TemporaryFile.h"

/// Runs an example and keeps the stereo sound that it makes.
class Recording {
public:
    /// Of one that writes raw floats to the standard output.
    explicit Recording(const std::string& program) {
        FILE* output = popen(program.c_str(), "r");
        EXPECT_TRUE(output);
        if (!output) return;
        for (float sample; std::fread(&sample, sizeof sample, 1, output) == 1;)
            samples_.push_back(sample);
        EXPECT_EQ(pclose(output), 0);
    }

    /// Of one that writes a WAV file.
    static Recording ofFile(const std::string& program) {
        const TemporaryFile file;
        const std::string command = program + " " + file.path() + " > /dev/null";
        EXPECT_EQ(std::system(command.c_str()), 0);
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
