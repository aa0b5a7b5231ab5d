#pragma once

#include "dsp/BandValues.h"

namespace qeva {

/// The traced energy, band by band, at which a listener begins to hear a pair's sources.
class AudibleEnergy {
public:
    /// The threshold of hearing is a pressure in Pa for each of 4, 8 or 12 bands, and the power is
    /// in watts. Sources without power are never heard.
    AudibleEnergy(const float* hearingThreshold, size_t bandCount, float soundPower)
        : groupCount_(bandCount / 4) {
        for (size_t g = 0; g < groupCount_; ++g) {
            const auto pressure = math::Vector4::loadUnaligned(hearingThreshold + 4 * g);
            limit_[g] = pressure * pressure / soundPower;
        }
    }

    /// In any band of a sample. A time bin is audible above the limit, an early reflection at it
    /// too.
    bool isExceededBy(const float* sample) const {
        return inAnyBand(sample, [](auto limit, auto energy) { return limit < energy; });
    }
    bool isReachedBy(const float* sample) const {
        return inAnyBand(sample, [](auto limit, auto energy) { return limit <= energy; });
    }

private:
    template <typename Compare>
    bool inAnyBand(const float* sample, Compare compare) const {
        math::Vector4 mask;
        for (size_t g = 0; g < groupCount_; ++g)
            mask = mask | compare(limit_[g], math::Vector4::load(sample + 4 * g));
        return maskBits(mask) != 0;
    }

    math::Vector4 limit_[maxBandCount / 4];
    size_t groupCount_;
};

} // namespace qeva
