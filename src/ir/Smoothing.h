#pragma once

// Temporal smoothing. One update's rays are noise, so a pair's records are moving averages over
// updates. Before the tracers add their paths times the weight w, what is stored is scaled here by
// 1 − w.

namespace qeva {

class PropagationScene;
struct PropagationPair;

/// For all pairs of the background's copy.
void prepareIRs(const PropagationScene& scene);

/// Scales partitions, histogram and early reflections; a weight of 1 clears them. Reflections that
/// no path has reached in the last two full updates are forgotten.
void prepareIR(PropagationPair& pair);

} // namespace qeva
