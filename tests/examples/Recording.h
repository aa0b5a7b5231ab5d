#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iterator>

/// Runs an example and reads the samples that it writes into a file of this name.
class Recording {
public:
    Recording(const std::string& program, const std::string& name) {
        const std::string path = testing::TempDir() + name;
        const std::string command = program + " " + path + " > /dev/null";
        EXPECT_EQ(std::system(command.c_str()), 0);
        std::ifstream file(path, std::ios::binary);
        constexpr int headerLength = 44;
        file.ignore(headerLength);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        samples_.resize(bytes.size() / sizeof(int16_t));
        std::copy_n(bytes.data(), samples_.size() * sizeof(int16_t),
                    reinterpret_cast<char*>(samples_.data()));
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
            const double sample = samples_.at(2 * i + ear) / 32768.0;
            energy += sample * sample;
        }
        return 10 * std::log10(energy / ((to - from) * 48000) + 1e-12);
    }
    /// In decibels below full level.
    double peak() const {
        const auto [lowest, highest] = std::ranges::minmax(samples_);
        return 20 * std::log10(std::max<int>(-lowest, highest) / 32768.0);
    }

private:
    std::vector<int16_t> samples_;
};
