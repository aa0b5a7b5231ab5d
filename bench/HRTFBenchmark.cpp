#include "Floor.h"
#include "MeasuredSet.h"
#include "MultiplyAdd.h"
#include "dsp/FrequencyBands.h"
#include "hrtf/DefaultHRTF.h"
#include "hrtf/PropagationDTF.h"
#include "hrtf/SHHRTF.h"
#include "scene/Crossover.h"
#include "scene/InternalHRTF.h"

using namespace qeva;

namespace {

/// The multiplications and additions of a least-squares fit by reflections.
size_t fitOperations(size_t directions, size_t order, size_t sides) {
    size_t operations = 0;
    for (size_t l = 0; l < (order + 1) * (order + 1); ++l)
        operations += (2 * (directions - l) + l) * sides;
    return operations;
}

/// From the file that a game brings to what the engine renders with. The floor is the fit alone.
void prepareHRTF(benchmark::State& state) {
    constexpr size_t order = 3;
    const HRTF measured = makeMeasuredSet();
    const size_t directions = measured.shell(0).sampleCount;
    Crossover crossover;
    crossover.update(FrequencyBands(12, 40.0f, 15000.0f), 48000.0f, true);
    InternalHRTF hrtf;
    compareToFloor(
        state, [&] { hrtf.build(&measured, crossover, order); },
        [&] { multiplyAdd(fitOperations(directions, order, 2 * Crossover::fftSize)); });
}
BENCHMARK(prepareHRTF)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The same for a directivity, inside an update.
void prepareDirectivity(benchmark::State& state) {
    constexpr size_t order = 9;
    const HRTF measured = makeMeasuredSet();
    const size_t directions = measured.shell(0).sampleCount;
    const FrequencyBands bands(12, 40.0f, 15000.0f);
    PropagationDTF dtf;
    compareToFloor(
        state, [&] { dtf.initialize(&measured, bands, order); },
        [&] { multiplyAdd(fitOperations(directions, order, measured.fftSize() / 2 + 1)); });
}
BENCHMARK(prepareDirectivity)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The two ears of a direct sound, 1000 times: microseconds are nanoseconds of one. The floor is
/// the weighted sum over their filters, and a transform for each if these are spectra.
void interpolate(benchmark::State& state, const HRTF& set, size_t filters) {
    HRTF::ThreadLocalData scratch;
    float ears[2][256];
    float* const outputs[] = {ears[0], ears[1]};
    math::FFTReal<float> fft(256);
    alignas(16) float spectrum[256] = {};
    compareToFloor(
        state,
        [&] {
            for (int i = 0; i < 1000; ++i) {
                const HRTF::Direction direction = {float(i % 37) - 18.5f, float(i % 29) - 14.5f,
                                                   float(i % 23) - 11.5f};
                set.interpolate(HRTF::Domain::Time, {}, HRTF::Interpolation::Blend, direction,
                                outputs, nullptr, &scratch);
            }
        },
        [&] {
            multiplyAdd(1000 * 2 * 256 * filters);
            if (set.domain() == HRTF::Domain::Time) return;
            for (int i = 0; i < 2000; ++i) fft.setup.inverse(spectrum, spectrum);
        });
}

void interpolateMeasured(benchmark::State& state) { interpolate(state, makeMeasuredSet(), 3); }
BENCHMARK(interpolateMeasured)->UseManualTime()->Unit(benchmark::kMicrosecond);

void interpolateDefault(benchmark::State& state) {
    HRTF hrtf;
    HRTF::readInternalHRTF(defaultHRTFData, std::size(defaultHRTFData), hrtf);
    interpolate(state, hrtf, 16);
}
BENCHMARK(interpolateDefault)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// A listener turns the head. Argument: the order. The floor is the multiplications and additions.
void rotateHRTF(benchmark::State& state) {
    constexpr size_t bands = 12, length = 1024;
    const size_t order = size_t(state.range(0));
    HRTF hrtf;
    HRTF::readInternalHRTF(defaultHRTFData, std::size(defaultHRTFData), hrtf);
    std::vector<math::SIMDArray<float, bands>> spectra(length, 1.0f);
    SHHRTF multiband, turned;
    multiband.initializeMultiband(hrtf, length, 48000.0f, order, bands, spectra.data());
    size_t operations = 0;
    for (size_t l = 1; l <= order; ++l)
        operations += (2 * l + 1) * (2 * l + 1) * multiband.planeSize();
    const math::AffineTransform::Basis axes = {{0, 0, -1}, {0.6f, 0.8f, 0}, {0.8f, -0.6f, 0}};
    compareToFloor(
        state, [&] { multiband.rotate(axes, turned); }, [&] { multiplyAdd(operations); });
}
BENCHMARK(rotateHRTF)->Arg(1)->Arg(3)->Arg(5)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
