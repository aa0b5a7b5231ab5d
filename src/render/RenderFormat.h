#pragma once

#include <algorithm>

#include "dsp/BandsAndOrder.h"
#include "dsp/FrequencyBands.h"
#include "math/SphericalHarmonics.h"
#include "render/ReverbSHTransform.h"

namespace qeva {

/// What all render records of a context have in common, for as long as it lives: its frequency
/// bands and ambisonic orders.
struct RenderFormat {
    static constexpr size_t maxHarmonics = math::shChannelCount(highestSHOrder);

    RenderFormat(const FrequencyBands& bands, size_t directSHOrder, size_t reverbSHOrder)
        : bands(bands), directSHOrder(directSHOrder), reverbSHOrder(reverbSHOrder) {
        reverbTransform.update(reverbSHOrder);
    }

    /// A listener's bus holds both the direct and the reflected sound.
    size_t busSHOrder() const { return std::max(directSHOrder, reverbSHOrder); }

    size_t directHarmonics() const { return math::shChannelCount(directSHOrder); }
    size_t reverbHarmonics() const { return math::shChannelCount(reverbSHOrder); }
    size_t busHarmonics() const { return std::max(directHarmonics(), reverbHarmonics()); }

    const FrequencyBands bands;
    const size_t directSHOrder;
    const size_t reverbSHOrder;
    ReverbSHTransform reverbTransform;
};

} // namespace qeva
