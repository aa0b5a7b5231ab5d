/*
 * Runs AudioProfiler against real ENet connections on the local machine. The fixture plays the
 * audio engine: each update() stands for one block, after which the Tool polls the network and
 * collects the texts that have arrived, each an id and a value such as "26:5.000000". A new tool
 * first gets a report of the present state, which ends with "34:0.750000" in this fixture, and
 * from then on only changes. Many tests therefore wait for that text before they begin. Received
 * texts pile up until read() takes them, so waiting for one that is already there succeeds at
 * once.
 */
#include "api/AudioProfiler.h"

#include <enet/enet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

// Binding to port 0 lets the system choose a free port. The socket is closed again before the
// number is returned, since the profiler has to bind the port itself.
uint16_t findFreePort() {
    const ENetSocket socket = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
    ENetAddress address{.host = ENET_HOST_ANY, .port = 0};
    enet_socket_bind(socket, &address);
    enet_socket_get_address(socket, &address);
    enet_socket_destroy(socket);
    return address.port;
}

/// A tool on the same machine.
class Tool {
public:
    // One peer is enough for a client. The connection is only requested here and comes about while
    // both sides are being polled.
    explicit Tool(uint16_t port) : host_(enet_host_create(nullptr, 1, 2, 0, 0)) {
        ENetAddress address{.host = 0, .port = port};
        enet_address_set_host_ip(&address, "127.0.0.1");
        peer_ = enet_host_connect(host_, &address, 2, 0);
    }
    ~Tool() {
        // Tells the other side at once, without waiting for an answer, and has to precede the
        // destruction of the host, which owns the peer.
        enet_peer_disconnect_now(peer_, 0);
        enet_host_destroy(host_);
    }

    // The terminating zero isn't sent, so an empty text becomes a packet without data. The packet
    // waits in the queue until poll() runs.
    void send(const char* text) {
        enet_peer_send(peer_, 0, enet_packet_create(text, strlen(text), ENET_PACKET_FLAG_RELIABLE));
    }

    /// A packet of one byte, in a fragment that claims to be the first of a million.
    void sendCountlessFragment() {
        // Written by hand because enet_peer_send() would only split packets that are really large.
        // ENet keeps one bit for each announced fragment, so taking 1 << 20 at its word would cost
        // 131072 bytes for a single byte of data.
        ENetProtocol command{};
        command.header.command =
            ENET_PROTOCOL_COMMAND_SEND_FRAGMENT | int(ENET_PROTOCOL_COMMAND_FLAG_ACKNOWLEDGE);
        // Queueing the command below raises the channel's counter by one, so the fragment has to
        // name the number that comes next.
        command.sendFragment.startSequenceNumber =
            ENET_HOST_TO_NET_16(peer_->channels[0].outgoingReliableSequenceNumber + 1);
        command.sendFragment.dataLength = ENET_HOST_TO_NET_16(1);
        command.sendFragment.totalLength = ENET_HOST_TO_NET_32(1);
        command.sendFragment.fragmentCount = ENET_HOST_TO_NET_32(1 << 20);
        enet_peer_queue_outgoing_command(peer_, &command, enet_packet_create("x", 1, 0), 0, 1);
    }

    // Uses up a sequence number without sending anything. The receiver then has to hold back all
    // later reliable packets of the channel, as the one before them never arrives.
    void skipAPacket() { ++peer_->channels[0].outgoingReliableSequenceNumber; }

    void poll() {
        ENetEvent event;
        while (enet_host_service(host_, &event, 0) > 0) {
            if (event.type == ENET_EVENT_TYPE_DISCONNECT) isGone = true;
            if (event.type != ENET_EVENT_TYPE_RECEIVE) continue;
            const char* text = reinterpret_cast<const char*>(event.packet->data);
            // The profiler sends the terminating zero along, and the text is read as a C string
            // below.
            EXPECT_EQ(text[event.packet->dataLength - 1], '\0');
            texts.push_back(text);
            enet_packet_destroy(event.packet);
        }
    }

    /// What has come since the last call.
    std::vector<std::string> read() { return std::exchange(texts, {}); }

    std::vector<std::string> texts;
    bool isGone = false;

private:
    ENetHost* host_;
    ENetPeer* peer_;
};

