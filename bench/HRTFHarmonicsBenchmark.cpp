#include <cmath>

#include "Clock.h"
#include "MultiplyAdd.h"
#include "hrtf/HRTF.h"
#include "math/Random.h"

using namespace qeva;

namespace {

/// Two ears, measured in as many directions as sets of a dummy head often have. The filters are
/// noise after a delay, so that no step finds less to do than in a real set.
HRTF makeMeasuredSet() {
    constexpr size_t directions = 710, length = 256;
    HRTF set(2, length, 48000.0f, HRTF::Representation::Sampled, HRTF::Domain::Time);
    HRTF::Shell& shell = set.editShell(set.addShell(1.4f, directions));
    math::Random<float, math::Xoroshiro128Plus> random(1);
    for (size_t s = 0; s < directions; ++s) {
        // A spiral from pole to pole.
        const float y = 1.0f - (2.0f * float(s) + 1.0f) / float(directions);
        const float across = std::sqrt(1.0f - y * y), turn = 2.3999632f * float(s);
        shell.directions[s] = {across * std::cos(turn), y, across * std::sin(turn)};
        for (size_t ear = 0; ear < 2; ++ear)
            for (size_t k = 0; k < length; ++k)
                shell.filter(ear, s)[k] = k < 20 ? 0.0f : random.next() - 0.5f;
    }
    return set;
}

/// What a listener's head goes through before it is first heard. Argument: the order. The floor is
/// the multiplications and additions that the fit alone takes.
void fitMeasuredSet(benchmark::State& state) {
    const size_t order = size_t(state.range(0)), harmonics = (order + 1) * (order + 1);
    const HRTF measured = makeMeasuredSet();
    const size_t directions = measured.shell(0).sampleCount;
    HRTF::ThreadLocalData scratch;
    HRTF spectra, fitted;
    measured.convertDomainInternal(spectra, HRTF::Domain::Spectrum, {}, scratch);

    size_t multiplyAdds = 0;
    for (size_t l = 0; l < harmonics; ++l)
        multiplyAdds += (2 * (directions - l) + l) * 2 * measured.fftSize();

    double aligned = 0, plain = 0, floor = 0;
    using Method = HRTF::SHConversion::Method;
    for (auto _ : state) {
        const double start = seconds();
        spectra.convertToSH(fitted, {.method = Method::TimeAligned, .order = order}, scratch);
        const double first = seconds();
        spectra.convertToSH(fitted, {.method = Method::LeastSquares, .order = order}, scratch);
        const double second = seconds();
        multiplyAdd(multiplyAdds);
        aligned += first - start;
        plain += second - first;
        floor += seconds() - second;
        state.SetIterationTime(first - start);
    }
    state.counters["time-aligned/floor"] = aligned / floor;
    state.counters["plain/floor"] = plain / floor;
}
BENCHMARK(fitMeasuredSet)->Arg(3)->Arg(5)->Arg(9)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
