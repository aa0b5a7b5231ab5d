#include "plugin/VoicePool.h"

#include <algorithm>
#include <functional>

using Voice = XAQSpatializerInstance;

namespace {

Voice freeVoice(int index) {
    Voice voice{};
    voice.index = index;
    voice.state = Voice::Free;
    return voice;
}

} // namespace

VoicePool::VoicePool() {
    for (int i = 0; i < kMost; ++i) voices_[i] = freeVoice(i);
    draining_.reserve(kMost); // voices are released on the audio thread
}

void VoicePool::restart(int count) {
    endTails();
    count_ = count;
}

Voice* VoicePool::take() {
    const auto last = voices_.begin() + count_;
    auto voice = std::find_if(voices_.begin(), last,
                              [](const Voice& voice) { return voice.state == Voice::Free; });
    if (voice == last) {
        if (draining_.empty()) return nullptr;
        voice = voices_.begin() + draining_.front()->index;
        free(&*voice);
    }
    *voice = freeVoice(voice->index); // someone may have changed it since it was freed
    voice->state = Voice::Taken;
    ++used_;
    return &*voice;
}

bool VoicePool::free(Voice* voice) {
    const int index = indexOf(voice);
    if (index < 0) return false;
    if (voice->state == Voice::Free) return true;
    std::erase(draining_, voice);
    *voice = freeVoice(index);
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
    const bool inside = !std::less<>()(voice, first) && std::less<>()(voice, first + kMost);
    return inside ? int(voice - first) : -1;
}

bool VoicePool::hasSound(const Voice* voice) const {
    const int index = indexOf(voice);
    return index >= 0 && index < count_;
}
