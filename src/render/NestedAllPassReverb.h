#pragma once

#include "dsp/AudioBuffer.h"
#include "dsp/BandValues.h"
#include "platform/ArrayList.h"
#include "render/GlidingGains.h"
#include "render/ReverbDelayLine.h"
#include "render/ReverbSHTransform.h"

namespace qeva {

/// What a network keeps from one update of its parameters to the next.
struct ReverbParameterState {
    /// From each channel c into each harmonic m, at c × (number of channels) + m; then for each
    /// channel those of its three loops and four diffusers. Every gain is a band vector.
    GlidingGains gains;
    /// In seconds. Kept for callers that smooth the times they measure; the network ignores it.
    BandValues<maxBandCount> smoothedRT60;
    bool firstUpdate = true;
};

/// A network for late reverberation: turns a sound, split into 4, 8 or 12 frequency bands, into a
/// diffuse ambisonic field in which every band has its own reverberation time.
///
/// Each spherical harmonic of the field has a channel. There, three feedback loops run side by
/// side, each with an all-pass filter inside, and four more all-pass filters spread their sum. All
/// channels are then mixed into all harmonics, so that the field arrives from where it should.
class NestedAllPassReverb {
public:
    struct Channel {
        struct Loop {
            ReverbDelayLine delay, allPass;
            float allPassGain;
        };
        Loop loops[3];
        ReverbDelayLine diffusers[4];
    };

    /// Sets each band's reverberation time (RT60) in seconds, its amplitude, and the harmonics of
    /// the pattern in which it arrives. A band whose time is 0 or NaN is silent.
    ///
    /// The first update builds the network for the harmonics of the transform, and so does one for
    /// another number of bands or harmonics; the new network plays at once. Every other update
    /// allocates nothing, and all gains glide to their new values in `transitionTime` seconds. The
    /// delays depend on nothing but the sample rate and the number of harmonics.
    template <size_t Bands>
    void updateParameters(const BandValues<Bands>& rt60, const BandValues<Bands>& level,
                          const BandValues<Bands>* directivity, const ReverbSHTransform& transform,
                          float sampleRate, float transitionTime);

    /// Adds the reverberation of the input, a band vector for each frame, to the output's channels:
    /// one for each harmonic, from frame `offset` on. Silent before the first update. Allocates
    /// nothing.
    template <size_t Bands>
    void process(const BandValues<Bands>* input, AudioBuffer& output, size_t offset, size_t frames);

    /// Forgets all sound. The tuning stays.
    void reset();

    ReverbParameterState& parameters() { return parameters_; }
    const ArrayList<Channel>& channels() const { return channels_; }

private:
    using Groups = PODArray<math::Vector4, 1, size_t, AlignedAllocator<64>>;

    void build(size_t bands, size_t channelCount, float sampleRate);
    template <size_t GroupCount>
    void runChannel(size_t index, const math::Vector4* input, size_t frames);
    template <size_t GroupCount, bool Gliding>
    void mix(AudioBuffer& output, size_t offset, size_t frames) const;

    size_t bands_ = 0;
    ArrayList<Channel> channels_;
    ReverbParameterState parameters_;
    Groups delayMemory_; ///< the rings of all delay lines
    Groups signals_;     ///< what the channels play: a row for every four bands of each
};

} // namespace qeva
