#pragma once

#include "QEVAudio/room/Room.h"
#include "platform/Time.h"
#include "qevAudio.h"

#include <array>
#include <cstdint>
#include <optional>

struct _ENetHost;
struct _ENetPeer;

/// Lets a profiling tool on the network watch a context while the application runs.
///
/// Tools connect through ENet to a UDP port that is open on all addresses. They read reliable
/// packets with the text "id:value" and its final zero: first for each metric that isn't 0, then
/// for each that changes. One tool is served at a time, the latest.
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
        CPULoad = 10, ///< Percent of the time that went into scopes.
        SpatializedSounds = 11,
        AmbisonicSounds = 12,
        EarlyReflections = 16, ///< 1 when on.
        LateReverberation = 17,
        RoomDepth = 26, ///< In metres.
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

    /// Off at first. Switched off, it falls silent but keeps its port and its tool. When another
    /// program has the port, no tool can connect until it is switched on again.
    void SetEnabled(bool enabled);

    /// Disconnects the tool and closes the port.
    void Shutdown();

    /// Both return qevAudioError_Unknown when the number is new but there is no tool to tell.
    qevAudioResult SetNumSpatializedSounds(int count) { return Report(SpatializedSounds, count); }
    qevAudioResult SetNumAmbisonicSounds(int count) { return Report(AmbisonicSounds, count); }

    /// Reports what is new, then lets tools connect. Call it once per block.
    void Update(bool earlyReflections, bool lateReverberation, const QevHQ::Room& room);

    /// The time between these two is the engine's share of the load. Scopes don't nest.
    void BeginScopeTrace();
    void EndScopeTrace();

private:
    void OpenHost();
    void PollHost();
    qevAudioResult Report(ProfilerMessage message, float value);
    void SendNews();
    qevAudioResult SendPacket(ProfilerMessage message);

    bool enabled_ = false;
    _ENetHost* host_ = nullptr;
    _ENetPeer* tool_ = nullptr;

    using Metrics = std::array<float, ReflectanceFront + 1>; // by id
    Metrics metrics_{};
    Metrics told_{}; ///< What the tool believes. It starts from zeros.

    std::optional<qeva::Time> scopeStart_;
    qeva::Time windowStart_;
    int64_t busyNanoseconds_ = 0;
};
