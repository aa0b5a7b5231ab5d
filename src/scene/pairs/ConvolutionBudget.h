#pragma once

#include <cfloat>

#include "scene/Tuning.h"
#include "scene/UpdateSettings.h"

namespace qeva {

/// How many of a scene's pairs may be heard by convolution.
///
/// An adaptive quality is never at rest, and convolution itself lowers it. A budget that followed
/// it both ways would send the last pair from one cross-fade into the next, which is heard as
/// pumping. So it falls at once, but rises only when the quality has stayed up for a while; and for
/// twice as long after each rise that didn't last.
class ConvolutionBudget {
public:
    /// For each full update, with the background half's quality and the seconds since the last.
    uint32_t update(const UpdateSettings& settings, float quality, float dt);

private:
    void follow(uint32_t affordable, float dt);

    uint32_t count_ = UINT32_MAX;
    /// For how long the quality has allowed more, and how many it has allowed all that time.
    float secondsWithRoom_ = 0.0f;
    uint32_t nextCount_ = 0;

    float secondsSinceRise_ = FLT_MAX;
    float delay_ = tuning::minPromotionDelay;
};

} // namespace qeva
