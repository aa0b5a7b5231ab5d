#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "qevAudio.h"

/// The wall clock by which rooms follow the application's world, be they boxes or traced.
class RoomClock {
public:
    /// Seconds since the last call. At most 0.05, so that a room doesn't jump after a pause.
    float lap() {
        constexpr uint64_t longest = 50;
        const uint64_t now = qevAudioShared_GetTimeMs();
        return float(std::min(now - std::exchange(lastMilliseconds_, now), longest)) / 1000.0f;
    }

private:
    uint64_t lastMilliseconds_ = 0;
};
