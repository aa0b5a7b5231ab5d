#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

#include "QEVAudio/QEVAudio_ConvolutionFilter.h"

using namespace QevHQ;

namespace {

constexpr int kBlendLength = 256;

double seconds() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration<double>(now).count();
}

/// The floor: nothing but the transforms and products of 256 points. Each 128 samples take one
/// transform, and for both ears a product and a transform back; these twice while filters blend. A
/// new response takes two transforms.
class Floor {
public:
    void run(int frames, bool moving) {
        if (moving) {
            for (int ear = 0; ear < 2; ++ear) fft_.forward(signal_.data(), filter_.data());
        }
        for (int done = 0; done < frames; done += 128) {
            fft_.forward(signal_.data(), spectrum_.data());
            const int results = moving && done < kBlendLength ? 4 : 2;
            for (int i = 0; i < results; ++i) {
                fft_.multiplyAdd(spectrum_.data(), filter_.data(), result_.data(), 0.0f);
                fft_.inverse(result_.data(), result_.data());
            }
        }
        benchmark::DoNotOptimize(result_.data());
        benchmark::ClobberMemory();
    }

private:
    Fft fft_{Fft::Real, 256};
    Samples signal_ = Samples(256), spectrum_ = signal_, filter_ = signal_, result_ = signal_;
};

/// Arguments: the block length, and whether the source moves with every block.
void filterBlock(benchmark::State& state) {
    const int frames = int(state.range(0));
    const bool moving = state.range(1) != 0;
    ConvolutionFilterMono filter(frames);
    filter.setBlendLength(std::min(frames, kBlendLength));
    const Samples taps(ConvolutionFilterMono::kTaps, 0.01f), input(frames, 0.5f);
    Samples left(frames), right(frames);
    filter.setIR(taps.data(), 34, taps.data(), 6);
    Floor floor;

    double filtering = 0, least = 0;
    for (auto _ : state) {
        const double start = seconds();
        if (moving) filter.setIR(taps.data(), 34, taps.data(), 6);
        filter.process(input.data(), left.data(), right.data(), frames);
        benchmark::ClobberMemory();
        const double filtered = seconds();
        floor.run(frames, moving);
        filtering += filtered - start;
        least += seconds() - filtered;
        state.SetIterationTime(filtered - start);
    }
    state.counters["ratio to floor"] = filtering / least;
}

BENCHMARK(filterBlock)
    ->ArgNames({"frames", "moving"})
    ->ArgsProduct({{128, 192, 256, 480, 1024}, {0, 1}})
    ->UseManualTime();

} // namespace

BENCHMARK_MAIN();
