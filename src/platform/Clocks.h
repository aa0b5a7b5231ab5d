#pragma once

#include <cstdint>

/// Ticks of the monotonic clock, for timing the exported calls.
uint64_t qevAudioInternal_GetClocks();
int64_t qevAudioInternal_GetClocksPerSecond();
