#pragma once

#include "scene/pairs/PairUpdate.h"

namespace qeva {

/// Hands the tracers their work: fills the scene's `pairs`, `clusters` and `clusterMembers`,
/// and gives each listener its run of them and the length of its longest response.
///
/// A full update also counts for each pair, and sets its smoothing weight and its IR length.
///
/// Paths are followed for about as long as the pair was audible. So they never reach an echo after
/// a longer gap, or a source around several corners that they have once missed. To search for
/// those, single reflections get all the time that the source and the listener allow, and the other
/// paths of pairs without any audible reflection a second. Once one is audible, the next updates
/// follow all paths that far.
void listPairs(const PairUpdate& update, PairPool& pairs, bool searches);

} // namespace qeva
