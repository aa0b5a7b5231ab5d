#pragma once

#include "QEVAudio/QEVAudio_DistanceAttenuation.h"
#include "QEVAudio/QEVAudio_HRTFContext.h"
#include "QEVAudio/QEVAudio_OcclusionGain.h"
#include "QEVAudio/reflections/EarlyReflections.h"
#include "QEVAudio/signal/ConvolutionFilter.h"

#include <cstdint>
#include <optional>

namespace QevHQ {

/// In metres. A source that is farther than this from where it last was has jumped.
inline constexpr float kJumpDistance = 0.5f;

/// How a host has faded the input with distance. It counts from the source's centre, whatever the
/// radius.
struct HostAttenuation {
    float share = 1.0f; ///< How much of its attenuation it applies, from 0 to 1.
    float gain = 1.0f;  ///< What it has faded the input to.
};

/// How an application wants a source to sound. What isn't set for every block has to be handed on
/// by SoundSettings::applyTo, too.
struct SourceSettings {
    float gain = 1.0f;
    float reverbSendLevel = 1.0f;

    DistanceAttenuation attenuation;
    /// The voice fades with distance. Otherwise the application has already faded the input.
    /// Reflections and reverberation undo that, and fade in their own way.
    bool attenuated = false;
    /// How it has, if it tells. Otherwise as `attenuation` says.
    std::optional<HostAttenuation> host;

    float nearFieldDistance = 1.0f; ///< The head shades closer sources more, in metres.
    bool directivity = false;       ///< Sounds like a talker, who faces one way.
};

/// A voice. It renders one sound binaurally: a mono block goes in, and comes out through the HRTF
/// as the two ears hear it. Its early reflections and its reverb send go to the room.
///
/// A refresh finds the sound's ways to the ears from its place at that moment. The block after it
/// fades to them, which costs as much again as a short block. So the owner of many voices spreads
/// their refreshes over blocks.
class HRTFEffect {
public:
    /// The context knows its sample rate and block length by now, and lives longer.
    explicit HRTFEffect(HRTFContext& context);

    /// Silent again, without a position and without reflections.
    void reset();
    /// After a pause: the next block comes from the source's own place, without a fade from the
    /// last one. What still rings goes on, unless the source has jumped: what was cut off far away
    /// or behind a wall could be a loud click there.
    void restart() { rendering_ = false; }
    /// The same, for a next block that may be of another sound. What the last one was cut off with
    /// would be a click in the silence in which it begins.
    void restartWith(const float* input);

    // The source. Changes are heard from the next refresh on.

    SourceSettings settings;
    void setInterpolationMethod(InterpolationMethod method) { interpolationMethod_ = method; }
    InterpolationMethod interpolationMethod() const { return interpolationMethod_; }
    void setReflectionsEnabled(bool enabled) { reflectionsEnabled_ = enabled; }
    /// Reflections are delayed from when the sound leaves the source, not from when it arrives.
    void setTimeOfArrivalEnabled(bool enabled) { timeOfArrivalEnabled_ = enabled; }
    void setPosition(QEV::Vector3<float> position);
    void setRotation(QEV::Vector3<float> forward, QEV::Vector3<float> up);

    // Rendering

    /// Starts at this gain, and later glides to it, unless it is to come `atOnce`.
    void setOcclusionGain(float gain, bool atOnce = false);
    /// Samples of the fade after a refresh, up to the block length.
    void setBlendLength(int samples);

    /// Writes one block for each ear and adds the reflections to the ring, which may be null. Only
    /// the first block refreshes by itself, and one in which the source has jumped much nearer.
    /// Without a position, both ears get the input as it is.
    void process(const float* input, float* left, float* right,
                 AmbisonicAcousticPathRingBuffer* ring, int frames, bool update);

    /// Whether this block of input begins to sound after silence, in which the voice has rung out.
    bool isOnset(const float* input, int frames) const { return filter_.isOnset(input, frames); }

    /// Samples for which the voice rings on after its input, but for the delays of the ears.
    int irLength() const { return filter_.irLength(); }

    // What the last refresh found

    /// Metres to the listener; also after setPosition.
    float distance() const { return distance_; }
    /// The gain of the louder ear; 1 for a distant source with default settings.
    float overallGain() const;
    /// Of the left and right ear.
    const float* earGains() const { return earGains_; }
    /// How far the head dulls a near source at the left and right ear, 0 to 1.
    const float* earFilterAmounts() const { return hrtf_.earFilterAmounts; }
    /// The gain of the input on its way to the box's late reverberation.
    float reverbSendGain() const { return sendGain(boxGain_); }
    /// The same for a traced room, without the box's level at that distance: the tracer finds the
    /// level of its own room.
    float tracedSendGain() const { return sendGain(tracedGain_); }
    /// Whether both have fallen at once with the last block, since the source is suddenly near, or
    /// the host fades it less.
    bool hasJumpedNear() const { return hasJumpedNear_; }
    /// How much a spread source covers of a pattern of 81 harmonics.
    float calculateSphericalHarmonicProjection(const float* pattern) const;

private:
    DistanceAttenuation attenuationInRoom() const;
    float calculateDistanceFactor(float distance) const;
    float sendGain(float roomGain) const;
    void refreshDirectAndEarlyReflections();
    void refreshSendGains(const Room::Bands& directivity);
    void refreshEars(float gain, float offAxisAngle);

    HRTFContext& context_;
    const uint32_t jitterSeed_;
    int blendLength_ = 1;
    bool rendering_ = false; // since the last reset or restart

    InterpolationMethod interpolationMethod_ = InterpolationMethod::Bilinear;
    bool reflectionsEnabled_ = false;
    bool timeOfArrivalEnabled_ = false;

    bool positioned_ = false;
    QEV::Vector3<float> position_;
    QEV::Matrix3<float> rotation_;

    float distance_ = 0.0f;
    bool hasJumpedNear_ = false;
    float distanceFactor_ = 1.0f; // undoes the distance's share in reflections and reverberation
    float boxGain_ = 1.0f, tracedGain_ = 1.0f; // its share in the sends to each room
    float hostGain_ = 1.0f;                    // with which these go
    float earGains_[2] = {};
    HRTFResult hrtf_;

    ConvolutionFilterMono filter_;
    EarlyReflections reflections_;
    OcclusionGain occlusion_;
};

} // namespace QevHQ
