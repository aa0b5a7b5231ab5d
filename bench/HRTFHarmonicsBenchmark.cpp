/*
 * Times two ways to fit spherical harmonics to a measured set, time-aligned and plain least
 * squares, each against the same count of multiply-adds. The conversion to spectra happens once
 * beforehand and isn't timed. Only the time-aligned fit becomes the reported time; the plain one
 * shows up just in its ratio.
 */
#include "Clock.h"
#include "MeasuredSet.h"
#include "MultiplyAdd.h"

using namespace qeva;

namespace {

/// What a listener's HRTF goes through before it is first heard. Argument: the order. The floor is
/// the multiplications and additions that the fit alone takes.
void fitMeasuredSet(benchmark::State& state) {
    const size_t order = size_t(state.range(0)), harmonics = (order + 1) * (order + 1);
    const HRTF measured = makeMeasuredSet();
    const size_t directions = measured.shell(0).sampleCount;
    HRTF::ThreadLocalData scratch;
    HRTF spectra, fitted;
    measured.convertDomainInternal(spectra, HRTF::Domain::Spectrum, {}, scratch);

    size_t multiplyAdds = 0;
    // Reflection l spans directions - l rows, at two operations a row, and substituting back adds
    // l. With 710 directions and 16 harmonics that makes 22,600 for one side. There must be at
    // least as many directions as harmonics, or the unsigned difference wraps.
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
