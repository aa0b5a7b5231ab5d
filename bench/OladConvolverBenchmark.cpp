/*
 * Times a convolver with four outputs on bursts of two of its blocks, against the spectral
 * products alone. The history is filled first, so the timed bursts meet a convolver in steady use.
 */
#include "Floor.h"
#include "QEVAudio/reverb/OladConvolver.h"

using namespace QevHQ;

namespace {

constexpr int kHostBlock = 2 * OladConv::kBlockSize;

/// One burst of the longest response, against the multiply-adds of its spectra alone.
void forestBurst(benchmark::State& state) {
    OladConvolver convolver(48000);
    convolver.setIR(&builtInRoomResponses.s_DenseForest_H24.header, INFINITY, 0);
    const Samples input(kHostBlock, 0.5f);
    std::array<Samples, 4> outputs;
    outputs.fill(Samples(kHostBlock));
    const auto burst = [&] {
        convolver.process(
            input.data(),
            {outputs[0].data(), outputs[1].data(), outputs[2].data(), outputs[3].data()},
            kHostBlock);
    };
    constexpr int partitions = std::size(builtInRoomResponses.s_DenseForest_H24.spectra);
    // One burst for each partition, so that the whole response has input to work on before timing
    // starts.
    for (int i = 0; i < partitions; ++i) burst(); // fills the history

    const Fft fft(Fft::Real, OladConv::kSpectrumSize);
    const Samples a(OladConv::kSpectrumSize, 0.1f), b = a;
    Samples sum = a;
    const double convolving = compareToFloor(state, burst, [&] {
        // One product for each partition and output.
        for (int i = 0; i < 4 * partitions; ++i) fft.multiplyAdd(a.data(), b.data(), sum.data());
    });
    // Seconds per burst over the burst's duration, as a fraction: 0.5 means that half of the time
    // is spent convolving.
    state.counters["share of a core"] =
        convolving / double(state.iterations()) * 48000 / kHostBlock;
}

BENCHMARK(forestBurst)->UseManualTime();

} // namespace

BENCHMARK_MAIN();
