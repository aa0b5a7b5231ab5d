#include "QEVAudio/QEVAudio_HRTFEffect.h"

#include "QEVAudio/signal/Direction.h"
#include "QEVAudio/signal/Dsp.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <numeric>

namespace QevHQ {

namespace {

constexpr float kLargestDistanceFactor = 1000.0f;

bool sameResponses(const HRTFResult& a, const HRTFResult& b) {
    return std::memcmp(a.hrir, b.hrir, sizeof a.hrir) == 0 &&
           std::memcmp(a.delays, b.delays, sizeof a.delays) == 0;
}

} // namespace

HRTFEffect::HRTFEffect(HRTFContext& context)
    : context_(context), jitterSeed_(uint32_t(std::time(nullptr))), filter_(context.blockLength) {}

void HRTFEffect::reset() {
    filter_.reset();
    reflections_.reset();
    reflectionsEnabled_ = false;
    positioned_ = false;
    rendering_ = false;
}

void HRTFEffect::restartWith(const float* input) {
    if (!filter_.goesOn(input, context_.blockLength)) filter_.reset();
    restart();
}

void HRTFEffect::setPosition(QEV::Vector3<float> position) {
    // What still rings from before a pause doesn't come along.
    if (!rendering_ && (position - position_).length() > kJumpDistance) filter_.reset();
    position_ = position;
    positioned_ = true;
    distance_ = context_.listener.transform(position, ListenerTransformMode::Offset).length();
}

void HRTFEffect::setRotation(QEV::Vector3<float> forward, QEV::Vector3<float> up) {
    rotation_ = QEV::Matrix3<float>::facing(forward, up);
}

void HRTFEffect::setOcclusionGain(float gain, bool atOnce) {
    if (rendering_ && !atOnce) {
        occlusion_.setTarget(gain);
    } else {
        occlusion_.jumpTo(gain);
    }
}

void HRTFEffect::setBlendLength(int samples) {
    blendLength_ = std::min(samples, context_.blockLength);
}

void HRTFEffect::process(const float* input, float* left, float* right,
                         AmbisonicAcousticPathRingBuffer* ring, int frames, bool update) {
    if (!positioned_) {
        std::copy_n(input, frames, left);
        std::copy_n(input, frames, right);
        return;
    }

    // The host's gain is up already. With the factor of a far place, the room would burst out.
    hasJumpedNear_ = calculateDistanceFactor(distance_) < 0.5f * distanceFactor_ ||
                     (settings.host && settings.host->gain > 2.0f * hostGain_);
    int fade = 0;
    if (update || !rendering_ || hasJumpedNear_) {
        refreshDirectAndEarlyReflections();
        if (rendering_) fade = std::min(blendLength_, frames);
    }
    if (ring) {
        reflections_.writeAmbisonicAcousticPaths(input, frames, fade, *ring);
    }
    filter_.setBlendLength(fade);
    filter_.process(input, left, right, frames);
    occlusion_.apply(left, right, frames, context_.sampleRate);
    rendering_ = true;
}

DistanceAttenuation HRTFEffect::attenuationInRoom() const {
    DistanceAttenuation attenuation = settings.attenuation;
    if (settings.host) attenuation.radius = 0.0f;
    return attenuation;
}

float HRTFEffect::calculateDistanceFactor(float distance) const {
    if (settings.attenuated) return 1.0f;
    const float share = settings.host ? settings.host->share : 1.0f;
    const float gain = std::lerp(1.0f, attenuationInRoom().gain(distance), share);
    return std::min(1.0f / gain, kLargestDistanceFactor);
}

/// In the box, a sound is as loud from everywhere. Outside it fades as the host has faded it, or
/// else by 6 dB with each doubling of the distance, and by 12 dB beyond its range. Its own curve
/// may be steep, and ends: far sounds would come and go as the walls of a dynamic box move. A
/// traced room fades by itself.
///
/// What a host fades little is loud, but the rooms can't follow it all the way: an explosion would
/// clip, and a machine get ever louder as one walks away from it. So the box hears it no louder
/// than from a metre away, and a traced room follows a third of its decibels, up to 6 dB.
void HRTFEffect::refreshSendGains(const Room::Bands& directivity) {
    Room& room = context_.activeRoom();
    const auto levelFrom = [&](float distance) {
        return room.meanLevel() *
               Room::mean(room.calculateSourcePressureLevel(distance, directivity));
    };
    // What is farther from the room's centre than its corners lies outside. A listener outside
    // still hears all that is nearby, and less of what is in the room.
    const auto listener = context_.listener.position();
    const float toCorners = 0.5f * room.size().length();
    const float toCentre = std::clamp((position_ - listener - room.centreFrom(listener)).length(),
                                      0.5f * distance_, distance_);

    if (settings.host) {
        const float gain = hostGain_ = settings.host->gain;
        const float nearbyFactor = calculateDistanceFactor(1.0f);
        const float outside = std::max(1.0f, toCentre / toCorners);
        boxGain_ = std::min(levelFrom(distance_) * calculateDistanceFactor(distance_ / outside),
                            levelFrom(1.0f) * nearbyFactor / std::min(1.0f, gain * outside));
        const float loudness = std::max(1.0f, gain * distanceFactor_ / nearbyFactor);
        tracedGain_ = distanceFactor_ / loudness * std::min(2.0f, std::cbrt(loudness));
        return;
    }
    const auto& [radius, rangeMin, rangeMax] = settings.attenuation;
    const float distance = toCentre - radius;
    const float full = std::max(rangeMin, toCorners), end = std::max(rangeMax, toCorners);
    const float outside = full / distance * std::min(1.0f, end / distance);
    boxGain_ = levelFrom(distance_) * distanceFactor_ * (distance > full ? outside : 1.0f);
    tracedGain_ = distanceFactor_;
}

void HRTFEffect::refreshDirectAndEarlyReflections() {
    const auto offset = context_.listener.transform(position_, ListenerTransformMode::Offset);
    distance_ = offset.length();
    distanceFactor_ = calculateDistanceFactor(distance_);

    const float offAxisAngle = calculateAngle(rotation_.forward, offset * -1.0f);
    Room::Bands directivity = Room::kOmniDirectivity;
    if (settings.directivity) {
        context_.directivity.calculateDirectivityFactor(offAxisAngle, directivity.data());
    }
    refreshSendGains(directivity);

    const float attenuation = settings.attenuated ? settings.attenuation.gain(distance_) : 1.0f;
    refreshEars(settings.gain * attenuation, offAxisAngle);

    AcousticPaths paths{};
    if (reflectionsEnabled_) {
        const float gain = settings.gain * hrtf_.nearFieldGain;
        const auto* forward = settings.directivity ? &rotation_.forward : nullptr;
        paths = findReflections(offset, {context_, attenuationInRoom(), gain, forward,
                                         timeOfArrivalEnabled_, jitterSeed_});
    }
    reflections_.setPaths(paths, distanceFactor_);
}

void HRTFEffect::refreshEars(float gain, float offAxisAngle) {
    const HRTFResult previous = hrtf_;
    const HRTFConfig config{interpolationMethod_, context_.headModel, settings.nearFieldDistance,
                            settings.attenuation.radius};
    context_.dataSets.hrtf().getHRTFInternal(
        context_.listener.transform(position_, ListenerTransformMode::Position), config, hrtf_);

    auto& [left, right] = hrtf_.hrir;
    for (const int ear : {0, 1}) {
        earGains_[ear] = kHeadroom * gain * hrtf_.earGains[ear];
        Dsp::ampMono(hrtf_.hrir[ear], hrtf_.hrir[ear], kHrtfLengthDefault, earGains_[ear]);
    }
    if (settings.directivity) {
        context_.directivity.applyDirectivityFilter(offAxisAngle, left, right, kHrtfLengthDefault);
    }
    // Between two equal filters there is nothing to fade.
    if (rendering_ && sameResponses(hrtf_, previous)) return;
    filter_.setIR(left, hrtf_.delays[0], right, hrtf_.delays[1]);
}

float HRTFEffect::sendGain(float roomGain) const {
    return settings.reverbSendLevel * settings.gain * hrtf_.nearFieldGain * roomGain;
}

float HRTFEffect::overallGain() const { return std::max(earGains_[0], earGains_[1]) / kHeadroom; }

float HRTFEffect::calculateSphericalHarmonicProjection(const float* pattern) const {
    return 0.125f * std::inner_product(std::begin(hrtf_.shCoefficients),
                                       std::end(hrtf_.shCoefficients), pattern, 0.0f);
}

} // namespace QevHQ
