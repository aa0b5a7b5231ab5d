#pragma once

#include <benchmark/benchmark.h>

#include "Clock.h"

/// Runs work and its floor, the least that it could cost, in turns. Reports their ratio, and
/// returns the seconds that the work took altogether. `prepare` runs before each turn, untimed.
template <typename Prepare, typename Work, typename Floor>
double compareToFloor(benchmark::State& state, Prepare prepare, Work work, Floor floor) {
    double worked = 0, least = 0;
    for (auto _ : state) {
        prepare();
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

template <typename Work, typename Floor>
double compareToFloor(benchmark::State& state, Work work, Floor floor) {
    const auto nothing = [] {};
    return compareToFloor(state, nothing, work, floor);
}
