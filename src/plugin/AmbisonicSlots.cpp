/*
 * Hands out a fixed set of ambisonic slots and manages their streams. Order 1 streams are made
 * with the context, so that take() merely resets one, while the last slot gets a new stream each
 * time it is taken. Being held is separate from having a stream: streams go and return with the
 * context, and free() only clears the flag. Nothing here locks, so callers must keep their calls
 * apart.
 */
#include "plugin/AmbisonicSlots.h"

#include <algorithm>

using Slot = XAQAmbisonicInstance;

void AmbisonicSlots::createStreams(qevAudioContext_* context, int sampleRate, int blockLength) {
    context_ = context;
    sampleRate_ = sampleRate;
    blockLength_ = blockLength;
    for (int i = 0; i < kFirstOrder; ++i) createStream(slots_[i], 1);
    // A held slot gets its stream back in the order it was taken with. A free one waits for
    // take().
    if (higherOrder().inUse) createStream(higherOrder(), higherOrder_);
}

void AmbisonicSlots::destroyStreams() {
    for (Slot& slot : slots_) {
        if (slot.stream) qevAudio_DestroyAmbisonicStream(slot.stream);
        slot.stream = nullptr;
    }
    context_ = nullptr;
}

/// After a failure the slot has no stream.
qevAudioResult AmbisonicSlots::createStream(Slot& slot, int order) {
    // free() leaves the stream in place, so the last slot may still have that of its previous
    // holder.
    if (slot.stream) qevAudio_DestroyAmbisonicStream(slot.stream);
    slot.stream = nullptr;
    return qevAudio_CreateAmbisonicStream(context_, sampleRate_, blockLength_,
                                          qevAudioAmbisonicFormat_AmbiX, order, &slot.stream);
}

qevAudioResult AmbisonicSlots::take(int order, Slot** out) {
    constexpr int highestOrder = 8;
    if (order < 1 || order > highestOrder) return qevAudioError_InvalidParam;
    if (!context_) return qevAudioError_NotInitialized;
    const auto higher = slots_.begin() + kFirstOrder;
    const auto last = order == 1 ? higher : slots_.end();
    // Order 1 searches the first eight slots and higher orders only the last, so neither kind uses
    // up the other's.
    const auto slot = std::find_if(order == 1 ? slots_.begin() : higher, last,
                                   [](const Slot& slot) { return !slot.inUse; });
    if (slot == last) return qevAudioError_AllocationFailed;

    // The slot is marked as held only after this has succeeded, so a failure leaves it free and
    // the count unchanged.
    if (auto failure =
            order == 1 ? qevAudio_ResetAmbisonicStream(slot->stream) : createStream(*slot, order))
        return failure;
    // As a new one has them. The last holder may have changed both.
    qevAudio_SetAmbisonicOrientation(slot->stream, 0, 0, -1, 0, 1, 0);
    qevAudio_SetAmbisonicRenderMode(slot->stream, qevAudioAmbisonicRenderMode_Binaural);
    if (order > 1) higherOrder_ = order;
    // The block length the holder knows. createStreams() doesn't update it, which lets decode()
    // notice a context whose blocks have grown since.
    slot->frames = blockLength_;
    slot->inUse = true;
    ++used_;
    *out = &*slot;
    return qevAudioSuccess;
}

bool AmbisonicSlots::free(Slot* slot) {
    // Compares addresses without reading through the pointer, so null or a foreign pointer just
    // isn't found.
    const auto known = std::find_if(slots_.begin(), slots_.end(),
                                    [&](const Slot& known) { return &known == slot; });
    if (known == slots_.end()) return false;
    // Freeing a slot twice succeeds, but is counted once.
    if (known->inUse) --used_;
    known->inUse = false;
    return true;
}

int AmbisonicSlots::firstOrderIndexOf(const Slot* slot) const {
    for (int i = 0; i < kFirstOrder; ++i)
        if (&slots_[i] == slot) return i;
    return -1;
}
