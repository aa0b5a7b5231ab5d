/*
 * Times a least-squares solver in two steps: factoring a noise matrix, then solving for 512
 * right-hand sides with those factors. Both are divided by one floor, the multiply-adds of the
 * solving step, so the factoring ratio tells how it weighs against the solving, not how near it
 * comes to its own least.
 */
#include <benchmark/benchmark.h>

#include "Clock.h"
#include "MultiplyAdd.h"
#include "math/LeastSquares.h"
#include "math/Random.h"

using namespace qeva::math;

namespace {

constexpr size_t sides = 512;

// The fixed seed gives the same system in each run.
void fillWithNoise(Matrix<float>& matrix) {
    Random<float, Xoroshiro128Plus> random(1);
    for (size_t i = 0; i < matrix.size(); ++i) matrix.data()[i] = 2.0f * random.next() - 1.0f;
}

/// As when the filters of an HRTF are fitted with spherical harmonics: one matrix for hundreds of
/// right-hand sides. Arguments: equations (directions) and unknowns (harmonics).
void solveManySides(benchmark::State& state) {
    const size_t m = size_t(state.range(0)), n = size_t(state.range(1));
    Matrix<float> a(m, n), b(sides, m), x(sides, n);
    fillWithNoise(a);
    fillWithNoise(b);
    LeastSquares solver;

    size_t multiplyAdds = 0;
    // For 240 equations and 36 unknowns this adds up to 16,650 for one side and 8,524,800 for all
    // 512. m must not be less than n, since the difference is unsigned.
    for (size_t l = 0; l < n; ++l) multiplyAdds += (2 * (m - l) + l) * sides;

    double factoring = 0, solving = 0, floor = 0;
    for (auto _ : state) {
        const double start = seconds();
        solver.factor(a);
        // Ends the factoring and starts the solving, which relies on the factors just made.
        const double factored = seconds();
        solver.solve(b.data(), sides, x.data(), sides, sides);
        const double solved = seconds();
        multiplyAdd(multiplyAdds);
        factoring += factored - start;
        solving += solved - factored;
        floor += seconds() - solved;
        state.SetIterationTime(solved - start);
    }
    state.counters["solve/floor"] = solving / floor;
    state.counters["factor/floor"] = factoring / floor;
}

BENCHMARK(solveManySides)
    ->Args({240, 36})
    ->Args({1250, 100})
    ->Args({2304, 100})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
