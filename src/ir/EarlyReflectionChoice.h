#pragma once

// Which of a pair's early reflections are rendered, and in which order. Both ways fill the record's
// `sortEntries`, which hold good until the next update's smoothing.

namespace qeva {

class AudibleEnergy;
struct EarlyIR;

/// For an impulse response: lists all reflections, the earliest first, with the delays at which
/// they are played as keys. None is selected to be played as a path.
void sortEarlyIRByDelay(EarlyIR& early);

/// For paths: lists the audible reflections with their total energies as keys, and selects as many
/// of the strongest as the pair is allowed, where those of the last update count double. These come
/// first. Returns the latest of their mean delays, or 0.
float thresholdEarlyIR(EarlyIR& early, const AudibleEnergy& limit);

} // namespace qeva
