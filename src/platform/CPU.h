#pragma once

#include <cstddef>

namespace qeva {

namespace math {

/// What the processor's own identification says about its vector instructions.
class SIMDFlags {
public:
    enum : int { SSE = 1, SSE_2 = 2, SSE_3 = 4, SSSE_3 = 8, SSE_4_1 = 16, SSE_4_2 = 32 };

    static int get();
};

} // namespace math

/// The processors, and the vector instructions that the engine may choose code by. Wider ones than
/// SSE are never reported: every machine runs the same four-float code and gets the same results.
class CPU {
    using Flags = math::SIMDFlags;

public:
    /// Processors online.
    static size_t getCount();

    // Defined here, so that they are set before the globals of any file that includes this one.
    static inline const bool ALTIVEC = false;
    static inline const bool ARM_NEON = false;
    static inline const bool SSE = Flags::get() & Flags::SSE;
    static inline const bool SSE_2 = Flags::get() & Flags::SSE_2;
    static inline const bool SSE_3 = Flags::get() & Flags::SSE_3;
    static inline const bool SSSE_3 = Flags::get() & Flags::SSSE_3;
    static inline const bool SSE_4_1 = Flags::get() & Flags::SSE_4_1;
    static inline const bool AVX = false;
    static inline const bool AVX_2 = false;
};

} // namespace qeva
