#pragma once

#include <xmmintrin.h>

namespace qeva {

/// Makes this thread treat denormal numbers as zero while it lives. Decaying filters and reverb
/// tails would otherwise end in them, and arithmetic on them is many times slower.
class DenormalGuard {
public:
    DenormalGuard() { _mm_setcsr(_mm_getcsr() | flags); }
    ~DenormalGuard() { _mm_setcsr((_mm_getcsr() & ~flags) | before_); }
    DenormalGuard(const DenormalGuard&) = delete;
    DenormalGuard& operator=(const DenormalGuard&) = delete;

private:
    static constexpr unsigned flushToZero = 0x8000, denormalsAreZero = 0x0040;
    static constexpr unsigned flags = flushToZero | denormalsAreZero;

    const unsigned before_ = _mm_getcsr() & flags;
};

} // namespace qeva
