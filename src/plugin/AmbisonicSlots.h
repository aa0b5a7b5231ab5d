#pragma once

#include <array>

#include "plugin/XAQ_Global.h"

/// The slots for ambisonics that effects and scripts may hold: eight of order 1, whose streams stay
/// while the context does, and one of a higher order, whose stream is made when it is taken.
class AmbisonicSlots {
public:
    static constexpr int kFirstOrder = 8;

    /// Makes the streams of a new context. Held slots stay held.
    void createStreams(qevAudioContext_* context, int sampleRate, int blockLength);
    /// Before their context goes.
    void destroyStreams();

    /// Takes a slot for this order, or says why there is none.
    qevAudioResult take(int order, XAQAmbisonicInstance** slot);
    /// False for what isn't a slot.
    bool free(XAQAmbisonicInstance* slot);
    int used() const { return used_; }

    /// The slot's place among those of order 1; -1 for other pointers.
    int firstOrderIndexOf(const XAQAmbisonicInstance* slot) const;

private:
    qevAudioResult createStream(XAQAmbisonicInstance& slot, int order);
    XAQAmbisonicInstance& higherOrder() { return slots_[kFirstOrder]; }

    std::array<XAQAmbisonicInstance, kFirstOrder + 1> slots_{};
    int higherOrder_ = 0; ///< The order of the last slot.
    int used_ = 0;

    qevAudioContext_* context_ = nullptr;
    int sampleRate_ = 0;
    int blockLength_ = 0;
};
