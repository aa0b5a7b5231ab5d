#pragma once

#include <cmath>

#include "hrtf/HRTF.h"
#include "math/Random.h"

/// Two ears, measured in as many directions as sets of a dummy head often have. The filters are
/// noise after a delay, so that no step finds less to do than in a real set.
inline qeva::HRTF makeMeasuredSet() {
    using namespace qeva;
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
