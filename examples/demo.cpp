// Renders sounds that move around you into a binaural stereo file. Listen to it with headphones.
//
//     demo output.wav            a bee, the wind, and somebody at the door
//     demo output.wav sound.wav  your own sound, mono at 48000 Hz, with 16-bit or float samples
//
// All that an application does to play sounds is in play().

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "SynthesisedSounds.h"
#include "WavFile.h"
#include "qevAudio.h"

namespace {

constexpr int sampleRate = 48000;
constexpr int blockLength = 512;

struct Place {
    float x, y, z; // metres: to the right, up, and back
};

/// A sound with its way through the room.
struct Act {
    const char* announcement;
    float start; // seconds
    std::vector<float> sound;
    Place (*placeAt)(float secondsSinceStart);
};

Place circle(float seconds) {
    const float angle = 2 * 3.14159265f * seconds / 4; // once around in 4 seconds, left first
    return {-std::sin(angle), 0.0f, -std::cos(angle)};
}
Place overhead(float seconds) { return {0.0f, 1.2f, -6.0f + 4.0f * seconds}; }
Place behind(float) { return {0.4f, 0.0f, 2.0f}; }

std::vector<float> play(const std::vector<Act>& acts, float seconds) {
    // A context renders a number of sounds, block by block.
    const qevAudioSpatializerContextConfiguration configuration{
        sizeof configuration, uint32_t(acts.size()), sampleRate, blockLength};
    qevAudioContext_* context;
    if (qevAudio_CreateContext(&context, &configuration, 0))
        throw std::runtime_error("there is no context");

    // You stand in a room, which adds early reflections and reverberation.
    qevAudio_SetListenerVectors(context, 0, 0, 0, /* facing */ 0, 0, -1, /* upright */ 0, 1, 0);
    qevAudioBoxRoomParameters room{};
    room.size = sizeof room;
    room.width = 9;
    room.height = 4;
    room.depth = 12;
    room.reflectLeft = room.reflectRight = room.reflectFront = room.reflectBehind = 0.9f;
    room.reflectUp = 0.8f;
    room.reflectDown = 0.5f; // a carpet
    qevAudio_SetSimpleBoxRoomParameters(context, &room);
    qevAudio_Enable(context, qevAudioEnable_EarlyReflections, 1);
    qevAudio_Enable(context, qevAudioEnable_LateReverberation, 1);
    // Such a room rings as loudly as a knock itself. Less of it makes sounds easier to place.
    qevAudio_SetSharedReverbWetLevel(context, 0.4f);

    // Sounds have numbers. These fade with distance, and few play at once, so they may be louder.
    for (int sound = 0; sound < int(acts.size()); ++sound)
        qevAudio_SetAudioSourceAttenuationMode(context, sound, qevAudioSoundAttenuation_Distance,
                                               2.5f);

    std::vector<float> output;
    for (int begin = 0; begin < int(seconds * sampleRate); begin += blockLength) {
        float mix[2 * blockLength] = {};
        for (int sound = 0; sound < int(acts.size()); ++sound) {
            const Act& act = acts[sound];
            const int position = begin - int(act.start * sampleRate) / blockLength * blockLength;
            if (position < 0) continue;
            if (position == 0) std::printf("%4.1f s  %s\n", act.start, act.announcement);

            // Without input a sound rings out.
            float input[blockLength] = {};
            const int left = int(act.sound.size()) - position;
            if (left > 0) std::copy_n(&act.sound[position], std::min(left, blockLength), input);

            const Place place = act.placeAt(float(position) / sampleRate);
            qevAudio_SetAudioSourcePos(context, sound, place.x, place.y, place.z);
            float stereo[2 * blockLength];
            qevAudio_SpatializeMonoSourceInterleaved(context, sound, nullptr, stereo,
                                                     left > 0 ? input : nullptr);
            std::transform(stereo, stereo + 2 * blockLength, mix, mix, std::plus());
        }
        // The reflections and the reverberation of all of them.
        qevAudio_MixInSharedReverbInterleaved(context, nullptr, mix);
        output.insert(output.end(), mix, mix + 2 * blockLength);
    }

    qevAudio_DestroyContext(context);
    return output;
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 2 || argc > 3) {
        std::fprintf(stderr, "usage: %s output.wav [sound.wav]\n", argv[0]);
        return 2;
    }
    try {
        std::vector<Act> acts;
        float seconds = 10.0f;
        if (argc == 3) {
            acts = {{"Your sound flies around you, to the left first.", 0.0f,
                     readMonoWavFile(argv[2]), circle}};
            constexpr float roomForReverberation = 2.0f;
            seconds = float(acts[0].sound.size()) / sampleRate + roomForReverberation;
        } else {
            acts = {{"A bee flies around your head, to the left first.", 0.0f, buzzingBee(4.0f),
                     circle},
                    {"The wind rushes over you, from the front to the back.", 4.5f,
                     rushingWind(3.0f), overhead},
                    {"Somebody knocks behind you.", 7.5f, threeKnocks(), behind}};
        }
        if (!writeStereoWavFile(argv[1], play(acts, seconds)))
            throw std::runtime_error(std::string("can't write ") + argv[1]);
    } catch (const std::runtime_error& error) {
        std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
        return 1;
    }
    std::printf("%s is ready. Listen to it with headphones.\n", argv[1]);
}
