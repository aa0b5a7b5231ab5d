#pragma once

#include "math/AffineTransform.h"
#include "scene/IRThreadData.h"

// A pair's pressure impulse response is what convolution plays: the direct sound, each early
// reflection as a pulse, and the diffuse energy as noise, each from its direction. Sample 0 is the
// pair's base delay.

namespace qeva {

class Crossover;
class FrequencyBands;
class SHHRTF;
struct InternalHRTF;
struct PropagationPair;

/// All that the build of one impulse response reads. None of it changes meanwhile, so any number of
/// builds may share it.
struct PressureIRRequest {
    /// The listener's HRTF and orientation, for a binaural response.
    struct Head {
        const InternalHRTF* hrtf = nullptr;
        /// In the scene's frame, each of length 1.
        math::AffineTransform::Basis axes{};
        /// The multiband form of `hrtf`, turned by these axes.
        const SHHRTF* rotatedHRTF = nullptr;
    };

    bool isBinaural() const { return head.hrtf; }

    /// Thresholded, with its early reflections sorted by delay.
    const PropagationPair& pair;
    const FrequencyBands& bands;
    const Crossover& crossover; ///< after `growNoiseFor` the pair
    /// At least two for a binaural response. Those beyond the ears, or beyond the harmonics that
    /// were traced, are silent.
    size_t channelCount;
    /// Without an HRTF the channels are ambisonic, in the scene's axes.
    Head head{};
};

/// In samples: as long as the pair's partitions, or as the direct sound if that is longer.
size_t pressureIRLength(const PropagationPair& pair);

/// Makes the noise long enough for the pair's response. No build may run meanwhile.
void growNoiseFor(const PropagationPair& pair, Crossover& crossover);

/// Leaves the response in the thread's `irBuffer`.
void buildPressureIR(const PressureIRRequest& request, IRThreadData& thread);

/// Copies it into those of the pair's result entries that ask for it.
void outputPressureIR(const PropagationPair& pair, const AudioBuffer& response);

} // namespace qeva
