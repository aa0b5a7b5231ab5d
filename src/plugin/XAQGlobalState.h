#pragma once

#include <algorithm>
#include <bitset>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/RecursiveMutex.h"
#include "plugin/AmbisonicSlots.h"
#include "plugin/SoundSettings.h"
#include "plugin/VoicePool.h"

/// What all functions of the layer share. Who uses it holds the lock, which is taken before those
/// of the context.
struct XAQGlobalState {
    XAQGlobalState();

    qeva::RecursiveMutex lock;

    qevAudioContext_* context = nullptr; ///< May be there before it is initialised.
    int sampleRate = 0;                  ///< 0 until then.
    int bufferLength = 0; ///< Outlives the context: blocks that are refused have a length, too.
    bool isInitialised() const { return sampleRate > 0; }

    VoicePool voices;
    AmbisonicSlots ambisonics;
    std::optional<XAQRoomModel> room; ///< The last that was given.

    struct Range {
        float min, max;
        bool operator==(const Range&) const = default;
    };
    std::optional<Range> falloff; ///< Of all voices, once it was set for all.

    std::vector<float> tailLeft, tailRight; ///< A block of a tail.
    std::vector<float> field, stereo;       ///< Blocks that scripts use. They never move.

    /// Of all voices, as they were before the context last started anew.
    std::vector<SoundSettings> soundSettings;

    bool roomIsPlayed = false; ///< Someone has played it since a bus or a stream last ended.
    /// The voices that scripts have streamed to since one of their streams played the room.
    std::bitset<VoicePool::kMost> streamed;

    /// For a configuration that the context doesn't have. The range is in metres. A refusal changes
    /// nothing.
    qevAudioResult initialise(const qevAudioSpatializerContextConfiguration& configuration,
                              Range range, unsigned clientType);
    /// Whether anyone holds a voice or a slot, plays the room, or has put something into the
    /// context.
    bool isInUse() const;
    void deleteContext();

    void applyRoom();
    void reportCounts(); ///< To the profiler.

private:
    void readSoundSettings();
};

/// Never destroyed: the mixer may still play while the process ends.
extern XAQGlobalState& s_xaq_globals;

/// How many voices a context has that isn't made for the mixer's limit. The mixer's sounds may come
/// later, and still find as many as they were promised.
inline int defaultVoiceCount() { return std::clamp(voiceLimit.load(), 64, VoicePool::kMost); }

/// Calls a function on the layer's context, if there is one.
template <typename... Parameters, typename... Arguments>
qevAudioResult callContext(qevAudioResult (*function)(qevAudioContext_*, Parameters...),
                           Arguments... arguments) {
    const std::lock_guard lock(s_xaq_globals.lock);
    if (!s_xaq_globals.context) return qevAudioError_InvalidParam;
    return function(s_xaq_globals.context, arguments...);
}

/// Calls a function on a voice's sound.
template <typename... Parameters, typename... Arguments>
qevAudioResult callSound(const XAQSpatializerInstance* voice,
                         qevAudioResult (*function)(qevAudioContext_*, int32_t, Parameters...),
                         Arguments... arguments) {
    const std::lock_guard lock(s_xaq_globals.lock);
    if (!s_xaq_globals.isInitialised() || !s_xaq_globals.voices.hasSound(voice))
        return qevAudioError_InvalidParam;
    return function(s_xaq_globals.context, voice->index, arguments...);
}

/// The same, unless nobody holds the voice.
template <typename Function, typename... Arguments>
qevAudioResult callHeldSound(const XAQSpatializerInstance* voice, Function function,
                             Arguments... arguments) {
    const std::lock_guard lock(s_xaq_globals.lock);
    if (!voice || voice->state == XAQSpatializerInstance::Free) return qevAudioError_InvalidParam;
    return callSound(voice, function, arguments...);
}
