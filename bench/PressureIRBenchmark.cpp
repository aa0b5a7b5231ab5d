/*
 * Times the making of a binaural response from a pair's paths, and the handing of the result to
 * the convolution, each as a ratio to bare Fourier transforms. One synthetic second of sound feeds
 * both benchmarks. It is prepared into a request, from which buildPressureIR fills the buffer of
 * the second's thread. The handing-over reads that buffer, so the response has to be built before
 * it.
 */
#include <benchmark/benchmark.h>

#include "Floor.h"
#include "dsp/convolution/Convolution.h"
#include "ir/PairResponse.h"
#include "platform/DenormalGuard.h"

using namespace qeva;

namespace {

constexpr size_t length = 44100, fftSize = Crossover::fftSize;

/// One second for two ears: a point source, 20 reflections, and 70 % of the bins reached by one to
/// four paths.
struct OneSecond : PairResponse {
    OneSecond(uint32_t bandCount, uint32_t order) : PairResponse({bandCount, order}) {
        giveEars(nullptr, std::max(order, 3u));
        // The fixed seed gives the same response in every run, so that timings can be compared.
        std::minstd_rand generator(1);
        const auto random = [&] { return std::uniform_real_distribution<float>()(generator); };
        // A random point of the unit cube, seen from the cube's centre and scaled to length one.
        const auto direction = [&] {
            return normalize(math::Vector4(random(), random(), random()) -
                             math::Vector4(0.5f, 0.5f, 0.5f));
        };
        setDirect({{1, direction()}}, true);
        for (int i = 0; i < 20; ++i) addReflection(0.1f, direction(), 0.1f * random());
        for (size_t n = 0; n < length; ++n) {
            // Three bins in ten stay empty. For the others a draw of 0.6 gives 1 + int(2.4) = 3
            // paths.
            const int paths = random() < 0.7f ? 1 + int(4 * random()) : 0;
            for (int i = 0; i < paths; ++i) addDiffuse(1e-4f * random(), direction(), n);
        }
        setLength(length);
    }
};

/// The floor: for each partition a transform of every harmonic, and one back for each ear.
template <size_t B, size_t L>
void buildBinaural(benchmark::State& state) {
    const DenormalGuard guard;
    OneSecond second(B, L);
    const PressureIRRequest request = second.prepare(2);
    const Crossover& crossover = second.crossover;

    // One element holds a value for each of B bands, so the same memory is more than long enough
    // for the single-channel inverse transforms, which see it as plain floats.
    std::vector<BandValues<B>> signal(fftSize, 1.0f), spectrum(fftSize), work(fftSize);
    compareToFloor(
        state, [&] { buildPressureIR(request, second.thread); },
        [&] {
            // Partitions are half a transform long. In steps of 512 samples, 44100 samples need 87
            // of them, the last partly filled.
            for (size_t start = 0; start < length; start += fftSize / 2) {
                // Order 1 has 4 harmonics and order 5 has 36, so the forward transforms soon
                // outweigh the two inverse ones.
                for (size_t k = 0; k < (L + 1) * (L + 1); ++k)
                    crossover.bands<B>().bandFFT.forward(signal.data(), spectrum.data(),
                                                         work.data());
                for (size_t ear = 0; ear < 2; ++ear)
                    crossover.scalarFFT().inverse(&signal[0][0], &spectrum[0][0], work[0].groups);
            }
        });
    state.counters["scratch KB"] = double(second.thread.scratch.capacity() * sizeof(float)) / 1000;
}

/// Handing that response to the convolution, which plays it between two updates. The floor: a
/// transform for each 512 samples of each ear.
void setIR(benchmark::State& state) {
    const DenormalGuard guard;
    OneSecond second(4, 1);
    // Done once. Every timed call below hands over this same buffer.
    buildPressureIR(second.prepare(2), second.thread);

    Convolution convolution;
    const size_t context = convolution.newContext({});
    const size_t instance =
        convolution.newInstance(context, {.outputChannelCount = 2, .irChannelCount = 2});
    convolution.prepareIR(context, instance, {.sourceEnd = length});
    AudioBuffer block;
    // Input and output are one block, so the convolution overwrites what it was fed.
    const Convolution::InstanceBuffer element{instance, &block, &block};

    std::vector<math::Vector4> signal(fftSize / 4, 1.0f), spectrum(fftSize / 4), work(fftSize / 4);
    compareToFloor(
        state,
        [&] {
            // The block still holds the last output, so it is silenced before it serves as input
            // again. This convolution is passed as the preparation, apart from the call that is
            // measured.
            block.silence(1, 4096);
            convolution.convolve(context, &element, 1, 4096);
        },
        [&] { convolution.setIR(context, instance, second.thread.irBuffer, {}); },
        [&] {
            // Both ears in one loop: 88200 samples in steps of 512 make 173 transforms.
            for (size_t start = 0; start < 2 * length; start += fftSize / 2)
                second.crossover.scalarFFT().forward(&signal[0][0], &spectrum[0][0], work.data());
        });
}

void inMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(buildBinaural<4, 1>)->Apply(inMilliseconds);
BENCHMARK(buildBinaural<8, 3>)->Apply(inMilliseconds);
BENCHMARK(buildBinaural<12, 5>)->Apply(inMilliseconds);
BENCHMARK(setIR)->Apply(inMilliseconds);

} // namespace

BENCHMARK_MAIN();
