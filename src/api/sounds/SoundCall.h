#pragma once

#include <new>

#include "api/sounds/SoundContext.h"
#include "platform/Clocks.h"
#include "platform/Log.h"

/// Refuses a call of an exported function, and says why in a line that begins with its name. Takes
/// a message as printf does.
#define REFUSE(...) (qevAudioInternal_Log(__func__, __VA_ARGS__), qevAudioError_InvalidParam)

/// Runs a step that builds something, and logs one line when it runs out of memory.
template <typename Step>
qevAudioResult build(const char* reporter, Step step) try {
    return step();
} catch (const std::bad_alloc&) {
    qevAudioInternal_Log(reporter, "Error: out of memory!");
    return qevAudioError_AllocationFailed;
}

/// The same, but logs one line when it fails in another way, too.
template <typename Step>
qevAudioResult build(const char* reporter, const char* failureMessage, Step step) {
    return build(reporter, [&] {
        const qevAudioResult result = step();
        if (result) qevAudioInternal_Log(reporter, "%s", failureMessage);
        return result;
    });
}

inline void logFailedUpdate(const char* reporter) {
    qevAudioInternal_Log(reporter, "An error occured while updating propagation system");
}

/// A call on an initialised context. It checks what the function was given, always in the same
/// order, and holds the context's mutex until it returns.
class ContextCall {
public:
    /// `valid` says whether the arguments other than the context make sense.
    explicit ContextCall(qevAudioContext_* context, bool valid = true,
                         const char* function = __builtin_FUNCTION())
        : function_(function) {
        if (!context || !valid) {
            refusal_ = refuse("Invalid parameter");
            return;
        }
        lock_ = std::unique_lock(context->mutex);
        if (!context->playback) {
            refuse("QEVAudio not initialized");
            refusal_ = qevAudioError_NotInitialized;
        }
    }

    /// Why the call is refused; success if it isn't.
    qevAudioResult refusal() const { return refusal_; }

    /// Like REFUSE, but lets go of the mutex first: sound needn't wait until the line is written.
    template <typename... Values>
    qevAudioResult refuse(const char* message, Values... values) const {
        if (lock_.owns_lock()) lock_.unlock();
        if constexpr (sizeof...(values) == 0) {
            qevAudioInternal_Log(function_, "%s", message);
        } else {
            qevAudioInternal_Log(function_, message, values...);
        }
        return qevAudioError_InvalidParam;
    }

protected:
    qevAudioResult refusal_ = qevAudioSuccess;

private:
    const char* const function_;
    mutable std::unique_lock<qeva::RecursiveMutex> lock_;
};

/// A call on one of its sounds, which it points to unless it is refused.
class SoundCall : public ContextCall {
public:
    SoundCall(qevAudioContext_* context, int32_t sound, bool valid = true,
              const char* function = __builtin_FUNCTION())
        : ContextCall(context, valid, function) {
        if (refusal()) return;
        const auto& sounds = context->playback->sounds;
        if (sound < 0 || size_t(sound) >= sounds.size()) {
            refusal_ = refuse("Sound index out of range");
        } else {
            sound_ = sounds[sound].get();
        }
    }

    Sound* operator->() const { return sound_; }
    Sound& operator*() const { return *sound_; }

private:
    Sound* sound_ = nullptr;
};

/// Counts the time from here to the end of a block as the engine's own.
class ProfiledScope {
public:
    explicit ProfiledScope(AudioProfiler& profiler) : profiler_(profiler) {
        profiler_.BeginScopeTrace();
    }
    ~ProfiledScope() { profiler_.EndScopeTrace(); }

private:
    AudioProfiler& profiler_;
};

/// Adds a call to one of the context's counters.
class CountedCall {
public:
    CountedCall(qevAudioContext_& context, int counter)
        : scope_(context.profiler), counter_(context.counters[counter]) {}
    ~CountedCall() {
        ++counter_.calls;
        counter_.clocks += qevAudioInternal_GetClocks() - start_;
    }

private:
    ProfiledScope scope_;
    qevAudioContext_::PerformanceCounter& counter_;
    const uint64_t start_ = qevAudioInternal_GetClocks();
};
