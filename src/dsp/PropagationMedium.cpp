/*
 * Converts a medium's damping to a decay exponent per metre in each band, and derives its
 * impedance and inverse speed.
 */
#include "dsp/PropagationMedium.h"

namespace qeva {

// The factor is negative, so damping held at 0 or above gives exponents that can't amplify.
template <size_t B>
PropagationMedium<B>::PropagationMedium(const AudioMedium& medium, const FrequencyBands& bands)
    : attenuation(max(getBandAverages<B>(medium.damping, bands), 0.0f) * -attenuationPerDecibel),
      impedance(medium.density * medium.speedOfSound),
      inverseSpeed(medium.speedOfSound == 0 ? 0 : 1 / medium.speedOfSound),
      speed(medium.speedOfSound) {}

template struct PropagationMedium<4>;
template struct PropagationMedium<8>;
template struct PropagationMedium<12>;

void convertMedium(const AudioMedium& medium, const FrequencyBands& bands,
                   OpaqueObject<>& converted) {
    withBandCount(bands.size(),
                  [&]<size_t B>() { converted.set(PropagationMedium<B>(medium, bands)); });
}

} // namespace qeva
