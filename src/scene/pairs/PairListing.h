#pragma once

#include "scene/pairs/PairUpdate.h"

namespace qeva {

/// Hands the tracers their work: fills the scene's `pairs`, `clusterSources` and `clusterMembers`,
/// and gives each listener its run of them and the length of its longest response.
///
/// A full update also counts for each pair, and sets its smoothing weight and its IR length.
void listPairs(const PairUpdate& update, PairPool& pairs);

} // namespace qeva
