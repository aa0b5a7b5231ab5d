// Renders a walk through a building into a stereo file. Listen to it with headphones.
//
//     walk output.wav
//
// Nothing here says how a room sounds or what the door does: the engine traces that through the
// triangles. scene.cpp explains the calls.

#include <algorithm>
#include <cstdio>
#include <numbers>

#include "Building.h"
#include "SynthesisedSounds.h"
#include "WavFile.h"
#include "qevAudio.h"

namespace {

using building::placedAt;
using building::Point;

constexpr int sampleRate = 48000;
constexpr int blockLength = 512;
constexpr int blocksPerUpdate = 4;

// The story, in seconds.
constexpr float firstKnocks = 0.5f, beeStarts = 2.5f, doorMoves = 5.0f, doorIsOpen = 7.0f,
                youLeave = 7.5f, beeEnds = 12.5f, youArrive = 14.5f, lastKnocks = 16.0f,
                theEnd = 20.5f;

constexpr struct {
    float time;
    const char* text;
} announcements[] = {
    {firstKnocks, "In a small, dry room, somebody knocks on your left. It dies at once."},
    {beeStarts, "A bee buzzes behind the closed door ahead, faintly."},
    {doorMoves, "The door opens."},
    {youLeave, "You walk down the corridor, and pass the bee on your right."},
    {beeEnds, "You have entered a hall of stone. The bee settles, and the hall rings on."},
    {lastKnocks, "The same knocks on your left, and now they ring for seconds."}};

constexpr float earHeight = 1.6f, startZ = 2.5f, endZ = -12.0f;

/// 0 before, 1 after, and a straight line between.
float progress(float time, float begin, float end) {
    return std::clamp((time - begin) / (end - begin), 0.0f, 1.0f);
}

float yourZ(float time) { return startZ + (endZ - startZ) * progress(time, youLeave, youArrive); }

struct Act {
    float start, end; ///< At its end it has rung out.
    Point place;
    float radius;
    std::vector<float> sound;
    qevAudioSource source = nullptr;
};

class Walk {
public:
    explicit Walk(qevAudioPropagationContext context) {
        qevAudio_CreateScene(context, &scene_, nullptr);
        for (const building::Part& room : building::rooms()) room.addTo(context, scene_);
        door_ = building::door().addTo(context, scene_);

        qevAudio_CreateListener(context, &you_, nullptr);
        // Impulse responses end where they are too faint to hear at the listener's level. A high
        // level, turned down again by the context's gain, lets the hall ring out to its end.
        qevAudio_ListenerSetPropertyf(you_, qevAudioListenerProperty_Level, 55);
        qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_GainScale, 0.12f);
        qevAudio_SceneAddListener(scene_, you_);

        for (Act& act : acts_) {
            qevAudio_CreateSource(context, &act.source, nullptr);
            qevAudio_SourceSetTransform(act.source, placedAt(act.place).values);
            qevAudio_SourceSetPropertyf(act.source, qevAudioSourceProperty_Radius, act.radius);
            qevAudio_SceneAddSource(scene_, act.source);
        }
    }

    /// What a game does for each picture: it moves things, and updates the scene.
    void update(float time, float step) {
        const float angle = std::numbers::pi_v<float> / 2 * progress(time, doorMoves, doorIsOpen);
        qevAudio_ObjectSetTransform(door_, building::doorOpenBy(angle).values);

        const float velocity[] = {0, 0, (yourZ(time + step) - yourZ(time)) / step};
        qevAudio_ListenerSetTransform(you_, placedAt({0, earHeight, yourZ(time)}).values);
        qevAudio_ListenerSetPropertyfv(you_, qevAudioVectorProperty_Velocity, velocity);

        // Only enabled sources are traced. Their impulse responses get smoother over the first
        // updates.
        for (const Act& act : acts_)
            qevAudio_SourceSetFlag(act.source, qevAudioSourceFlag_Enabled,
                                   time > act.start - 1 && time < act.end);

        // Unlike the update that a game would call, this one waits until all is traced.
        qevAudio_SceneUpdate(scene_, step);
    }

    /// What its audio thread does for each block. Adds to the output.
    void render(int firstFrame, float* stereo) {
        for (const Act& act : acts_) {
            float input[blockLength] = {};
            const int position = firstFrame - int(act.start * sampleRate);
            for (int i = 0; i < blockLength; ++i)
                if (position + i >= 0 && position + i < int(act.sound.size()))
                    input[i] = act.sound[position + i];
            qevAudio_SourceWriteInterleaved(act.source, 1, blockLength, input);
        }
        qevAudio_ListenerReadInterleaved(you_, 2, blockLength, stereo);
    }

private:
    qevAudioScene scene_;
    qevAudioListener you_;
    qevAudioObject door_;
    Act acts_[3] = {
        {firstKnocks, beeStarts, {-1.5f, 1.2f, startZ - 0.5f}, 0, threeKnocks()},
        // A point would appear all at once when the door's edge passes it.
        {beeStarts, lastKnocks, {0.6f, 1.5f, -3.0f}, 0.3f, buzzingBee(beeEnds - beeStarts)},
        {lastKnocks, theEnd, {-1.5f, 1.2f, endZ - 0.5f}, 0, threeKnocks()}};
};

/// The same bytes come out of each run: the rays are drawn from a fixed seed, on one thread, and
/// their number doesn't follow the clock.
qevAudioPropagationContext createRepeatableContext() {
    qevAudioContextConfiguration configuration;
    qevAudio_InitializeContextConfiguration(&configuration);
    configuration.sampleRate = sampleRate;
    configuration.flags |= qevAudioContextFlag_FixedRandomSeed;
    configuration.flags &= ~uint32_t(qevAudioContextFlag_AdaptiveQuality);
    qevAudioPropagationContext context;
    if (qevAudio_CreateContext2(&context, &configuration)) return nullptr;
    qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_ThreadCount, 1);
    qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_ListenerRayCount, 100);
    // Of all around. About 15 of them meet the bee from behind the door.
    qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_DirectRayCount, 10000);
    return context;
}

std::vector<float> play(qevAudioPropagationContext context) {
    constexpr float blockSeconds = float(blockLength) / sampleRate;
    constexpr int blockCount = int(theEnd * sampleRate) / blockLength;
    std::vector<float> output(2 * blockLength * blockCount);

    Walk walk(context);
    auto next = std::begin(announcements);
    for (int block = 0; block < blockCount; ++block) {
        const float time = float(block) * blockSeconds;
        for (; next != std::end(announcements) && next->time <= time; ++next)
            std::printf("%4.1f s  %s\n", next->time, next->text);

        if (block % blocksPerUpdate == 0) walk.update(time, blocksPerUpdate * blockSeconds);
        walk.render(block * blockLength, &output[2 * blockLength * block]);
    }
    return output;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "usage: %s output.wav\n", argv[0]);
        return 2;
    }
    const qevAudioPropagationContext context = createRepeatableContext();
    if (!context) {
        std::fprintf(stderr, "%s: there is no context\n", argv[0]);
        return 1;
    }
    const std::vector<float> sound = play(context);
    qevAudio_DestroyContext2(context);

    if (!writeStereoWavFile(argv[1], sound)) {
        std::fprintf(stderr, "%s: can't write %s\n", argv[0], argv[1]);
        return 1;
    }
    std::printf("%s is ready. Listen to it with headphones.\n", argv[1]);
}
