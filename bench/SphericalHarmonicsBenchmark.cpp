/*
 * Measures spherical harmonics at several orders, both evaluating them for a direction and summing
 * coefficients weighted by them. Each benchmark passes two callables to a shared driver: the
 * library call, and a plain loop over harmonics computed beforehand. The driver times both back to
 * back in every iteration, keeps the ratio of the two and reports the median, while the iteration
 * time covers the library call alone.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "Clock.h"
#include "math/SphericalHarmonics.h"

using namespace qeva::math;

namespace {

struct Direction {
    float x, y, z;
};

/// Runs `work` and then its floor for 1000 directions, in turns: microseconds of an iteration are
/// nanoseconds of a direction.
template <typename Work, typename Floor>
void compare(benchmark::State& state, Work work, Floor floor) {
    // All directions are the same unit vector (0.1296 + 0.2304 + 0.64 = 1). Handing the data to
    // DoNotOptimize keeps the compiler from using that knowledge to compute the harmonics in
    // advance.
    std::vector<Direction> directions(1000, {0.36f, 0.48f, 0.8f});
    benchmark::DoNotOptimize(directions.data());
    std::vector<double> ratios;
    for (auto _ : state) {
        const double start = seconds();
        for (const Direction& direction : directions) {
            work(direction);
            // Makes the compiler assume that memory is read and changed after each call, so it
            // can't merge the 1000 equal calls or drop their stores.
            benchmark::ClobberMemory();
        }
        const double worked = seconds();
        for (size_t i = 0; i < directions.size(); ++i) {
            floor();
            benchmark::ClobberMemory();
        }
        ratios.push_back((worked - start) / (seconds() - worked));
        state.SetIterationTime(worked - start);
    }
    // The median, which other work on the machine hardly moves.
    std::ranges::nth_element(ratios, ratios.begin() + ratios.size() / 2);
    // nth_element puts only this position in order, which is enough. With an even count it is the
    // upper of the two middle values: of 10 ratios, the sixth smallest.
    state.counters["ratio to floor"] = ratios[ratios.size() / 2];
}

/// The floor: one multiply-add for each channel, on harmonics that are already known.
template <size_t L>
void evaluate(benchmark::State& state) {
    constexpr size_t channels = (L + 1) * (L + 1);
    alignas(16) float field[channels], known[channels];
    // Once its address has escaped, the array counts as visible memory, which is what makes
    // ClobberMemory in compare apply to it.
    benchmark::DoNotOptimize(&field);
    benchmark::DoNotOptimize(&known);
    SH::cartesian(L, 0.36f, 0.48f, 0.8f, known);
    SH::cartesian(L, 0.36f, 0.48f, 0.8f, field);
    compare(
        state, [&](Direction d) { SH::cartesian(L, d.x, d.y, d.z, field); },
        [&] {
            for (size_t k = 0; k < channels; ++k) field[k] = known[k] * 0.5f + known[k];
        });
}
BENCHMARK(evaluate<1>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(evaluate<3>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(evaluate<5>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(evaluate<9>)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// The floor: the same sum with harmonics that are already known.
template <size_t Bands, size_t L>
void dot(benchmark::State& state) {
    using Vector = SIMDArray<float, Bands>;
    constexpr size_t channels = (L + 1) * (L + 1);
    float known[channels];
    Vector coefficients[channels], sum;
    benchmark::DoNotOptimize(&known);
    benchmark::DoNotOptimize(&coefficients);
    benchmark::DoNotOptimize(&sum);
    SH::cartesian(L, 0.36f, 0.48f, 0.8f, known);
    compare(
        state, [&](Direction d) { sum = SH::dot(L, d.x, d.y, d.z, coefficients); },
        [&] {
            // A local total can stay in registers throughout the loop; sum, whose address has
            // escaped, is then stored once per direction.
            Vector total;
            for (size_t k = 0; k < channels; ++k) total += coefficients[k] * known[k];
            sum = total;
        });
}
BENCHMARK(dot<4, 1>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<4, 3>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<4, 5>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<4, 9>)->UseManualTime()->Unit(benchmark::kMicrosecond);
// Order 19 means 20 * 20 = 400 channels, against 100 at order 9.
BENCHMARK(dot<4, 19>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<12, 1>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<12, 3>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<12, 5>)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(dot<12, 9>)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
