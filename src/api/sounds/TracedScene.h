#pragma once

#include <list>
#include <optional>
#include <vector>

#include "api/sounds/RoomClock.h"

/// A mesh of the application's, and the object that carries it into a context's scene.
struct qevAudioAudioGeometry {
    qevAudioGeometry mesh;
    qevAudioObject object;
    qevAudioContext_* owner;
};

/// A numbered sound as a source of the propagation engine.
class TracedSource {
public:
    qevAudioSource handle = nullptr;

private:
    friend class TracedScene;

    /// Numbers of frames: when it last had input, and when it last had input or was placed.
    std::optional<uint64_t> lastInput_, lastUse_;
    bool isEnabled_ = false;  ///< As the last update found it.
    bool hasChanged_ = false; ///< It was reset or has jumped since.
};

/// The same listener and sounds in a scene of the propagation engine, which traces them through the
/// application's geometry for their occlusion, reflections and reverberation. It owns that
/// geometry, and knows when the scene is updated: once in each frame, and again for a sound that
/// starts after that.
///
/// The context's mutex guards it. Nothing here waits for the engine's thread, unless it says so.
class TracedScene {
public:
    static constexpr int kBands = 4;
    static constexpr int kChannels = 4; ///< The listener hears first-order ambisonics.
    /// What a source at its 65 dB is heard with, before the air has its say: −15 dB. Sounds go to
    /// the box's reverberation with the same gain.
    static constexpr float kRoomGain = 0.1778f;
    /// In metres. Games put footsteps on the ground, and as often a little below it.
    static constexpr float kMaxBurialDepth = 0.05f;

    /// What the scene is needed for. Each includes those before.
    enum class Purpose {
        Rays,      ///< The dynamic room looks for its walls. No source is enabled.
        Occlusion, ///< Direct paths are traced.
        Room       ///< Indirect paths are traced, and the listener is heard.
    };

    qevAudioPropagationContext context = nullptr;
    qevAudioScene scene = nullptr;
    qevAudioListener listener = nullptr;
    std::optional<float> wetLevel; ///< At the end of the last block of the room's sound.

    explicit TracedScene(RoomClock& clock) : clock_(clock) {}
    TracedScene(const TracedScene&) = delete;
    TracedScene& operator=(const TracedScene&) = delete;
    ~TracedScene();

    /// Once. What is there after a failure goes with the object.
    qevAudioResult create();

    /// A room that is no longer heard forgets its sound.
    void setPurpose(Purpose purpose);
    void forgetSound();

    // Geometry

    /// An empty one at the origin. A failure leaves nothing behind.
    qevAudioResult addGeometry(qevAudioContext_& owner, qevAudioAudioGeometry** geometry);
    void removeGeometry(qevAudioAudioGeometry& geometry);
    bool hasGeometry() const { return !geometries_.empty(); }
    bool hasMaterials() const;

    // Sources

    /// So many can be added without `new`.
    void reserveSources(size_t count) { sources_.reserve(count); }
    /// Waits for the engine's thread, destroys all sources and forgets their sound.
    void restart(int sampleRate, int blockLength);
    /// The range is in application units. The source stays where it is until the next restart.
    qevAudioResult addSource(TracedSource& source, float rangeMin, float rangeMax);

    /// In application units. One that `jumps` isn't where it could have moved since the last frame.
    void place(TracedSource& source, float x, float y, float z, bool jumps);
    qevAudioResult reset(TracedSource& source);

    // A frame

    /// Before a block of a sound's input. True if the sound starts with it: it had none in the
    /// frame before, or was reset since.
    bool takeInput(TracedSource& source);
    /// Before any block of a sound is rendered while it is traced.
    qevAudioResult updateForSound(const TracedSource& source, bool starts);
    /// Which part of a sound's amplitude gets past the geometry, its nearest point being so many
    /// metres away. Nothing while the engine doesn't know.
    std::optional<float> occlusionGain(const TracedSource& source, float distance) const;
    /// Before the listener is read.
    qevAudioResult updateForRoom();
    void startNextFrame();

    /// Lets the engine catch up with the application's objects: rays and direct paths at once, the
    /// rest in the background.
    qevAudioResult update(float seconds);

private:
    qevAudioResult updateOnceInFrame();
    void keepPairsReady();
    bool shouldBeEnabled(const TracedSource& source) const;
    static bool isOutdated(const TracedSource& source) {
        return source.hasChanged_ || !source.isEnabled_;
    }

    RoomClock& clock_;
    Purpose purpose_ = Purpose::Rays;
    float openGain_ = 1.0f; ///< Of a source at the listener, with nothing in the way.

    std::list<qevAudioAudioGeometry> geometries_;
    std::vector<TracedSource*> sources_;
    size_t readyPairs_ = 9;     ///< Or as many as have played at once, if those are more.
    uint64_t lingerFrames_ = 0; ///< For which a source stays enabled after its last use.

    uint64_t frame_ = 0;
    bool frameIsUpdated_ = false;
    int startUpdates_ = 0; ///< In this frame.
};
