#pragma once

#include "qevAudio.h"

namespace QevHQ {

/// Distance attenuation: how a source fades with distance. All in metres.
struct DistanceAttenuation {
    float radius = 0.0f;     ///< Distance counts from the surface of a sphere.
    float rangeMin = 0.25f;  ///< Full level up to here
    float rangeMax = 250.0f; ///< and silence from here.

    float gain(float distance) const {
        return qevAudioShared_CalculateInverseSquaredAttenuationRS3D(distance, radius, rangeMin,
                                                                     rangeMax);
    }
};

} // namespace QevHQ
