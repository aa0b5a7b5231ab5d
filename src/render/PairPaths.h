#pragma once

#include "render/PathRenderer.h"
#include "render/RenderFormat.h"
#include "scene/pairs/DirectIR.h"
#include "scene/pairs/EarlyIR.h"

// From traced records to paths. A path's gain in a band and a harmonic is the root of the band's
// energy × the mean of that harmonic over the directions of arrival. Delays count from the pair's
// base delay: the travel time up to there is the business of the pre-delay.

namespace qeva {

/// All of the direct sound becomes one path.
void updateDirectPath(const RenderFormat& format, const DirectIR& direct, bool atOnce,
                      PathRenderer& paths);

/// Each of the selected reflections becomes a path. Other paths fade out, and the direct one too if
/// its last update has found no sound.
void updateEarlyPaths(const RenderFormat& format, const EarlyIR& early, PathRenderer& paths);

} // namespace qeva
