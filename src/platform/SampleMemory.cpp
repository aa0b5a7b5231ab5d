/*
 * Pairs malloc with free; the count is in floats, not in bytes.
 */
#include "platform/SampleMemory.h"

#include <cstdlib>

float* qx_AllocSamples(int32_t count) {
    return static_cast<float*>(std::malloc(static_cast<size_t>(count) * sizeof(float)));
}

void qx_FreeSamples(float* samples) { std::free(samples); }
