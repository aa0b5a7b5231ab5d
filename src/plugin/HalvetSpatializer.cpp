#include "plugin/HalvetSpatializer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/Vector.h"
#include "api/sounds/SoundCall.h"
#include "plugin/EffectBlock.h"
#include "plugin/EffectParameters.h"
#include "plugin/HostOutput.h"
#include "plugin/XAQGlobalState.h"
#include "plugin/XaqUtil.h"

namespace HalvetSpatializer {

namespace {

using Vector = QEV::Vector3<float>;
namespace Dsp = QevHQ::Dsp;

constexpr HostParameterDefinition parameters[] = {
    {"Gain", "db", "AudioSource Gain", 0, 24, 0},
    {"UseISq", "", "Use InvSqr", 0, 1, 0},
    {"Near", "m", "Near", 0, 10000, 0.25f},
    {"Far", "m", "Far", 0, 10000, 250},
    {"Radius", "m", "Volumetric Radius", 0, 1000, 0},
    {"DsblRef", "", "Disable Rfl", 0, 1, 0},
    {"AmbiStat", "", "Ambisonic Status", -1, 4, AmbisonicStatus_None},
    {"GlobRflEn", "", "Global Reflection Enabled", 0, 1, 0},
    {"NumVoices", "", "Number of Spatilized Voices", 0, VoicePool::kMost, 0},
    {"RevSend", "db", "Reverb Send", -60, 20, 0},
    {"DirectivityEn", "", "Directivity Enabled", 0, 1, 0},
};

/// The last length of blocks that a host hadn't announced.
std::atomic<int> gDefaultDSPBufferSize = 256;

struct EffectData {
    EffectParameters<Parameter_Count> parameters{HalvetSpatializer::parameters};
    int blockLength = 0;
    /// It asks for one with its first block, and never again.
    std::atomic<bool> awaitsVoice = false;
    XAQSpatializerInstance* voice = nullptr;
    std::atomic<bool> hasSound = false;        ///< Whether the voice played the last block.
    std::atomic<float> hostAttenuation = 0.0f; ///< The gain that the host told last.
    std::optional<float> blend;                ///< The spatial blend at the end of the last block.
    float panLeft = 0.0f, panRight = 0.0f;     ///< The gains at the end of the last panned block.
};

EffectData* dataOf(const UnityAudioEffectState* state) {
    return static_cast<EffectData*>(state->effectData);
}

/// What a block goes through. The layer's lock guards it.
struct Scratch {
    std::vector<float> mono, left, right, stereo;

    void resize(size_t frames) {
        for (auto* samples : {&mono, &left, &right}) samples->resize(frames);
        stereo.resize(2 * frames);
    }
};

/// Never destroyed: the host may play on while the process ends.
Scratch& scratch = *new Scratch;

// Places

/// A place and the way it faces in the engine's axes, where z points behind.
struct Pose {
    Vector position, forward, up;

    static Pose ofSource(const float (&matrix)[16]) {
        const auto image = [&](int i) { return Vector{matrix[i], matrix[i + 1], -matrix[i + 2]}; };
        return {image(12), image(8), image(4)};
    }

