/*
 * Lends the records of one fixed array by moving them through states. A voice is found by scanning
 * for a free one, and returns through free(); one that drains also stands in draining_, oldest
 * first, and still counts as used until it is freed. No method locks, so callers hold the layer's
 * lock.
 */
#include "plugin/VoicePool.h"

#include <algorithm>
#include <functional>
#include <limits>

using Voice = XAQSpatializerInstance;

namespace {

bool isFree(const Voice& voice) { return voice.state == Voice::Free; }

Voice freeVoice(int index, int frames) {
    Voice voice{};
    voice.index = index;
    voice.state = Voice::Free;
    voice.frames = frames;
    return voice;
}

} // namespace

VoicePool::VoicePool() {
    constexpr int any = std::numeric_limits<int>::max(); // nobody has held them
    for (int i = 0; i < kMost; ++i) voices_[i] = freeVoice(i, any);
    draining_.reserve(kMost); // voices are released on the audio thread
}

void VoicePool::restart(int count, int blockLength) {
    // Before the count changes: a tail beyond a smaller count could otherwise be handed out by
    // take(), without a sound.
    endTails();
    count_ = count;
    blockLength_ = blockLength;
}

Voice* VoicePool::take() {
    const auto last = voices_.begin() + count_;
    auto voice = std::find_if(voices_.begin(), last, isFree);
    if (voice == last) {
        if (draining_.empty()) return nullptr;
        voice = voices_.begin() + draining_.front()->index;
        free(&*voice);
    }
    // Someone may have changed it since it was freed.
    *voice = freeVoice(voice->index, blockLength_);
    voice->state = Voice::Taken;
    ++used_;
    return &*voice;
}

bool VoicePool::canTake() const {
    return !draining_.empty() || std::any_of(voices_.begin(), voices_.begin() + count_, isFree);
}

bool VoicePool::free(Voice* voice) {
    // Found by address before the record is read, so a foreign pointer is never followed.
    const int index = indexOf(voice);
    if (index < 0) return false;
    // A second free succeeds without lowering used_ again.
    if (isFree(*voice)) return true;
    std::erase(draining_, voice);
    *voice = freeVoice(index, voice->frames); // its last holder may still be in a block
    --used_;
    return true;
}

void VoicePool::drain(Voice& voice) {
    voice.state = Voice::Draining;
    draining_.push_back(&voice);
}

void VoicePool::endTails() {
    while (!draining_.empty()) free(draining_.back());
}

int VoicePool::indexOf(const Voice* voice) const {
    const Voice* const first = voices_.data();
    // std::less also orders pointers of unrelated objects, where < promises nothing.
    const bool inside = !std::less<>()(voice, first) && std::less<>()(voice, first + kMost);
    return inside ? int(voice - first) : -1;
}

bool VoicePool::hasSound(const Voice* voice) const {
    // After a restart with 64 voices, a held voice 100 still has an index but no sound.
    const int index = indexOf(voice);
    return index >= 0 && index < count_;
}
