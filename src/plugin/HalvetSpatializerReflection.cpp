#include "plugin/HalvetSpatializerReflection.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "api/sounds/SoundContext.h"
#include "plugin/EffectBlock.h"
#include "plugin/EffectParameters.h"
#include "plugin/HostOutput.h"
#include "plugin/XAQGlobalState.h"

namespace HalvetSpatializerReflection {

namespace {

constexpr HostParameterDefinition parameters[] = {
    {"GScale", "", "Global Scale", 0.00001f, 10000, 1},
    {"E.Rflt On", "", "Early Reflections On", 0, 1, 1},
    {"E.Rflt Rev On", "", "Early Reflections Reverb On", 0, 1, 0},
    {"Room X", "m", "Room Size X", 1, 200, 35},
    {"Room Y", "m", "Room Size Y", 1, 200, 40},
    {"Room Z", "m", "Room Size Z", 1, 200, 55},
    {"Left", "", "Room Reflection Left", 0, 0.97f, 0.5f},
    {"Right", "", "Room Reflection Right", 0, 0.97f, 0.5f},
    {"Up", "", "Room Reflection Up", 0, 0.97f, 0.5f},
    {"Down", "", "Room Reflection Down", 0, 0.97f, 0.5f},
    {"Behind", "", "Room Reflection Behind", 0, 0.97f, 0.5f},
    {"Front", "", "Room Reflection Front", 0, 0.97f, 0.5f},
    {"Shared Rev Min", "", "Shared Reverb Min Range", 0, 10000, 1},
    {"Shared Rev Max", "", "Shared Reverb Max Range", 0, 10000, 250},
    {"Shared Rev Wet", "dB", "Shared Reverb Wet Mix", -60, 20, 0},
    {"Prop Quality", "%", "Propagation Quality", 0, 200, 100},
    {"Voice Limit", "", "Voice Limit", 1, 1024, 64},
};

struct EffectData {
    EffectParameters<Parameter_Count> parameters{HalvetSpatializerReflection::parameters};
    std::vector<float> left, right;
    uint32_t lastBlock = 0; ///< The room's, when this instance was last processed.
};

/// What all instances share. The layer's lock guards it.
struct {
    int instances = 0;
    const EffectData* player = nullptr; ///< The one that describes the room and plays it.
    uint32_t block = 0;                 ///< Counts what it has played.
    XAQRoomModel room{};                ///< As the last block had it.
    float gain = 1.0f;                  ///< Of the room, at the end of that block.
} shared;

EffectData* dataOf(const UnityAudioEffectState* state) {
    return static_cast<EffectData*>(state->effectData);
}

XAQRoomModel roomOf(const EffectParameters<Parameter_Count>& parameters) {
    XAQRoomModel room{};
    room.earlyReflections = parameters[Parameter_EarlyReflections] > 0.0f;
    room.reverb = parameters[Parameter_Reverb] > 0.0f;
    room.reserved = 3;
    room.size[0] = parameters[Parameter_RoomX];
    room.size[1] = parameters[Parameter_RoomY];
    room.size[2] = parameters[Parameter_RoomZ];
    room.reflectLeft = parameters[Parameter_ReflectionLeft];
    room.reflectRight = parameters[Parameter_ReflectionRight];
    room.reflectUp = parameters[Parameter_ReflectionUp];
    room.reflectDown = parameters[Parameter_ReflectionDown];
    room.reflectBehind = parameters[Parameter_ReflectionBehind];
    room.reflectFront = parameters[Parameter_ReflectionFront];
    room.sharedReverbRange[0] = parameters[Parameter_SharedReverbMin];
    room.sharedReverbRange[1] = parameters[Parameter_SharedReverbMax];
    return room;
}

/// Describes the room to the layer. Each block does it again, so that changes are heard soon, and
/// by a new context too.
void EarlyReflections(const EffectData& data, const XAQRoomModel& room) {
    XAQ_EnableEarlyReflections(room);
    XAQ_SetSharedReverbWetLeveldB(data.parameters[Parameter_SharedReverbWet]);
}

bool isOn(const XAQRoomModel& room) { return room.earlyReflections || room.reverb; }

/// Whether something that sounds would stop at once. Early reflections pass by themselves while
/// anything else is on, and a traced room is one sound, which is on or off.
bool wouldClick(const XAQRoomModel& last, const XAQRoomModel& next) {
    qevAudioContext_* const context = s_xaq_globals.context;
    if (!context) return false;
    const std::lock_guard lock(context->mutex);
    const bool staysOn = isOn(next) || context->enabled[qevAudioEnable_GenericReverberation];
    return (isOn(last) && !staysOn) || (last.reverb && !next.reverb && !context->isTracing());
}

/// Whether this instance plays the room in its next block; two would take turns at the room's
/// sound. It takes over from a player that is gone, or hasn't played since this instance's last
/// block.
bool takesRoom(EffectData& data) {
    const bool isPlayed = shared.player && data.lastBlock != shared.block;
    if (shared.player == &data || !isPlayed) {
        shared.player = &data;
        ++shared.block;
    }
    data.lastBlock = shared.block;
    return shared.player == &data;
}

// Callbacks

int create(UnityAudioEffectState* state) {
    auto* data = new EffectData;
    state->effectData = data;
    if (state->isComplete()) {
        data->left.resize(state->dspBufferSize);
        data->right.resize(state->dspBufferSize);
    }
    const std::lock_guard lock(s_xaq_globals.lock);
    // Nobody has heard what still rings, so it would be that of minutes ago.
    if (shared.instances++ == 0 && s_xaq_globals.context && !s_xaq_globals.roomIsPlayed)
        s_xaq_globals.context->forgetSharedReverb();
    reflectionSystemEnabled = true;
    // What scripts set before the first source plays, such as their ray callback, is kept there.
    void* context;
    qevAudio_GetPluginContext(&context, ClientType_Effects);
    if (!shared.player) EarlyReflections(*data, roomOf(data->parameters));
    return 0;
}

int release(UnityAudioEffectState* state) {
    const std::unique_ptr<EffectData> data(dataOf(state));
    state->effectData = nullptr;
    const std::lock_guard lock(s_xaq_globals.lock);
    if (shared.player == data.get()) shared.player = nullptr;
    if (!data || --shared.instances > 0) return 0;
    shared = {};
    // Nobody plays the tails that are left. The next room would begin with them.
    reflectionSystemEnabled = false;
    s_xaq_globals.voices.endTails();
    s_xaq_globals.roomIsPlayed = false; // unless scripts have streams, from their next block on
    s_xaq_globals.reportCounts();
    return 0;
}

/// Copies the channels that both sides have.
void copyBus(const float* input, int inputChannels, const HostOutput& output) {
    if (inputChannels == output.channels) {
        std::copy_n(input, output.frames * output.channels, output.samples);
        return;
    }
    output.clear();
    const int shared = std::min(inputChannels, output.channels);
    for (size_t i = 0; i < output.frames; ++i)
        std::copy_n(input + i * inputChannels, shared, output.samples + i * output.channels);
}

int process(UnityAudioEffectState* state, float* input, float* output, uint32_t frames,
            int inputChannels, int outputChannels) {
    const HostOutput bus{output, frames, outputChannels};
    copyBus(input, inputChannels, bus);
    EffectData* data = dataOf(state);
    if (!data) return 0;

    const EffectBlock block{int(frames)};
    if (!takesRoom(*data)) return 0;
    // What is switched off is heard for one more block, to fade out. What is left fades in again.
    const XAQRoomModel room = roomOf(data->parameters), last = std::exchange(shared.room, room);
    const bool fadesOut = wouldClick(last, room);
    EarlyReflections(*data, fadesOut ? last : room);
    data->left.assign(frames, 0.0f);
    data->right.assign(frames, 0.0f);
    block.addRoom(data->left.data(), data->right.data());
    const float target = fadesOut ? 0.0f : 1.0f, gain = std::exchange(shared.gain, target);
    const float step = (target - gain) / float(frames);
    for (std::vector<float>* const ear : {&data->left, &data->right})
        QevHQ::Dsp::rampMono(ear->data(), ear->data(), int(frames), gain + step, step);
    bus.add(data->left.data(), data->right.data());
    return 0;
}

int setFloatParameter(UnityAudioEffectState* state, int index, float value) {
    EffectData* data = dataOf(state);
    if (data && index == Parameter_GlobalScale) globalScale = value;
    return data ? data->parameters.write(index, value) : 0;
}

int getFloatParameter(UnityAudioEffectState* state, int index, float* value, char* text) {
    const EffectData* data = dataOf(state);
    return data ? data->parameters.read(index, value, text) : 0;
}

} // namespace

int InternalRegisterEffectDefinition(UnityAudioEffectDefinition& definition) {
    std::strcpy(definition.name, "HalvetSpatializerReflection");
    definition.create = create;
    definition.release = release;
    definition.process = process;
    definition.setFloatParameter = setFloatParameter;
    definition.getFloatParameter = getFloatParameter;
    definition.parameters = parameters;
    return Parameter_Count;
}

} // namespace HalvetSpatializerReflection
