#pragma once

#include "QEVAudio/QEVAudio_Room.h"
#include "platform/Time.h"
#include "qevAudio.h"

#include <array>
#include <cstdint>
#include <optional>

struct _ENetHost;
struct _ENetPeer;

/// Lets a profiling tool on the network watch a context while the application runs.
///
/// Tools connect through ENet to a UDP port that is open on all addresses. They read a packet for
/// each metric, the text "id:value" with its final zero: first for those that aren't 0, then for
/// each that changes. One tool is served at a time, the latest.
///
/// There is no thread. The owner makes all calls under one lock; none of them waits, but packets
/// are allocated.
class AudioProfiler {
public:
    /// The ids. Tools rely on them.
    enum ProfilerMessage {
        VersionMajor = 2,
        VersionMinor = 3,
        VersionPatch = 4,
        CPULoad = 10, ///< Percent of the time that went into traced scopes.
        SpatializedSounds = 11,
        AmbisonicSounds = 12,
        EarlyReflections = 16, ///< 1 when on.
        LateReverberation = 17,
        RoomDepth = 26, ///< Metres.
        RoomWidth = 27,
        RoomHeight = 28,
        ReflectanceLeft = 29,
        ReflectanceRight = 30,
        ReflectanceUp = 31,
        ReflectanceDown = 32,
        ReflectanceBehind = 33,
        ReflectanceFront = 34,
    };

    AudioProfiler();
    AudioProfiler(const AudioProfiler&) = delete;
    AudioProfiler& operator=(const AudioProfiler&) = delete;
    ~AudioProfiler() { Shutdown(); }

    /// Where tools find it from the next time it is switched on.
    uint16_t port = 2121;

    /// Off at first. Switched off, it only stops talking: a tool can stay connected. When the port
    /// is taken no tool will find it until it is switched on again.
    void SetEnabled(bool enabled);

    /// Disconnects the tool and closes the port.
    void Shutdown();

    /// Reports how many sounds there are. The result is qevAudioError_Unknown when the number is
    /// new but no tool was told.
    qevAudioResult SetNumSpatializedSounds(int count) { return Report(SpatializedSounds, count); }
    qevAudioResult SetNumAmbisonicSounds(int count) { return Report(AmbisonicSounds, count); }

    /// Call it once per block. It reports what is new in the arguments, then lets tools connect.
    void Update(bool earlyReflections, bool lateReverberation, const QevHQ::Room& room);

    /// The load counts the time between these two calls. Scopes don't nest.
    void BeginScopeTrace();
    void EndScopeTrace();

private:
    void OpenHost();
    void PollHost();
    void SendAll();
    qevAudioResult Report(ProfilerMessage message, float value);
    qevAudioResult SendPacket(ProfilerMessage message, float value);

    bool enabled_ = false;
    uint16_t openPort_ = 0;
    _ENetHost* host_ = nullptr;
    _ENetPeer* tool_ = nullptr;

    /// What is known of each metric, by id.
    std::array<float, ReflectanceFront + 1> values_{};

    std::optional<qeva::Time> scopeStart_;
    qeva::Time windowStart_;
    int64_t busyNanoseconds_ = 0;
};
