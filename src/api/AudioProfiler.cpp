#include "api/AudioProfiler.h"

#include "api/Version.h"

#include <enet/enet.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

namespace {

constexpr size_t kMaxPeers = 32;
constexpr size_t kChannels = 2;
/// Of a packet, and of all that wait to be read. Nothing that a tool sends is read, but the library
/// would take memory for whatever length it announces.
constexpr size_t kMaxPacketBytes = 4096;

/// How often the load is reported.
constexpr int64_t kWindowNanoseconds = 500'000'000;

/// The length of the data after a command, or nothing if it would take memory that the library
/// counts against none of its limits: an empty packet has its record all the same, and a bit is
/// kept for each fragment that is announced, up to 128 KB for a packet.
std::optional<size_t> countedDataLength(const ENetProtocol& command) {
    enet_uint16 length;
    switch (command.header.command & ENET_PROTOCOL_COMMAND_MASK) {
        case ENET_PROTOCOL_COMMAND_SEND_RELIABLE:
            length = command.sendReliable.dataLength;
            break;
        case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE:
            length = command.sendUnreliable.dataLength;
            break;
        case ENET_PROTOCOL_COMMAND_SEND_UNSEQUENCED:
            length = command.sendUnsequenced.dataLength;
            break;
        case ENET_PROTOCOL_COMMAND_SEND_FRAGMENT:
        case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE_FRAGMENT:
            if (ENET_NET_TO_HOST_32(command.sendFragment.fragmentCount) >
                ENET_NET_TO_HOST_32(command.sendFragment.totalLength))
                return {};
            length = command.sendFragment.dataLength;
            break;
        default:
            return 0;
    }
    if (length == 0) return {};
    return ENET_NET_TO_HOST_16(length);
}

/// Sees each datagram before the library does, and returns 1 to drop it.
int dropUncountedPackets(ENetHost* host, ENetEvent*) {
    const enet_uint8* const data = host->receivedData;
    const size_t length = host->receivedDataLength;
    const bool hasTime = length > 0 && data[0] << 8 & ENET_PROTOCOL_HEADER_FLAG_SENT_TIME;
    size_t at = hasTime ? sizeof(ENetProtocolHeader) : offsetof(ENetProtocolHeader, sentTime);
    while (at < length) {
        ENetProtocol command{};
        std::memcpy(&command, data + at, std::min(sizeof command, length - at));
        const enet_uint8 kind = command.header.command & ENET_PROTOCOL_COMMAND_MASK;
        if (kind == ENET_PROTOCOL_COMMAND_NONE || kind >= ENET_PROTOCOL_COMMAND_COUNT) break;
        const std::optional<size_t> dataLength = countedDataLength(command);
        if (!dataLength) return 1;
        at += enet_protocol_command_size(kind) + *dataLength;
    }
    return 0;
}

} // namespace

AudioProfiler::AudioProfiler() {
    metrics_[VersionMajor] = kVersionMajor;
    metrics_[VersionMinor] = kVersionMinor;
    metrics_[VersionPatch] = kVersionPatch;
}

void AudioProfiler::SetEnabled(bool enabled) {
    if (enabled == enabled_) return;
    enabled_ = enabled;
    if (!enabled) return;
    windowStart_ = qeva::Time::getCurrent();
    busyNanoseconds_ = 0;
    if (host_ && host_->address.port != port) Shutdown();
    if (!host_) OpenHost();
    SendNews();
}

void AudioProfiler::OpenHost() {
    if (enet_initialize() != 0) return;
    const ENetAddress address{.host = ENET_HOST_ANY, .port = port};
    host_ = enet_host_create(&address, kMaxPeers, kChannels, 0, 0);
    if (!host_) return enet_deinitialize();
    host_->maximumPacketSize = host_->maximumWaitingData = kMaxPacketBytes;
    host_->intercept = dropUncountedPackets;
}

void AudioProfiler::Shutdown() {
    if (!host_) return;
    if (tool_) enet_peer_disconnect_now(tool_, 0);
    tool_ = nullptr;
    enet_host_destroy(host_);
    host_ = nullptr;
    enet_deinitialize();
}

void AudioProfiler::Update(bool earlyReflections, bool lateReverberation, const QevHQ::Room& room) {
    if (!enabled_) return;
    metrics_[EarlyReflections] = earlyReflections;
    metrics_[LateReverberation] = lateReverberation;
    const auto [width, height, depth] = room.size();
    metrics_[RoomDepth] = depth;
    metrics_[RoomWidth] = width;
    metrics_[RoomHeight] = height;
    constexpr ProfilerMessage walls[] = {ReflectanceRight, ReflectanceLeft,  ReflectanceUp,
                                         ReflectanceDown,  ReflectanceFront, ReflectanceBehind};
    for (int wall = 0; wall < QevHQ::Room::kWalls; ++wall) {
        metrics_[walls[wall]] = room.reflectance[wall];
    }
    SendNews();
    if (host_) PollHost();
}

void AudioProfiler::PollHost() {
    ENetEvent event;
    if (enet_host_service(host_, &event, 0) <= 0) return;
    switch (event.type) {
        case ENET_EVENT_TYPE_CONNECT:
            tool_ = event.peer;
            told_ = {};
            SendNews();
            break;
        case ENET_EVENT_TYPE_DISCONNECT:
            // An earlier tool may go after the next one has come.
            if (event.peer == tool_) tool_ = nullptr;
            break;
        case ENET_EVENT_TYPE_RECEIVE:
            enet_packet_destroy(event.packet);
            break;
        case ENET_EVENT_TYPE_NONE:
            break;
    }
}

qevAudioResult AudioProfiler::Report(ProfilerMessage message, float value) {
    if (metrics_[message] == value) return qevAudioSuccess;
    metrics_[message] = value;
    return enabled_ ? SendPacket(message) : qevAudioSuccess;
}

void AudioProfiler::SendNews() {
    for (size_t id = 0; id < metrics_.size(); ++id) {
        if (metrics_[id] != told_[id]) SendPacket(ProfilerMessage(id));
    }
}

qevAudioResult AudioProfiler::SendPacket(ProfilerMessage message) {
    if (!tool_) return qevAudioError_Unknown;
    // Unlike printf this writes a point whatever the application's locale. The largest float fits.
    char text[64];
    char* end = std::to_chars(text, std::end(text), int(message)).ptr;
    *end++ = ':';
    end = std::to_chars(end, std::end(text), metrics_[message], std::chars_format::fixed, 6).ptr;
    *end++ = '\0';
    ENetPacket* packet = enet_packet_create(text, end - text, ENET_PACKET_FLAG_RELIABLE);
    if (!packet) return qevAudioError_Unknown;
    if (enet_peer_send(tool_, 0, packet) != 0) {
        enet_packet_destroy(packet);
        return qevAudioError_Unknown;
    }
    enet_host_flush(host_); // the next poll may be long in coming
    told_[message] = metrics_[message];
    return qevAudioSuccess;
}

void AudioProfiler::BeginScopeTrace() {
    if (enabled_) scopeStart_ = qeva::Time::getCurrent();
}

void AudioProfiler::EndScopeTrace() {
    if (!scopeStart_) return;
    const qeva::Time now = qeva::Time::getCurrent();
    busyNanoseconds_ += (now - *scopeStart_).nanoseconds;
    scopeStart_.reset();

    const int64_t window = (now - windowStart_).nanoseconds;
    if (window < kWindowNanoseconds) return;
    Report(CPULoad, 100.0f * float(busyNanoseconds_) / float(window));
    windowStart_ = now;
    busyNanoseconds_ = 0;
}
