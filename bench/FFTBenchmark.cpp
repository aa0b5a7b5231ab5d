// The real FFT against pffft: both with ordered spectra, on the same buffers, in turns. Prints the
// median ratio of their times, which other work on the machine hardly moves, and fails above 1.2.

#include <pffft.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "math/FFTReal.h"

namespace {

constexpr double highestRatio = 1.2;

// The mean time of one call. The clock is read only around the whole batch, so its own cost is
// spread over the repeats, which must not be zero.
template <typename Transform>
double nanoseconds(int repeats, Transform transform) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < repeats; ++i) transform();
    const std::chrono::duration<double, std::nano> elapsed =
        std::chrono::steady_clock::now() - start;
    return elapsed.count() / repeats;
}

// Works on a copy, as nth_element reorders it. The 301 rounds have a true middle, at index 150.
double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// Runs the two in turns and judges by the median of the ratios within rounds, not by the ratio of
// the median times that it prints beside it.
template <typename Ours, typename Theirs>
bool compare(int length, const char* what, Ours ours, Theirs theirs) {
    // Longer transforms repeat less, which keeps batches similar in length: 1,562 calls at 256
    // points, 390 at 1,024 and 97 at 4,096. Lengths above 400,000 would give no repeats.
    const int repeats = 400'000 / length;
    std::vector<double> ourTimes, theirTimes, ratios;
    for (int round = 0; round < 301; ++round) {
        ourTimes.push_back(nanoseconds(repeats, ours));
        theirTimes.push_back(nanoseconds(repeats, theirs));
        ratios.push_back(ourTimes.back() / theirTimes.back());
    }
    const double ratio = median(ratios);
    std::printf("%6d  %-18s %8.0f ns  pffft %8.0f ns  ratio %.2f%s\n", length, what,
                median(ourTimes), median(theirTimes), ratio,
                ratio > highestRatio ? "  TOO SLOW" : "");
    return ratio <= highestRatio;
}

} // namespace

int main() {
    bool fastEnough = true;
    for (int length : {256, 1024, 4096}) {
        qeva::math::FFTReal<float> fft(length);
        PFFFT_Setup* pffft = pffft_new_setup(length, PFFFT_REAL);
        // Silence, so that values can't grow from one transform in place to the next.
        std::vector<qeva::math::Vector4> buffers[3];
        // A quarter as many vectors of four floats hold length floats. The element type matters,
        // since pffft needs buffers aligned to 16 bytes.
        for (auto& buffer : buffers) buffer.resize(length / 4);
        auto* const input = reinterpret_cast<float*>(buffers[0].data());
        auto* const output = reinterpret_cast<float*>(buffers[1].data());
        auto* const work = buffers[2].data();
        auto* const pffftWork = reinterpret_cast<float*>(work);

        // The first pass writes to a separate buffer, the second back over the input.
        for (float* target : {output, input}) {
            const bool inPlace = target == input;
            // Unlike &&, &= still calls compare() after a failure, so the whole table gets
            // printed.
            fastEnough &= compare(
                length, inPlace ? "forward in place" : "forward",
                [&] { fft.setup.forward(input, target, work); },
                [&] { pffft_transform_ordered(pffft, input, target, pffftWork, PFFFT_FORWARD); });
            fastEnough &= compare(
                length, inPlace ? "inverse in place" : "inverse",
                [&] { fft.setup.inverse(input, target, work); },
                [&] { pffft_transform_ordered(pffft, input, target, pffftWork, PFFFT_BACKWARD); });
        }
        // The setup is a plain C object that nothing else frees, and the next length makes a new
        // one.
        pffft_destroy_setup(pffft);
    }
    return fastEnough ? 0 : 1;
}
