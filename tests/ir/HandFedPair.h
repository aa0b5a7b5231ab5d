#pragma once

#include <gmock/gmock.h>

#include "ir/Smoothing.h"
#include "scene/IRControl.h"
#include "scene/pairs/Contribute.h"

namespace qeva {

/// A pair outside any scene, whose paths a test hands in.
struct HandFedPair {
    using Mode = PropagationPair::Mode;

    explicit HandFedPair(Mode mode, FatIRFormat format = {}) : pair(pool, format) {
        pair.mode = mode;
        settings.flags =
            qevAudioContextFlag_IRCacheResponseTime | qevAudioContextFlag_AdaptiveIRLength;
    }

    /// What a full update does to the pair before it traces.
    void beginUpdate(float dt = 0.05f) {
        pair.setSmoothingWeight(smoothingWeight(settings, dt, pair.updateCount++));
        pair.irLength = nextIRLength(settings, dt, pair.irLength, pair.targetIRLength);
        prepareIR(pair);
    }

    /// From +x, so many seconds after the base delay. With a key it is an early reflection.
    template <size_t B = 4>
    void add(std::type_identity_t<math::SIMDArray<float, B>> energy, float seconds,
             uint32_t pathKey = 0) {
        contribute<B>(pair, energy, {1, 0, 0}, pair.baseDelay() + seconds, pathKey);
    }

    float middleOfSample(uint32_t sample) const {
        return (float(sample) + 0.5f) / pair.format.sampleRate;
    }

    UpdateSettings settings;
    AlignedPoolAllocator pool;
    PropagationPair pair;
};

inline math::SIMDArray<float, 4> fourBands(float a, float b, float c, float d) {
    math::SIMDArray<float, 4> bands;
    bands.groups[0] = {a, b, c, d};
    return bands;
}

} // namespace qeva
