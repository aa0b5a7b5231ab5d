/*
 * Reads the SSE generations from CPUID leaf 1 and the number of online processors from the system.
 */
#include "platform/CPU.h"

#include <cpuid.h>
#include <unistd.h>

namespace qeva {

int math::SIMDFlags::get() {
    unsigned a, b, c, d;
    // Without that leaf, no instruction set is reported.
    if (!__get_cpuid(1, &a, &b, &c, &d)) return 0;
    return (d & bit_SSE ? SSE : 0) | (d & bit_SSE2 ? SSE_2 : 0) | (c & bit_SSE3 ? SSE_3 : 0) |
           (c & bit_SSSE3 ? SSSE_3 : 0) | (c & bit_SSE4_1 ? SSE_4_1 : 0) |
           (c & bit_SSE4_2 ? SSE_4_2 : 0);
}

size_t CPU::getCount() { return size_t(sysconf(_SC_NPROCESSORS_ONLN)); }

} // namespace qeva
