/*
 * Lets effects and scripts hold ambisonic slots, set them up and render through them. Settings go
 * through callStream() and rendering through decode(), which both keep the layer's lock for as
 * long as they use the stream. Taking and freeing hold it too, and then report the new counts. The
 * mono and quad conversions at the end need neither a slot nor the lock, and work on as many
 * frames as the caller says.
 */
#include <algorithm>

#include "plugin/ScriptName.h"
#include "plugin/XAQGlobalState.h"

using Slot = XAQAmbisonicInstance;

// The same mode that take() gives to every slot it hands out.
const int Slot::HalvetAmbiMode = qevAudioAmbisonicRenderMode_Binaural;

namespace {

/// Calls a function on a slot's stream, if there is one.
template <typename... Parameters, typename... Arguments>
qevAudioResult callStream(const Slot* slot,
                          qevAudioResult (*function)(qevAudioAmbisonicStream*, Parameters...),
                          Arguments... arguments) {
    // Locked before the stream is looked at, since createStreams() and destroyStreams() replace
    // that pointer.
    const std::lock_guard lock(s_xaq_globals.lock);
    if (!slot || !slot->stream) return qevAudioError_InvalidParam;
    // The arguments have a parameter pack of their own, so that they convert to the function's
    // types instead of having to match them exactly.
    return function(slot->stream, arguments...);
}

/// Writes a block with a function that calls the context. It runs under the lock, and only for a
/// slot that has a stream, and whose holder has room for the block.
template <typename Function>
qevAudioResult decode(const Slot* slot, float* stereo, Function process) {
    // Without a slot the room in the output is unknown, so nothing is written.
    if (!slot) return qevAudioError_InvalidParam;
    XAQGlobalState& layer = s_xaq_globals;
    const std::lock_guard lock(layer.lock);
    // Voices tied to this slot move on from Taken even if the block is refused below.
    for (XAQSpatializerInstance& voice : layer.voices)
        if (voice.ambisonic == slot && voice.state == XAQSpatializerInstance::Taken)
            voice.state = XAQSpatializerInstance::Processed;
    // The smaller length is what surely fits the holder's buffer. A slot taken at 512 frames under
    // a context that now has 1024 gives 512: the block is refused and 1024 floats are silenced.
    // The other way round, 512 equals the context's length and the block is rendered.
    const int frames = std::min(slot->frames, layer.bufferLength);
    const bool accepted = slot->stream && frames == layer.bufferLength;
    const qevAudioResult result = accepted ? process() : qevAudioError_InvalidParam;
    // Also reached when process() itself fails, so that a partly written block isn't heard. Two
    // floats per frame, as the output is interleaved stereo.
    if (result && stereo) std::fill_n(stereo, 2 * frames, 0.0f);
    return result;
}

} // namespace

// Holding slots

qevAudioResult XAQ_GetAvailableAmbisonicInstance(Slot** slot, int order) {
    if (!slot) return qevAudioError_InvalidParam;
    const std::lock_guard lock(s_xaq_globals.lock);
    // On failure the caller's pointer keeps its value, as take() writes it only at the end.
    if (auto failure = s_xaq_globals.ambisonics.take(order, slot)) return failure;
    s_xaq_globals.reportCounts();
    return qevAudioSuccess;
}

qevAudioResult XAQ_FreeAmbisonicInstance(Slot* slot) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // Null is refused here as well, because it matches no slot.
    if (!s_xaq_globals.ambisonics.free(slot)) return qevAudioError_InvalidParam;
    s_xaq_globals.reportCounts();
    return qevAudioSuccess;
}

qevAudioResult XAQ_ResetAmbisonicInstance(Slot* slot) {
    return callStream(slot, qevAudio_ResetAmbisonicStream);
}

qevAudioResult XAQ_GetAmbisonicInstanceIndex(const Slot* slot, int* index) {
    // The slot of higher order and unknown pointers give index -1, yet the call succeeds. It takes
    // no lock, as it only compares addresses, which stay the same.
    if (!slot || !index) return qevAudioError_InvalidParam;
    *index = s_xaq_globals.ambisonics.firstOrderIndexOf(slot);
    return qevAudioSuccess;
}

// Settings

qevAudioResult XAQ_SetAmbisonicSourceVectors(Slot* slot, float forwardX, float forwardY,
                                             float forwardZ, float upX, float upY, float upZ) {
    return callStream(slot, qevAudio_SetAmbisonicOrientation, forwardX, forwardY, forwardZ, upX,
                      upY, upZ);
}

qevAudioResult XAQ_SetAmbisonicRenderMode(Slot* slot, int mode) {
    return callStream(slot, qevAudio_SetAmbisonicRenderMode, mode);
}

qevAudioResult XAQ_GetAmbisonicRenderMode(Slot* slot, int* mode) {
    return callStream(slot, qevAudio_GetAmbisonicRenderMode, mode);
}

// Rendering

qevAudioResult XAQ_SpatializeAmbisonicInterleaved(Slot* slot, const float* input, float* stereo) {
    return decode(slot, stereo, [&] {
        // Runs inside decode() with the lock held, so the context and length are still those that
        // were checked.
        return qevAudio_ProcessAmbisonicStreamInterleaved(
            s_xaq_globals.context, slot->stream, input, stereo, s_xaq_globals.bufferLength);
    });
}

qevAudioResult XAQ_SpatializeAmbisonicInterleavedInternal(Slot* slot, const float* input,
                                                          float* stereo, int channels) {
    // Has the same checks and silence as the call above, but passes on the channel count that the
    // caller gives.
    return decode(slot, stereo, [&] {
        return qevAudio_ProcessAmbisonicStreamInternalLR(
            s_xaq_globals.context, slot->stream, input, stereo, nullptr, s_xaq_globals.bufferLength,
            channels, true);
    });
}

qevAudioResult XAQ_MonoToAmbisonic(const float* input, float x, float y, float z, int order,
                                   float* output, int frames) {
    // Only the pointers are checked here; order, position and length are passed on as they come.
    if (!input || !output) return qevAudioError_InvalidParam;
    return qevAudio_MonoToAmbisonic(input, qevAudioAmbisonicFormat_AmbiX, order, output, frames, x,
                                    y, z);
}

qevAudioResult XAQ_ProcessQuadBinaural(const float* stereo0, const float* stereo90,
                                       const float* stereo180, const float* stereo270,
                                       float forwardX, float forwardY, float forwardZ, int frames,
                                       float* stereo) {
    // The order of arguments changes: length and output go before the direction.
    return qevAudio_ProcessQuadBinaural(stereo0, stereo90, stereo180, stereo270, frames, stereo,
                                        forwardX, forwardY, forwardZ);
}

// Two names are paired with XAQ_FreeAmbisonicInstance, which marks a slot as free and leaves its
// stream in place.
SCRIPT_NAME(BRYK_FreeAmbisonicInstance, XAQ_FreeAmbisonicInstance);
SCRIPT_NAME(DYX_DestroyAmbisonicStream, XAQ_FreeAmbisonicInstance);
SCRIPT_NAME(DYX_SetAmbisonicRenderMode, XAQ_SetAmbisonicRenderMode);
SCRIPT_NAME(DYX_MonoToAmbisonic, XAQ_MonoToAmbisonic);
SCRIPT_NAME(DYX_ProcessQuadBinaural, XAQ_ProcessQuadBinaural);
