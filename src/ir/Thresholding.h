#pragma once

// Impulse responses end at the threshold of hearing: what nobody would hear is neither kept nor,
// from the next update on, traced.

namespace qeva {

class AudibleEnergy;
class PropagationScene;
struct PropagationPair;

/// For all pairs of the background's copy, each by its listener's hearing and its sources' power.
void thresholdIRs(const PropagationScene& scene);

/// Puts a pair's early reflections in the order of their rendering, and lets its partitions cover
/// the audible ones. With trimming, cuts the silent end off the record that is rendered and sets
/// `targetIRLength` to the longest path that is still heard; without, that is 0.
void thresholdIR(PropagationPair& pair, const AudibleEnergy& limit, bool trims);

} // namespace qeva
