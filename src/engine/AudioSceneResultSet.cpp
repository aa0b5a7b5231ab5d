/*
 * Swaps and locks the two halves of a scene's results through one atomic word.
 */
#include "engine/AudioSceneResultSet.h"

namespace qeva {

void AudioSceneResultSet::setFlags(uint32_t flags) {
    for (SceneResult& half : halves_) half.flags = flags;
}

bool AudioSceneResultSet::unlock() {
    uint32_t state = state_;
    while (state >= oneLock)
        if (state_.compare_exchange_weak(state, state - oneLock)) return true;
    return false;
}

void AudioSceneResultSet::publish() {
    uint32_t state = state_;
    // A held lock ends this without a swap. A failed exchange reloads `state`, so a lock taken
    // meanwhile is noticed.
    while (state < oneLock && !state_.compare_exchange_weak(state, state ^ 1)) {
    }
}

} // namespace qeva
