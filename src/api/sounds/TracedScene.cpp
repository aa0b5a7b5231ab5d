#include "api/sounds/TracedScene.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "engine/AudioContext.h"
#include "engine/AudioListener.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"

namespace {

/// A short sound's source lives until a background half has found its reverberation.
constexpr float kLingerSeconds = 0.2f;
/// In one frame, besides its own. Each is a synchronous half on the audio thread.
constexpr int kMostStartUpdates = 4;
/// Render pairs that are ready for sounds that start, each of almost 1 MB. After a respawn all that
/// play may start anew, and share fewer pairs than they are.
constexpr size_t kMostReadyPairs = 16;

} // namespace

TracedScene::~TracedScene() {
    if (listener) context->keepPairsReady(*listener, 0); // or this would wait until all are made
    if (context) qevAudio_DestroyContext2(context);      // with all that belongs to it
}

qevAudioResult TracedScene::create() {
    qevAudioContextConfiguration configuration;
    qevAudio_InitializeContextConfiguration(&configuration);
    configuration.frequencyBandCount = kBands;
    configuration.directSHOrder = configuration.reverbSHOrder = 1;
    if (auto failure = qevAudio_CreateContext2(&context, &configuration)) return failure;
    // The voices render the direct sound. They only ask how much of it arrives.
    qevAudio_ContextSetFlag(context, qevAudioContextFlag_DirectPaths, false);
    qevAudio_ContextSetFlag(context, qevAudioContextFlag_DirectTracing, true);
    // None of its pairs is convolved, so none has to wait for those that are.
    qevAudio_ContextSetFlag(context, qevAudioContextFlag_PartitionedIR, false);
    qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_UpdateInterval, 0.02f);

    const qevAudioSceneConfiguration noRayFunctions{};
    if (auto failure = qevAudio_CreateScene(context, &scene, &noRayFunctions)) return failure;
    // Traced energy carries the air's impedance, spread over a sphere.
    const float impedance = scene->medium.density * scene->medium.speedOfSound;
    openGain_ = kRoomGain * std::sqrt(impedance / (4.0f * std::numbers::pi_v<float>));

    const qevAudioListenerConfiguration ears{
        qevAudioListenerFlag_Enabled | qevAudioListenerFlag_Shape |
            qevAudioListenerFlag_IndirectPaths | qevAudioListenerFlag_Reserved |
            qevAudioListenerFlag_DirectTracing,
        0, qevAudioChannelLayout_SphericalHarmonics, 0, kChannels};
    if (auto failure = qevAudio_CreateListener(context, &listener, &ears)) return failure;
    qevAudio_ListenerSetPropertyf(listener, qevAudioListenerProperty_RayFactor, 1.0f);
    listener->isHeard = false;
    return qevAudio_SceneAddListener(scene, listener);
}

void TracedScene::setPurpose(Purpose purpose) {
    if (purpose == purpose_) return;
    if (purpose_ == Purpose::Room) forgetSound();
    if (purpose_ == Purpose::Rays) frameIsUpdated_ = false; // no source is enabled yet
    purpose_ = purpose;
    // For good: a room that comes back finds its pairs.
    listener->isHeard |= purpose == Purpose::Room;
    keepPairsReady();
}

void TracedScene::forgetSound() {
    context->forgetSound();
    wetLevel.reset();
}

// Geometry

qevAudioResult TracedScene::addGeometry(qevAudioContext_& owner, qevAudioAudioGeometry** geometry) {
    // First what may throw.
    qevAudioAudioGeometry& added =
        geometries_.emplace_back(qevAudioAudioGeometry{nullptr, nullptr, &owner});
    const qevAudioObjectConfiguration enabled{qevAudioObjectFlag_Enabled};
    auto failure = qevAudio_CreateGeometry(context, qevAudioGeometryType_Mesh, &added.mesh);
    if (!failure) failure = qevAudio_CreateObject(context, &added.object, &enabled);
    if (!failure) failure = qevAudio_ObjectSetGeometry(added.object, added.mesh);
    if (!failure) failure = qevAudio_SceneAddObject(scene, added.object);
    if (failure) {
        if (added.object) qevAudio_DestroyObject(added.object);
        if (added.mesh) qevAudio_DestroyGeometry(added.mesh);
        geometries_.pop_back();
        return failure;
    }
    *geometry = &added;
    keepPairsReady(); // while the level still loads
    return qevAudioSuccess;
}

void TracedScene::removeGeometry(qevAudioAudioGeometry& geometry) {
    const qevAudioAudioGeometry removed = geometry;
    geometries_.remove_if([&](const qevAudioAudioGeometry& each) { return &each == &geometry; });
    qevAudio_SceneRemoveObject(scene, removed.object);
    // Without geometry no more updates may come, and the dynamic room's rays would go on hitting
    // it.
    if (!hasGeometry()) update(0.0f);
    qevAudio_DestroyObject(removed.object);
    qevAudio_DestroyGeometry(removed.mesh);
}

bool TracedScene::hasMaterials() const { return context->getMaterialCount() > 0; }

// Sources

void TracedScene::restart(int sampleRate, int blockLength) {
    qevAudio_SceneFinishUpdate(scene);
    forgetSound();
    qevAudio_SceneClearSources(scene);
    for (const TracedSource* source : sources_) qevAudio_DestroySource(source->handle);
    sources_.clear();

    qevAudio_SetSampleRate(context, uint32_t(sampleRate));
    lingerFrames_ = uint64_t(std::ceil(kLingerSeconds * float(sampleRate) / float(blockLength)));
    startNextFrame();
}

