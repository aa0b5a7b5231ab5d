/*
 * Checks the helper functions of the audio library one by one: attenuation, strided copies,
 * clocks, logging, random numbers, averages, resampling, aligned memory, clamping and directions.
 * The tests share no state. Many of the cases sit on edges, such as no samples, crossed bounds,
 * values that are too loud, or a distance just past a limit.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "platform/Clocks.h"
#include "platform/Log.h"
#include "qevAudio.h"

namespace {

using testing::ElementsAre;

TEST(SharedUtilities, AttenuationFallsFromTheNearToTheFarDistance) {
    struct Case {
        float distance, nearDistance, farDistance, gain;
    };
    // The second argument, 1, is taken off the distance, and x = 100 · (distance − 1 − near) /
    // (far − near). For 2.1 that is 100 · 0.1 / 10 = 1. The expected gain is 0.25 / √(0.0625 +
    // x²), which is 1 at the near distance, and 0 beyond the far one.
    for (auto [distance, nearDistance, farDistance, gain] : {
             Case{0.5f, 1, 11, 1},                    // inside the source
             Case{2, 1, 11, 1},                       // at the near distance
             Case{2.1f, 1, 11, 0.24254f},             // x = 1: 0.25 / √1.0625
             Case{12, 1, 11, 0.0025f},                // x = 100
             Case{12.5f, 1, 11, 0}, Case{3, 2, 2, 0}, // no range to fall in
         }) {
        EXPECT_NEAR(qevAudioShared_CalculateInverseSquaredAttenuationRS3D(distance, 1, nearDistance,
                                                                          farDistance),
                    gain, 1e-5)
            << distance;
    }
    EXPECT_EQ(qevAudioShared_AttenuationCurve(2, 3, 0.25f, 0.5f, 1), 1.0f);
    EXPECT_EQ(qevAudioShared_AttenuationCurve(2, 3, 0, 0, 0), 0.0f);
}

TEST(SharedUtilities, StridedCopiesPickAndPlaceOneChannel) {
    const float stereo[] = {1, 2, 3, 4, 5, 6};
    float left[3] = {};
    qevAudioShared_strideCopy(left, stereo, 3, 2);
    EXPECT_THAT(left, ElementsAre(1, 3, 5));
    float out[6] = {};
    // Starting one place further on fills the second channel. The zeros show that the first one is
    // left alone.
    qevAudioShared_strideCopyTo(out + 1, left, 3, 2);
    EXPECT_THAT(out, ElementsAre(0, 1, 0, 3, 0, 5));
}

TEST(SharedUtilities, ClocksAgreeInTheirUnits) {
    const uint64_t start = qevAudioInternal_GetClocks();
    const uint64_t startUs = qevAudioShared_GetTimeUs();
    qevAudioShared_Sleep(20);
    const uint64_t microseconds = qevAudioShared_GetTimeUs() - startUs;
    // The clocks are read first at the start and last at the end, so their span encloses that of
    // the microseconds. The comparison below relies on this order, and its + 1 makes up for what
    // the division by 1000 cuts off.
    const uint64_t clocks = qevAudioShared_GetTimeClocks() - start;
    EXPECT_GE(microseconds, 20000u);
    EXPECT_GE(clocks / 1000 + 1, microseconds);
    const uint64_t milliseconds = qevAudioShared_GetTimeMs();
    EXPECT_GE(milliseconds, startUs / 1000 + 20);
    EXPECT_LE(milliseconds * 1000, qevAudioShared_GetTimeUs());
    EXPECT_EQ(qevAudioShared_ClocksToSeconds(qevAudioInternal_GetClocksPerSecond()), 1.0);
}

TEST(SharedUtilities, LogLinesAreCutAndStillEnd) {
    const std::string text(2000, 'x');
    testing::internal::CaptureStdout();
    qevAudioInternal_Log("qevAudio_Example", "radius %d", 5);
    qevAudioInternal_Log("reporter", "%s", text.c_str());
    qevAudioShared_Log("%s", text.c_str());
    // The limit of 1023 characters applies to the message alone: the reporter's name comes on top
    // of it, and the line break is kept.
    const std::string cut(1023, 'x');
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "qevAudio_Example: radius 5\nreporter: " + cut + "\n" + cut + "\n");
}

TEST(SharedUtilities, RandomNumbersFollowTheirSeed) {
    // Worked out apart from this code, with the published generator.
    QXS_RNGContext context;
    qevAudioShared_RandSeed(&context, 42);
    for (float expected : {0.28647928f, 0.94997179f, 0.46892913f})
        EXPECT_FLOAT_EQ(qevAudioShared_Randf(&context), expected);
}

TEST(SharedUtilities, AveragesOfASignal) {
    const float samples[] = {3, -4, 0, -5};
    // (3 + 4 + 0 + 5) / 4 = 3. With their signs, the samples would average −1.5.
    EXPECT_EQ(qevAudioShared_CalculateAbsoluteAverage(samples, 4), 3.0f);
    // The squares 9, 16, 0 and 25 add up to 50, and a quarter of that is 12.5.
    EXPECT_FLOAT_EQ(qevAudioShared_CalculateRMS(samples, 4), std::sqrt(12.5f));
    // Without samples the result is 0, not the NaN of a division of zero by zero.
    EXPECT_EQ(qevAudioShared_CalculateAbsoluteAverage(samples, 0), 0.0f);
    EXPECT_EQ(qevAudioShared_CalculateRMS(samples, 0), 0.0f);
}

TEST(SharedUtilities, ResamplingTakesTheEarlierSampleAndStaysInside) {
    const int16_t shorts[] = {0, 32767, -32767, 0};
    float floats[8];
    qevAudioShared_ResampleShortToFloat(shorts, 4, floats, 8);
    // Twice as many samples come out as go in, so each appears twice, with nothing interpolated
    // between them.
    EXPECT_THAT(floats, ElementsAre(0, 0, 1, 1, -1, -1, 0, 0));

    const float loud[] = {0.5f, 1.5f, -7, std::numeric_limits<float>::quiet_NaN()};
    int16_t out[4];
    qevAudioShared_ResampleFloatToShort(loud, 4, out, 4);
    // 0.5 · 32767 = 16383.5 loses its fraction. 1.5 and −7 are clamped to ±32767, and NaN becomes
    // silence.
    EXPECT_THAT(out, ElementsAre(16383, 32767, -32767, 0));
    // With no input the output isn't written, so the value of the call before remains.
    qevAudioShared_ResampleFloatToShort(loud, 0, out, 4);
    EXPECT_EQ(out[0], 16383);

    // Here a step added up in single precision would run past the end.
    std::vector<int16_t> input(1000, 0);
    std::vector<float> output(44100);
    input.back() = 32767;
    qevAudioShared_ResampleShortToFloat(input.data(), 1000, output.data(), 44100);
    // 44055 / 44.1 = 998.98, which still falls in sample 998, the last silent one.
    EXPECT_EQ(output[44055], 0.0f);
    EXPECT_EQ(output[44056], 1.0f); // 999 × 44.1, rounded up
    EXPECT_EQ(output.back(), 1.0f);
}

TEST(SharedUtilities, AlignedMemoryKeepsItsAlignment) {
    for (size_t alignment : {1, 4, 8, 64, 4096}) {
        void* block = qevAudioShared_AlignedMalloc(100, alignment);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
        qevAudioShared_Memset(block, 1, 100);
        qevAudioShared_AlignedFree(block);
    }
}

TEST(SharedUtilities, ClampsToTheUpperBoundWhenTheBoundsCross) {
    // The upper bound is applied last, so it wins over a lower bound of 10. std::clamp leaves such
    // bounds undefined.
    EXPECT_EQ(qevAudioShared_ClampI(5, 10, 0), 0);
    EXPECT_EQ(qevAudioShared_ClampI(-5, -1, 3), -1);
    EXPECT_EQ(qevAudioShared_ClampF(5, -1, 3), 3.0f);
}

TEST(SharedUtilities, DirectionsCountFromTheFrontToTheRightAndUp) {
    struct Case {
        float elevation, azimuth, x, y, z;
    };
    // Angles are in degrees, and the front is at positive z, unlike in XaqUtil, where it is at
    // negative z. For the last case, x = −2 · cos 30° = −1.732 and y = 2 · sin 30° = 1.
    for (auto [elevation, azimuth, x, y, z] :
         {Case{0, 0, 0, 0, 2}, {0, 90, 2, 0, 0}, {90, 0, 0, 2, 0}, {30, -90, -1.7320508f, 1, 0}}) {
        float point[3];
        qevAudioShared_EADtoXYZ(elevation, azimuth, 2, &point[0], &point[1], &point[2]);
        EXPECT_NEAR(point[0], x, 1e-6);
        EXPECT_NEAR(point[1], y, 1e-6);
        EXPECT_NEAR(point[2], z, 1e-6);
    }
}

} // namespace
