#pragma once

#include "QEVAudio/room/Room.h"
#include "dsp/MultibandCrossover.h"
#include "render/GenericReverb.h"

#include <vector>

/// The late reverberation of a box room by a feedback network: each band has its own reverberation
/// time, and comes from where the room is.
class NetworkReverberation {
public:
    NetworkReverberation(int sampleRate, int blockLength);

    /// Forgets all sound.
    void reset();

    /// Writes the reverberation of a block into a silent first-order ambisonic field (W Y Z X). The
    /// input comes at the room's mean level. After an overflow the field stays silent, and all
    /// sound is forgotten. Allocates nothing.
    void process(const float* input, const QevHQ::Room::ReverbParameters& room, float wetLevel,
                 qeva::AudioBuffer& field);

    /// Samples for which the room rang at the last block.
    int tailSamples() const { return tailSamples_; }

private:
    using Crossover = qeva::MultibandCrossover<float, 4, 4>;
    using Bands = Crossover::BandVector;

    void update(const Bands& rt60, const Bands& level, const Bands* directions);

    const float sampleRate_;
    int tailSamples_ = 0;
    qeva::GenericReverb network_;
    Crossover crossover_;
    Crossover::State crossoverState_;
    std::vector<Bands> bandSamples_;
};