qevAudioResult TracedScene::addSource(TracedSource& source, float rangeMin, float rangeMax) {
    const qevAudioSourceConfiguration configuration{qevAudioSourceFlag_IndirectPaths |
                                                        qevAudioSourceFlag_Parametric |
                                                        qevAudioSourceFlag_SourceDirectIR,
                                                    0, qevAudioChannelLayout_Mono, 0, 1};
    if (auto failure = qevAudio_CreateSource(context, &source.handle, &configuration))
        return failure;
    sources_.push_back(&source);
    qevAudio_SourceSetPropertyf(source.handle, qevAudioSourceProperty_RangeMin, rangeMin);
    qevAudio_SourceSetPropertyf(source.handle, qevAudioSourceProperty_RangeMax, rangeMax);
    qevAudio_SourceSetPropertyf(source.handle, qevAudioSourceProperty_Radius, 0.0f);
    source.handle->maxBurialDepth = kMaxBurialDepth;
    return qevAudio_SceneAddSource(scene, source.handle);
}

/// It has no directivity, so it needs no axes. Those of a game's object would scale its radius.
void TracedScene::place(TracedSource& source, float x, float y, float z, bool jumps) {
    const float rows[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 0};
    qevAudio_SourceSetTransform(source.handle, rows);
    source.lastUse_ = frame_;
    source.hasChanged_ |= jumps;
}

qevAudioResult TracedScene::reset(TracedSource& source) {
    source.lastInput_.reset();
    source.hasChanged_ = true;
    return qevAudio_SourceReset(source.handle);
}

// A frame

bool TracedScene::takeInput(TracedSource& source) {
    const bool starts = !source.lastInput_ || frame_ - *source.lastInput_ > 1;
    source.lastInput_ = source.lastUse_ = frame_;
    return starts;
}

/// A mixer places each sound just before it renders it, which is after the frame's update. A sound
/// that is playing can wait for the next one; the first block of a new one would pass through
/// walls, and miss the room. When many start at once, the later ones miss the room only.
qevAudioResult TracedScene::updateForSound(const TracedSource& source, bool starts) {
    if (!frameIsUpdated_) return updateOnceInFrame();
    if (!starts || !isOutdated(source)) return qevAudioSuccess;
    if (startUpdates_ < kMostStartUpdates) {
        ++startUpdates_;
        return update(0.0f);
    }
    context->traceSourceDirectIR(*scene, *source.handle, *listener);
    return qevAudioSuccess;
}

/// Compares what arrives of the sound with what would arrive in the open.
std::optional<float> TracedScene::occlusionGain(const TracedSource& source, float distance) const {
    float gains[kBands], coefficients[kChannels * kBands];
    qevAudioSourceDirectIR direct{
        gains, std::size(gains), coefficients, std::size(coefficients), 0, 0, 0};
    if (qevAudio_SourceGetDirectIR(source.handle, listener, &direct)) return std::nullopt;
    const float arrived = std::accumulate(std::begin(gains), std::end(gains), 0.0f) / kBands;
    if (arrived == 0.0f && direct.distance == 0.0f) return std::nullopt; // it wasn't traced

    const float gain = arrived / (openGain_ / std::sqrt(1.0f + distance * distance));
    return std::isfinite(gain) ? std::optional(std::clamp(gain, 0.0f, 1.0f)) : std::nullopt;
}

/// Sources that linger need their updates, up to the one that finds them off.
qevAudioResult TracedScene::updateForRoom() {
    const auto needsUpdate = [&](const TracedSource* source) {
        return source->isEnabled_ || shouldBeEnabled(*source);
    };
    if (frameIsUpdated_) return qevAudioSuccess;
    if (std::ranges::any_of(sources_, needsUpdate)) return updateOnceInFrame();
    keepPairsReady(); // a level's first sounds find theirs, too
    return qevAudioSuccess;
}

void TracedScene::startNextFrame() {
    ++frame_;
    frameIsUpdated_ = false;
    startUpdates_ = 0;
}

qevAudioResult TracedScene::updateOnceInFrame() {
    frameIsUpdated_ = true;
    return update(clock_.lap());
}

bool TracedScene::shouldBeEnabled(const TracedSource& source) const {
    return purpose_ != Purpose::Rays && source.lastUse_ &&
           frame_ - *source.lastUse_ <= lingerFrames_;
}

qevAudioResult TracedScene::update(float seconds) {
    for (TracedSource* source : sources_) {
        source->isEnabled_ = shouldBeEnabled(*source);
        source->hasChanged_ = false;
        qevAudio_SourceSetFlag(source->handle, qevAudioSourceFlag_Enabled, source->isEnabled_);
    }
    auto failure = qevAudio_ContextSetFlag(context, qevAudioContextFlag_IndirectPaths,
                                           purpose_ == Purpose::Room);
    if (!failure) failure = qevAudio_SceneUpdateAsync(scene, seconds);
    keepPairsReady();
    return failure;
}

void TracedScene::keepPairsReady() {
    const auto playing = size_t(std::ranges::count_if(sources_, &TracedSource::isEnabled_));
    readyPairs_ = std::clamp(playing, readyPairs_, kMostReadyPairs);
    const bool isRoomHeard = listener->isHeard && hasGeometry();
    context->keepPairsReady(*listener, isRoomHeard ? std::min(readyPairs_, sources_.size()) : 0);
}