    /// The matrix turns the world around the listener, so its inverse places the listener. Where
    /// the listener is part of a scaled object, it scales the world, too.
    static Pose ofListener(const float (&matrix)[16]) {
        const auto axis = [&](int i) {
            const Vector row{matrix[i], matrix[i + 4], -matrix[i + 8]};
            return row * (1 / dot(row, row));
        };
        const Vector right = axis(0), up = axis(1), forward = axis(2);
        const Vector origin = right * matrix[12] + up * matrix[13] + forward * matrix[14];
        return {origin * -1.0f, forward, up};
    }
};

/// Where the listener sees the source, in the host's axes.
Vector seenFromListener(const HostPlacement& placement) {
    const float(&source)[16] = placement.sourceMatrix;
    const auto image = [&](int i) {
        const float* column = placement.listenerMatrix + i;
        return Vector{column[0], column[1], column[2]};
    };
    return image(12) + image(0) * source[12] + image(4) * source[13] + image(8) * source[14];
}

void placeListener(const HostPlacement& placement) {
    const auto [position, forward, up] = Pose::ofListener(placement.listenerMatrix);
    XAQ_SetListenerVectors(position.x, position.y, position.z, forward.x, forward.y, forward.z,
                           up.x, up.y, up.z);
}

// Blocks

/// False when the context can't be had for blocks of this length.
bool takeVoice(EffectData& data, const UnityAudioEffectState& state, int frames) {
    if (data.blockLength != frames || !s_xaq_globals.isInitialised()) {
        data.blockLength = frames;
        if (initialiseContext(int(state.sampleRate), frames, defaultVoiceCount(),
                              ClientType_Effects))
            return false;
        gDefaultDSPBufferSize = frames;
    }
    data.voice = XAQ_GetAvailableSpatializerInstance();
    if (data.voice) XAQ_ResetSpatializerInstance(data.voice);
    data.hasSound = data.voice;
    data.awaitsVoice = false; // last, since the host may ask for the attenuation meanwhile
    return true;
}

void pan(EffectData& data, const HostPlacement& placement, size_t frames) {
    const Vector place = seenFromListener(placement);
    float pan = place.x / std::max(place.length(), 0.001f) * placement.spatialBlend;
    if (!std::isfinite(pan)) pan = 0.0f; // would silence the host's mixer for good
    const auto glide = [&](float& gain, float target, float* output) {
        const float step = (target - gain) / float(frames);
        Dsp::rampMono(scratch.mono.data(), output, int(frames), gain + step, step);
        gain = target;
    };
    constexpr float level = 0.25f; // as loud as voices are, on average around the head
    glide(data.panLeft, level * (2.0f - (std::abs(pan) + pan)), scratch.left.data());
    glide(data.panRight, level * (2.0f - (std::abs(pan) - pan)), scratch.right.data());
}

/// The host fades a source less, the lower its spatial blend is. The room undoes just that.
qevAudioResult setHostAttenuation(qevAudioContext_* context, int32_t index, float blend,
                                  float attenuation) {
    const SoundCall sound(context, index);
    if (sound.refusal()) return sound.refusal();
    QevHQ::SourceSettings& settings = sound->voice.settings;
    settings.host.reset();
    if (!settings.attenuated)
        settings.host = {blend, std::lerp(1.0f, std::max(0.0f, attenuation), blend)};
    return qevAudioSuccess;
}

void spatialize(const EffectBlock& block, const EffectData& data, const HostPlacement& placement,
                float blend) {
    const auto& parameters = data.parameters;
    XAQSpatializerInstance* voice = data.voice;
    XAQ_SetUnitScale(globalScale);
    placeListener(placement);
    XAQ_SetDisableReflectionsOnSound(
        voice, !reflectionSystemEnabled || parameters[Parameter_DisableReflections] != 0.0f);
    XAQ_SetAudioSourceFlags(voice);
    // The host lets Near pass Far. Refusing that would write a line for each block.
    const float far = parameters[Parameter_Far], near = std::min(parameters[Parameter_Near], far);
    if (parameters[Parameter_UseInverseSquare] != 0.0f) {
        XAQ_SetAttenuationInverseSquare(voice);
    } else {
        XAQ_SetAttenuationFixed(voice, 1.0f);
    }
    XAQ_SetAttenuationRange(voice, near, far);
    XAQ_SetSourceRadius(voice, parameters[Parameter_Radius]);
    callHeldSound(voice, setHostAttenuation, blend, data.hostAttenuation.load());
    XAQ_SetAudioReverbSendLeveldB(voice, parameters[Parameter_ReverbSend]);
    const auto [position, forward, up] = Pose::ofSource(placement.sourceMatrix);
    XAQ_SetSoundVectors(voice, position.x, position.y, position.z, forward.x, forward.y, forward.z,
                        up.x, up.y, up.z);
    XAQ_SetSourceDirectivityEnabled(voice, parameters[Parameter_DirectivityEnabled] != 0.0f);
    block.spatialize(voice, scratch.mono.data(), scratch.left.data(), scratch.right.data());
}

/// Fades between the clip as it is, at a spatial blend of 0, and the mean of its channels at the
/// source's place. Of ambisonics only the first channel is heard, and always from there.
void play(const EffectBlock& block, EffectData& data, const HostPlacement& placement,
          const float* input, int frames, int channels, bool isField) {
    const float target =
        isField ? 1.0f : std::min(std::max(0.0f, placement.spatialBlend), 1.0f); // 0 if it is NaN
    const float blend = std::exchange(data.blend, target).value_or(target);
    const float step = (target - blend) / float(frames);
    const int heard = isField ? 1 : channels;
    const float share = 1.0f / float(heard);

    std::vector<float>& mono = scratch.mono;
    qevAudioShared_strideCopy(mono.data(), input, frames, channels);
    for (int channel = 1; channel < heard; ++channel)
        for (int i = 0; i < frames; ++i) mono[i] += input[i * channels + channel];
    Dsp::rampMono(mono.data(), mono.data(), frames, share * blend, share * step);
    if (data.hasSound) {
        spatialize(block, data, placement, target);
    } else {
        pan(data, placement, frames);
    }

    if (blend == 1.0f && target == 1.0f) return;
    for (int i = 0; i < frames; ++i) {
        const float rest = 1.0f - (blend + step * float(i));
        scratch.left[i] += rest * input[i * channels];
        scratch.right[i] += rest * input[i * channels + (heard > 1)];
    }
}

/// False when it can't begin. Then the field's first channel plays as a plain source.
bool decode(const EffectBlock& block, EffectData& data, const HostPlacement& placement,
            const float* input, int inputChannels) {
    const auto report = [&](AmbisonicStatus status) {
        data.parameters.set(Parameter_AmbisonicStatus, float(status));
    };
    XAQAmbisonicInstance*& slot = data.voice->ambisonic;
    if (inputChannels != 4) {
        report(AmbisonicStatus_NotFourChannels);
        return false;
    }
    if (!slot && XAQ_GetAvailableAmbisonicInstance(&slot, 1)) {
        report(AmbisonicStatus_Failed);
        return false;
    }

    const auto [position, forward, up] = Pose::ofSource(placement.sourceMatrix);
    XAQ_SetAmbisonicSourceVectors(slot, forward.x, forward.y, forward.z, up.x, up.y, up.z);
    placeListener(placement);
    XAQ_SetAmbisonicRenderMode(slot, XAQAmbisonicInstance::HalvetAmbiMode);
    const bool decoded = !block.decode(slot, input, scratch.stereo.data());
    Dsp::deinterleave2x32(scratch.stereo.data(), scratch.left.data(), scratch.right.data(),
                          int(scratch.left.size()));
    report(decoded ? AmbisonicStatus_Decoding : AmbisonicStatus_Failed);
    return true;
}

// Callbacks

/// Whether a voice plays the source, or will from its first block on.
bool isPlayedByVoice(const EffectData& data) {
    if (data.awaitsVoice) {
        const std::lock_guard lock(s_xaq_globals.lock);
        if (data.awaitsVoice) return s_xaq_globals.voices.canTake();
    }
    return data.hasSound;
}

/// What the host hears of the distance, also before the first block. The engine fades the source by
/// itself if it is told to.
int attenuate(UnityAudioEffectState* state, float, float hostAttenuation, float* attenuation) {
    *attenuation = hostAttenuation;
    EffectData* data = dataOf(state);
    if (data) data->hostAttenuation = hostAttenuation;
    if (data && isPlayedByVoice(*data)) {
        const float gain = XaqUtil::dbToLinear(data->parameters[Parameter_Gain]);
        const bool engineFades = data->parameters[Parameter_UseInverseSquare] != 0.0f;
        *attenuation = engineFades ? gain : hostAttenuation * gain;
    }
    return 0;
}

int create(UnityAudioEffectState* state) {
    auto* data = new EffectData;
    state->effectData = data;
    if (state->isComplete() && state->spatializerData)
        state->spatializerData->distanceAttenuation = attenuate;
    const int announced = state->isComplete() ? int(state->dspBufferSize) : 0;
    data->blockLength = announced ? announced : gDefaultDSPBufferSize.load();
    if (initialiseContext(int(state->sampleRate), data->blockLength, voiceLimit,
                          ClientType_Effects))
        return 1;
    data->awaitsVoice = true;
    return 0;
}

int release(UnityAudioEffectState* state) {
    const std::unique_ptr<EffectData> data(dataOf(state));
    state->effectData = nullptr;
    if (!data || !data->voice) return 0;

    const std::lock_guard lock(s_xaq_globals.lock);
    XAQSpatializerInstance* voice = data->voice;
    if (voice->ambisonic) XAQ_FreeAmbisonicInstance(std::exchange(voice->ambisonic, nullptr));
    if (reflectionSystemEnabled && data->parameters[Parameter_DisableReflections] == 0.0f) {
        voice->tailGain = 1.0f;
        XAQ_AddSpatializerInstanceToDrainTail(voice);
    } else {
        XAQ_FreeSpatializerInstance(voice);
    }
    return 0;
}

/// Null when there is nothing to hear.
const HostPlacement* placementOf(const UnityAudioEffectState& state) {
    if (!state.isComplete() || state.flags & (HostStateFlag_Paused | HostStateFlag_Muted))
        return nullptr;
    if (state.ambisonicData) return &state.ambisonicData->placement;
    return state.spatializerData ? &state.spatializerData->placement : nullptr;
}

int process(UnityAudioEffectState* state, float* input, float* output, uint32_t frames,
            int inputChannels, int outputChannels) {
    const HostOutput ears{output, frames, outputChannels};
    const HostPlacement* placement = placementOf(*state);
    EffectData* data = dataOf(state);
    // A single bad number of a clip would silence the host's mixer for good.
    if (!placement || !data || inputChannels < 1 ||
        !Dsp::isFinite(input, int(frames) * inputChannels)) {
        ears.clear();
        return 0;
    }

    const EffectBlock block{int(frames)};
    if (data->awaitsVoice && !takeVoice(*data, *state, int(frames))) {
        ears.clear();
        return 1;
    }
    scratch.resize(frames);
    // A new context may have fewer voices.
    data->hasSound = XAQ_SpatializerInstanceToIndex(data->voice) >= 0;
    const bool isField = state->ambisonicData;
    if (!isField || !data->hasSound || !decode(block, *data, *placement, input, inputChannels))
        play(block, *data, *placement, input, int(frames), inputChannels, isField);
    ears.write(scratch.left.data(), scratch.right.data());
    return 0;
}

int setFloatParameter(UnityAudioEffectState* state, int index, float value) {
    EffectData* data = dataOf(state);
    return data ? data->parameters.write(index, value) : 0;
}

int getFloatParameter(UnityAudioEffectState* state, int index, float* value, char* text) {
    const EffectData* data = dataOf(state);
    if (!data) return 0;
    const int result = data->parameters.read(index, value, text);
    if (value && index == Parameter_VoicesInUse)
        *value = float(XAQ_CurrentUsedSpatializerInstanceCount());
    if (value && index == Parameter_GlobalReflectionsEnabled)
        *value = XAQ_GetGlobalEarlyReflectionEnabled();
    return result;
}

} // namespace

int InternalRegisterEffectDefinition(UnityAudioEffectDefinition& definition) {
    std::strcpy(definition.name, "HalvetSpatializer");
    definition.flags = HostEffectFlag_IsSpatializer | HostEffectFlag_IsAmbisonicDecoder;
    definition.create = create;
    definition.release = release;
    definition.process = process;
    definition.setFloatParameter = setFloatParameter;
    definition.getFloatParameter = getFloatParameter;
    definition.parameters = parameters;
    return Parameter_Count;
}

} // namespace HalvetSpatializer
