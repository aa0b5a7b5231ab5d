/*
 * Serves one nanosecond clock in several units: the readings all come from Time::getCurrent, and
 * the coarser ones divide it, rounding down.
 */
#include "platform/Clocks.h"

#include "platform/Thread.h"
#include "platform/Time.h"
#include "qevAudio.h"

namespace {

constexpr int64_t clocksPerSecond = 1'000'000'000;

} // namespace

uint64_t qevAudioInternal_GetClocks() {
    return static_cast<uint64_t>(qeva::Time::getCurrent().nanoseconds);
}

int64_t qevAudioInternal_GetClocksPerSecond() { return clocksPerSecond; }

uint64_t qevAudioShared_GetTimeClocks() { return qevAudioInternal_GetClocks(); }

uint64_t qevAudioShared_GetTimeUs() { return qevAudioInternal_GetClocks() / 1'000; }

uint64_t qevAudioShared_GetTimeMs() { return qevAudioInternal_GetClocks() / 1'000'000; }

double qevAudioShared_ClocksToSeconds(uint64_t clocks) {
    // Dividing as double keeps the fraction: 1'500'000'000 clocks give 1.5.
    return static_cast<double>(clocks) / clocksPerSecond;
}

void qevAudioShared_Sleep(uint32_t milliseconds) {
    // Widened before the product, which from 4295 ms on would overflow 32 bits.
    qeva::Thread::sleep({int64_t(milliseconds) * 1'000'000});
}
