#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "hrtf/HRTF.h"
#include "math/Random.h"
#include "math/SHTDesign.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

using Directions = std::vector<HRTF::Direction>;

/// The evenly spread directions that determine harmonics up to the order.
inline Directions evenDirections(size_t order) {
    const HRTF::Direction* points;
    size_t count;
    math::shTDesignGetOrderFunctions[order](points, count);
    return {points, points + count};
}

/// One shell of 1 metre with room for a sample in each direction.
inline HRTF::Shell& addSampledShell(HRTF& set, const Directions& directions) {
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, directions.size()));
    std::copy(directions.begin(), directions.end(), shell.directions.begin());
    return shell;
}

/// Two ears of random coefficients from −1 to 1, and delays where the domain has them.
inline HRTF randomHarmonicSet(size_t order, HRTF::Domain domain) {
    HRTF set(2, 32, 48000.0f, HRTF::Representation::SphericalHarmonics, domain);
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, (order + 1) * (order + 1)));
    math::Random<float, math::Xoroshiro128Plus> random(7);
    for (HRTF::Rows* rows : {&shell.filters, &shell.delays})
        for (size_t i = 0; i < rows->size(); ++i) (*rows)[i] = 2.0f * random.next() - 1.0f;
    return set;
}

/// The sum over the harmonics of the first shell in a direction: of value k of an ear's filters, or
/// of its delays for k = −1.
inline float atDirection(const HRTF& set, size_t ear, int k, const HRTF::Direction& d) {
    const HRTF::Shell& shell = set.shell(0);
    std::vector<float> harmonics(shell.sampleCount);
    SH::cartesian(int(shell.order()), d[0], d[1], d[2], harmonics.data());
    float sum = 0;
    for (size_t j = 0; j < shell.sampleCount; ++j)
        sum += harmonics[j] * (k < 0 ? shell.delays.row(ear)[j] : shell.filter(ear, j)[k]);
    return sum;
}

} // namespace qeva
