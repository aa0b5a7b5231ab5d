#pragma once

/// Before a loop: tells the compiler that no iteration reads what an earlier one wrote. Without it,
/// a loop that works in place falls back to one sample at a time.
#ifdef __clang__
#define INDEPENDENT_ITERATIONS _Pragma("clang loop vectorize(assume_safety)")
#else
#define INDEPENDENT_ITERATIONS _Pragma("GCC ivdep")
#endif
