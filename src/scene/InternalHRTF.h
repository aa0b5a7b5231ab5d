#pragma once

#include "hrtf/SHHRTF.h"

namespace qeva {

class Crossover;

/// The ears are the first channels of an HRTF, and of all that is binaural.
constexpr size_t earCount = 2;

/// A listener's HRTF at the context's sample rate. Both forms in spherical harmonics have at least
/// two channels.
///
/// It is shared by counted references, never changes once it is built, and never reads the
/// application's set again.
struct InternalHRTF {
    /// Null stands for the built-in HRTF, which also takes the place of a set that can't be
    /// converted or hasn't two ears. False when even that fails, as at a sample rate of 0.
    bool build(const HRTF* hrtf, const Crossover& crossover, size_t order);

    SHHRTF broadbandSH; ///< of as many samples as `Crossover::shortFFT`
    SHHRTF multibandSH; ///< split by the crossover, of `Crossover::fftSize` samples
    /// The set that these were built from, as it was but for the sample rate, and with no more than
    /// `Crossover::fftSize` taps. It has no shells if that conversion has failed.
    HRTF filters;

private:
    void keepFilters(const HRTF& hrtf, float sampleRate);
    bool convert(const HRTF& hrtf, const Crossover& crossover, size_t order);
};

} // namespace qeva
