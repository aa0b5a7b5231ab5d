// The late reverberation as a share of one core at 48 kHz, with gains at rest and while they glide,
// and as a ratio to nothing but its multiplications and additions. All networks take turns, block
// by block, so that each finds the caches as cold as in a game, and other work on the machine hits
// all alike. Prints medians.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <memory>
#include <vector>

#include "render/NestedAllPassReverb.h"

using namespace qeva;
using math::SIMDArray;

namespace {

constexpr size_t frames = 512;
constexpr float sampleRate = 48000;
constexpr int rounds = 1500;

template <typename Work>
double seconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

/// The floor: so many multiplications and additions on data in the fastest cache, with enough sums
/// side by side that none waits for another.
void multiplyAdd(size_t count) {
    using Sums = SIMDArray<float, 32>;
    static Sums x[64];
    Sums sums;
    for (size_t done = 0; done < count; done += 64 * Sums::size())
        for (const Sums& row : x) sums += row * 0.5f;
    benchmark::DoNotOptimize(sums);
}

struct Measurement {
    virtual ~Measurement() = default;
    virtual void runBlock() = 0;
    virtual void print() const = 0;
};

template <size_t Bands>
class NetworkMeasurement : public Measurement {
public:
    explicit NetworkMeasurement(size_t order) : order_(order), input_(frames, 0.1f) {
        transform_.update(order);
        directivity_.resize(transform_.channelCount());
        directivity_[0] = 0.2820948f;
        output_.resize(transform_.channelCount(), frames);
        std::fill_n(output_.channel(0), output_.channels() * frames, 0.0f);
        update(1.0f);
    }

    void runBlock() override {
        const size_t channels = transform_.channelCount();
        // A channel mixes into all others and has 17 products of its own: 3 in each loop, 2 in each
        // diffuser.
        floor_.push_back(
            seconds([&] { multiplyAdd(frames * Bands * channels * (channels + 17)); }));

        // A glide takes nearly two blocks. The third is at rest.
        const size_t phase = block_++ % 3;
        if (phase == 0) updating_.push_back(seconds([&] { update(block_ % 2 ? 0.5f : 1.0f); }));
        const double time = seconds([&] { reverb_.process(input_.data(), output_, 0, frames); });
        if (phase == 0) gliding_.push_back(time);
        if (phase == 2) resting_.push_back(time);
    }

    void print() const override {
        const double percent = 100 * sampleRate / frames;
        std::printf("%5zu  %5zu  %7.2f %%  %7.2f %%  %7.1f us  %9.1f\n", order_, Bands,
                    percent * median(resting_), percent * median(gliding_), 1e6 * median(updating_),
                    median(resting_) / median(floor_));
    }

private:
    void update(float level) {
        reverb_.updateParameters<Bands>(1.0f, level, directivity_.data(), transform_, sampleRate,
                                        0.02f);
    }

    size_t order_, block_ = 0;
    NestedAllPassReverb reverb_;
    ReverbSHTransform transform_;
    std::vector<SIMDArray<float, Bands>> directivity_, input_;
    AudioBuffer output_;
    std::vector<double> floor_, resting_, updating_, gliding_;
};

} // namespace

int main() {
    std::vector<std::unique_ptr<Measurement>> networks;
    for (size_t order : {1, 3, 5}) {
        networks.push_back(std::make_unique<NetworkMeasurement<4>>(order));
        networks.push_back(std::make_unique<NetworkMeasurement<12>>(order));
    }
    for (int round = 0; round < rounds; ++round)
        for (auto& network : networks) network->runBlock();

    std::puts("order  bands    at rest    gliding      update   ÷ floor");
    for (const auto& network : networks) network->print();
}
