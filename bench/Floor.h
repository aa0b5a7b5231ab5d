#pragma once

#include <benchmark/benchmark.h>

#include "Clock.h"

/// Runs work and its floor, the least that it could cost, in turns. Reports their ratio, and
/// returns the seconds that the work took altogether.
template <typename Work, typename Floor>
double compareToFloor(benchmark::State& state, Work work, Floor floor) {
    double worked = 0, least = 0;
    for (auto _ : state) {
        const double start = seconds();
        work();
        benchmark::ClobberMemory();
        const double middle = seconds();
        floor();
        benchmark::ClobberMemory();
        least += seconds() - middle;
        worked += middle - start;
        state.SetIterationTime(middle - start);
    }
    state.counters["ratio to floor"] = worked / least;
    return worked;
}
