/*
 * Compares the SSE flags that the library detects with the compiler's own answers for the
 * processor on which the test runs.
 */
#include "platform/CPU.h"

#include <gtest/gtest.h>

namespace {

using qeva::CPU;

TEST(CPU, AgreesWithTheCompilersDetection) {
    __builtin_cpu_init();
    EXPECT_EQ(CPU::SSE, bool(__builtin_cpu_supports("sse")));
    EXPECT_EQ(CPU::SSE_2, bool(__builtin_cpu_supports("sse2")));
    EXPECT_EQ(CPU::SSE_3, bool(__builtin_cpu_supports("sse3")));
    EXPECT_EQ(CPU::SSSE_3, bool(__builtin_cpu_supports("ssse3")));
    EXPECT_EQ(CPU::SSE_4_1, bool(__builtin_cpu_supports("sse4.1")));
}

} // namespace
