/*
 * Times two steps of the work on pairs' energy, smoothing with thresholding and the output of
 * intensity responses, as a ratio to a plain memcpy. Both benchmarks build the same five filled
 * pairs, with the band count and the order taken from the benchmark's arguments. Each then sizes
 * its copy from the first pair or result and hands work and copy to compareToFloor.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <deque>
#include <vector>

#include "Floor.h"
#include "dsp/FrequencyBands.h"
#include "ir/AudibleEnergy.h"
#include "ir/HistogramToPartitions.h"
#include "ir/IntensityIR.h"
#include "ir/IntensityOutput.h"
#include "ir/Smoothing.h"
#include "ir/Thresholding.h"
#include "scene/pairs/PropagationPair.h"

using namespace qeva;

namespace {

/// Five pairs with convolution, each with 2 s of filled partitions.
struct FivePairs {
    explicit FivePairs(const benchmark::State& state)
        : format{uint32_t(state.range(0)), uint32_t(state.range(1))} {
        for (int i = 0; i < 5; ++i) {
            PropagationPair& pair = pairs.emplace_back(pool, format);
            BinnedIR& histogram = pair.binnedIR;
            histogram.cover(2.0f);
            std::fill_n(histogram.bins, histogram.binCount * histogram.sampleFloats, 1024.0f);
            // The partitions are filled from the histogram, so the histogram has to cover its two
            // seconds and hold its energy before this call.
            copyBinnedIRToPartitionedIR(pair);
            pair.mode = PropagationPair::Mode::partitioned;
            // So small that the energy stays audible however long this runs.
            pair.setSmoothingWeight(1e-5f);
        }
    }

    const FatIRFormat format;
    AlignedPoolAllocator pool;
    // Declared after the format and the pool that its pairs are built from, so it is built last
    // and destroyed first. A deque grows without moving the pairs it already holds.
    std::deque<PropagationPair> pairs;
};

/// The floor: a copy of the partitions' blocks.
void smoothAndThreshold(benchmark::State& state) {
    FivePairs five(state);
    // Twelve values are more than enough for the 4 and 8 bands registered below.
    const std::vector<float> hearingThreshold(12, 2e-5f);
    const AudibleEnergy limit(hearingThreshold.data(), five.format.bandCount, 1.0f);

    const PartitionedFatIR& ir = five.pairs[0].partitionedIR;
    // The first pair stands for all five, which are filled alike and so have equally many
    // partitions.
    const size_t floats = 5 * ir.partitions.size() * ir.partitionFloats();
    std::vector<float> from(floats, 1.0f), to(floats, 1.0f);
    // Lets the address escape, so that the compiler cannot drop the copy as one that nobody reads.
    benchmark::DoNotOptimize(to.data());
    compareToFloor(
        state,
        [&] {
            // Every pair is prepared before the first is thresholded, so the two steps go over the
            // pairs in separate passes.
            for (PropagationPair& pair : five.pairs) prepareIR(pair);
            for (PropagationPair& pair : five.pairs) thresholdIR(pair, limit, true);
        },
        [&] { std::memcpy(to.data(), from.data(), floats * sizeof(float)); });
}

/// The floor: a copy of as many bytes as are written.
void outputIntensity(benchmark::State& state) {
    FivePairs five(state);
    const FrequencyBands bands(five.format.bandCount, 40, 15000);
    IntensityIR results[5];
    const auto output = [&] {
        for (size_t i = 0; i < 5; ++i) outputPairIntensityIR(five.pairs[i], bands, results[i]);
    };
    // A first run, outside the measurement, gives the results their sizes, from which the floor is
    // computed next.
    output();

    const size_t floats = 5 * (results[0].intensity.size() + results[0].shIntensity.size());
    std::vector<float> from(floats, 1.0f), to(floats, 1.0f);
    benchmark::DoNotOptimize(to.data());
    compareToFloor(state, output,
                   [&] { std::memcpy(to.data(), from.data(), floats * sizeof(float)); });
}

void formats(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgNames({"bands", "order"})->Args({4, 1})->Args({8, 2});
    benchmark->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(smoothAndThreshold)->Apply(formats);
BENCHMARK(outputIntensity)->Apply(formats);

} // namespace

BENCHMARK_MAIN();
