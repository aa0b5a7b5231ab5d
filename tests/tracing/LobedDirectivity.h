#pragma once

#include <algorithm>

#include "hrtf/HRTF.h"

/// A gain of 0.25 + 0.75 x at every frequency: 1 towards +x, and below 0 towards −x.
inline qeva::HRTF lobedDirectivity() {
    using qeva::HRTF;
    HRTF set(1, 32, 48000, HRTF::Representation::SphericalHarmonics, HRTF::Domain::Magnitude);
    HRTF::Shell& shell = set.editShell(set.addShell(1, 4));
    const float harmonics[] = {0.886227f, 0, 0, -1.534990f};
    for (size_t k = 0; k < 4; ++k)
        std::fill_n(shell.filter(0, k), set.valuesPerFilter(), harmonics[k]);
    return set;
}
