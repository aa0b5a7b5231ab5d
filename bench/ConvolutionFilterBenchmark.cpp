/*
 * Times a two-ear filter on one block against the transforms and products of ConvolutionFloor. For
 * a moving source, a response is set before the block within the timed work, and the floor adds
 * its own cost for that.
 */
#include <benchmark/benchmark.h>

#include <algorithm>

#include "ConvolutionFloor.h"
#include "Floor.h"
#include "QEVAudio/signal/ConvolutionFilter.h"

using namespace QevHQ;

namespace {

/// Arguments: the block length, and whether the source moves with every block.
void filterBlock(benchmark::State& state) {
    const int frames = int(state.range(0));
    const bool moving = state.range(1) != 0;
    ConvolutionFilterMono filter(frames);
    // Lets a blend end within its block: 128 frames blend over 128, 480 over 256. The floor
    // doubles its products over the same stretch.
    filter.setBlendLength(std::min(frames, ConvolutionFloor::kBlendLength));
    const Samples taps(ConvolutionFilterMono::kTaps, 0.01f), input(frames, 0.5f);
    Samples left(frames), right(frames);
    filter.setIR(taps.data(), 34, taps.data(), 6);
    ConvolutionFloor floor;

    compareToFloor(
        state,
        [&] {
            if (moving) filter.setIR(taps.data(), 34, taps.data(), 6);
            filter.process(input.data(), left.data(), right.data(), frames);
        },
        [&] { floor.run(frames, moving); });
}

BENCHMARK(filterBlock)
    ->ArgNames({"frames", "moving"})
    ->ArgsProduct({{128, 192, 256, 480, 1024}, {0, 1}})
    ->UseManualTime();

} // namespace

BENCHMARK_MAIN();