/// Watches what the network library allocates while it lives.
struct NetworkMemory {
    NetworkMemory() {
        largestBlock = blockCount = 0;
        // ENet takes plain function pointers, which a lambda can become only without captures.
        // That is why the counters are static, and only one watcher may live at a time.
        allocateWith([](size_t size) {
            largestBlock = std::max(largestBlock, size);
            ++blockCount;
            return std::malloc(size);
        });
    }
    ~NetworkMemory() { allocateWith(std::malloc); }

    static void allocateWith(void* (*allocate)(size_t)) {
        // Memory is released by std::free in either state, so blocks from before, during and after
        // the watching can be freed at any time.
        const ENetCallbacks callbacks{allocate, std::free, nullptr};
        enet_initialize_with_callbacks(ENET_VERSION, &callbacks);
    }

    static inline size_t largestBlock, blockCount;
};

class AudioProfilerTest : public testing::Test {
protected:
    AudioProfilerTest() {
        // The values differ from wall to wall, so a text shows which wall it belongs to.
        room.reflectance = {0.5f, 0.25f, 0.0f, 0.125f, 0.75f, 0.0625f};
        profiler.port = findFreePort();
    }

    void update() { profiler.Update(earlyReflections, false, room); }

    void play(int blocks, Tool& tool) {
        // The condition counts down each time it is asked, once per pass, so the given number of
        // blocks is played unless time runs out. The last question, after the loop, no longer
        // matters.
        playUntil(tool, [&] { return blocks-- == 0; });
    }

    /// Plays block after block until the condition holds.
    template <typename Condition>
    bool playUntil(Tool& tool, Condition condition) {
        return waitUntil(tool, condition, [&] { update(); });
    }
    bool playUntilRead(Tool& tool, const char* text) {
        return playUntil(tool, [&] { return testing::Value(tool.texts, Contains(text)); });
    }

    /// Nothing plays meanwhile, so the tool gets only what has been sent.
    bool waitUntilRead(Tool& tool, const char* start) {
        return waitUntil(
            tool, [&] { return testing::Value(tool.texts, Contains(StartsWith(start))); }, [] {});
    }

    template <typename Condition, typename Meanwhile>
    bool waitUntil(Tool& tool, Condition condition, Meanwhile meanwhile) {
        // Keeps a test from hanging when a text never comes. The condition is asked before
        // anything is played, so one that already holds costs no block.
        const auto deadline = std::chrono::steady_clock::now() + 20s;
        while (!condition() && std::chrono::steady_clock::now() < deadline) {
            meanwhile();
            tool.poll();
            std::this_thread::sleep_for(1ms);
        }
        return condition();
    }

    AudioProfiler profiler;
    QevHQ::Room room;
    bool earlyReflections = true;
};

TEST_F(AudioProfilerTest, TellsAToolWhatThereIsAndThenWhatChanges) {
    profiler.SetEnabled(true);
    // A new number that can't be delivered returns an error but is remembered all the same: the
    // same 3 is then nothing new, and the tool is told it later.
    EXPECT_EQ(profiler.SetNumSpatializedSounds(7), qevAudioError_Unknown) << "no tool yet";
    EXPECT_EQ(profiler.SetNumSpatializedSounds(3), qevAudioError_Unknown);
    EXPECT_EQ(profiler.SetNumSpatializedSounds(3), qevAudioSuccess) << "nothing new";
    // Forty widths without a listener mustn't pile up. The tool below hears only of the last one,
    // 39.
    for (int i = 0; i < 40; ++i) {
        room.width = float(i);
        update();
    }

    Tool tool(profiler.port);
    ASSERT_TRUE(playUntilRead(tool, "34:0.750000"));
    // Values of zero are left out of the first report: 31, the wall at index 2, and 12, the
    // ambisonic sounds, are missing.
    EXPECT_THAT(tool.read(),
                ElementsAre("2:1.000000", "3:60.000000", "11:3.000000", "16:1.000000",
                            "26:5.000000", "27:39.000000", "28:3.000000", "29:0.250000",
                            "30:0.500000", "32:0.125000", "33:0.062500", "34:0.750000"));

    tool.send("Tools have nothing to say.");
    room.reflectance[2] = 0.3f;
    earlyReflections = false;
    EXPECT_EQ(profiler.SetNumSpatializedSounds(0), qevAudioSuccess);
    EXPECT_EQ(profiler.SetNumAmbisonicSounds(1), qevAudioSuccess);
    // The two counts arrive without a block being played. The changes to the room and the
    // reflections need an update, so they follow in the next wait. Once told, a value that falls
    // to zero is reported.
    ASSERT_TRUE(waitUntilRead(tool, "12:1.000000"));
    ASSERT_TRUE(playUntilRead(tool, "31:0.300000"));
    EXPECT_THAT(tool.read(),
                ElementsAre("11:0.000000", "12:1.000000", "16:0.000000", "31:0.300000"));
}

