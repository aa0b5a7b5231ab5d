#pragma once

#include <cstdint>

/// Sample buffers of the voice renderer. They come from the system's allocator, not from the
/// engine's hooks.
float* qx_AllocSamples(int32_t count);
void qx_FreeSamples(float* samples);