TEST_F(AudioProfilerTest, SwitchedOffItKeepsItsPortAndItsTool) {
    profiler.SetEnabled(true);
    profiler.SetNumAmbisonicSounds(2);
    Tool tool(profiler.port);
    ASSERT_TRUE(playUntilRead(tool, "34:0.750000"));
    tool.read();

    // Changes made while switched off are neither sent nor treated as errors. Switched on again,
    // the profiler sends just the values that differ from what the tool already knows.
    profiler.SetEnabled(false);
    EXPECT_EQ(profiler.SetNumAmbisonicSounds(0), qevAudioSuccess);
    room.depth = 6.0f;
    play(20, tool);
    EXPECT_THAT(tool.read(), IsEmpty());

    profiler.SetEnabled(true);
    ASSERT_TRUE(playUntilRead(tool, "26:6.000000"));
    EXPECT_THAT(tool.read(), ElementsAre("12:0.000000", "26:6.000000"));
}

TEST_F(AudioProfilerTest, ServesTheLatestTool) {
    profiler.SetEnabled(true);
    auto first = std::make_unique<Tool>(profiler.port);
    ASSERT_TRUE(playUntilRead(*first, "34:0.750000"));
    Tool next(profiler.port);
    ASSERT_TRUE(playUntilRead(next, "34:0.750000"));

    // The first tool's departure must not be mistaken for the latest one's. The 20 blocks give the
    // news time to arrive before the room changes.
    first.reset();
    play(20, next);
    room.depth = 6.0f;
    EXPECT_TRUE(playUntilRead(next, "26:6.000000"));
}

TEST_F(AudioProfilerTest, TakesNoMemoryForWhatAToolAnnounces) {
    profiler.SetEnabled(true);
    for (const bool announcesBytes : {true, false}) {
        Tool tool(profiler.port);
        ASSERT_TRUE(playUntilRead(tool, "34:0.750000"));

        tool.send("This shares a datagram with what follows.");
        if (announcesBytes)
            tool.send(std::string(1 << 20, 'x').c_str()); // each fragment tells the whole length
        else
            tool.sendCountlessFragment();
        // Watching starts after the tool has made its own large packet, so a big block from here
        // on could only come from the receiving side.
        const NetworkMemory memory;
        play(20, tool);
        // The depths differ between the rounds, since an unchanged depth wouldn't be told again.
        room.depth = announcesBytes ? 6.0f : 7.0f;
        EXPECT_TRUE(playUntilRead(tool, announcesBytes ? "26:6.000000" : "26:7.000000"));
        EXPECT_LE(memory.largestBlock, 4096u) << announcesBytes;
    }
}

/// They count as no data, so any number of them could wait for one that never comes.
TEST_F(AudioProfilerTest, KeepsNoEmptyPackets) {
    profiler.SetEnabled(true);
    Tool tool(profiler.port);
    ASSERT_TRUE(playUntilRead(tool, "34:0.750000"));

    tool.skipAPacket();
    for (int i = 0; i < 1000; ++i) tool.send("");
    const NetworkMemory memory;
    play(20, tool);
    // Even one block for each of the 1000 packets would reach the limit.
    EXPECT_LT(memory.blockCount, 1000u);
}

TEST_F(AudioProfilerTest, MovesToAnotherPortWhenSwitchedOnAgain) {
    profiler.SetEnabled(true);
    Tool tool(profiler.port);
    ASSERT_TRUE(playUntilRead(tool, "2:1.000000"));

    const uint16_t oldPort = profiler.port;
    profiler.port = findFreePort();
    // The new port is taken up when the profiler is switched off and on again. The tool on the old
    // port is disconnected rather than left waiting.
    profiler.SetEnabled(false);
    profiler.SetEnabled(true);
    EXPECT_TRUE(playUntil(tool, [&] { return tool.isGone; }));
    Tool next(profiler.port);
    EXPECT_TRUE(playUntilRead(next, "2:1.000000"));

    // The old port is free for another context, the new one isn't.
    AudioProfiler other;
    // This port is already in use, so the profiler can't open it. Updating and switching off must
    // still work, and with a free port it has to recover.
    other.port = profiler.port;
    other.SetEnabled(true);
    other.Update(true, true, room);
    other.SetEnabled(false);
    other.port = oldPort;
    other.SetEnabled(true);
    Tool last(oldPort);
    // The condition itself drives the other profiler, because playUntil() only updates the one of
    // the fixture.
    EXPECT_TRUE(playUntil(last, [&] {
        other.Update(true, true, room);
        return !last.texts.empty();
    }));
}

TEST_F(AudioProfilerTest, FollowsAContextThatPlays) {
    const qevAudioSpatializerContextConfiguration configuration{16, 1, 48000, 64};
    qevAudioContext_* context;
    ASSERT_EQ(qevAudio_CreateContext(&context, &configuration, 0), qevAudioSuccess);
    qevAudio_SetProfilerPort(context, profiler.port);
    // Switching on, off and on again before anything has played has to leave the profiler on.
    for (const int enabled : {1, 0, 1}) qevAudio_SetProfilerEnabled(context, enabled);

    Tool tool(profiler.port);
    // The context's own profiler is driven by spatializing blocks. The fixture's profiler is
    // updated as well but was never switched on, and it only lent its free port.
    EXPECT_TRUE(playUntil(tool, [&] {
        float left[64], right[64];
        qevAudio_SpatializeMonoSourceLR(context, 0, nullptr, left, right, nullptr);
        return testing::Value(tool.texts, Contains("26:5.000000"));
    }));
    // Guards the two accesses below.
    ASSERT_GE(tool.texts.size(), 2u);
    EXPECT_EQ(tool.texts[0], "2:1.000000");
    EXPECT_EQ(tool.texts[1], "3:60.000000");
    qevAudio_DestroyContext(context);
}

TEST_F(AudioProfilerTest, MeasuresTheShareOfTimeInScopes) {
    // Threads sleep for longer than they ask, so the expected share is measured, from both sides.
    using Seconds = std::chrono::duration<double>;
    const auto now = [] { return std::chrono::steady_clock::now(); };
    profiler.SetEnabled(true);
    Tool tool(profiler.port);
    ASSERT_TRUE(playUntilRead(tool, "34:0.750000"));
    // Switched off after the first report, so that switching it on again starts a new window at a
    // moment the test can enclose between two clock readings.
    profiler.SetEnabled(false);

    const auto windowBegins = now();
    profiler.SetEnabled(true);
    const auto windowBegan = now();

    const auto scopeBegins = now();
    profiler.BeginScopeTrace();
    const auto scopeBegan = now();
    std::this_thread::sleep_for(100ms);
    const auto scopeEnds = now();
    profiler.EndScopeTrace();
    const auto scopeEnded = now();

    std::this_thread::sleep_for(400ms);
    const auto windowEnds = now();
    // The measured window ends during this almost empty scope, about 500 ms after it began, which
    // puts the load near 20 %.
    profiler.BeginScopeTrace();
    profiler.EndScopeTrace();
    const auto windowEnded = now();

    ASSERT_TRUE(waitUntilRead(tool, "10:"));
    const double load = std::stod(tool.texts.back().substr(3));
    // The shortest busy time over the longest window gives the lower bound, the longest busy time
    // over the shortest window the upper one. The second scope counts only towards the upper
    // bound.
    const Seconds leastBusy = scopeEnds - scopeBegan;
    const Seconds mostBusy = (scopeEnded - scopeBegins) + (windowEnded - windowEnds);
    EXPECT_GE(load, 100.0 * (leastBusy / Seconds(windowEnded - windowBegins)) - 1e-3);
    EXPECT_LE(load, 100.0 * (mostBusy / Seconds(windowEnds - windowBegan)) + 1e-3);
}

} // namespace
