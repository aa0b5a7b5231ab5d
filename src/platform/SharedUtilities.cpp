// The exported utilities that work on plain numbers and memory. Those for time and logging stand
// beside the engine's own, in Clocks.cpp and Log.cpp.

#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>

#include "qevAudio.h"

// Gain 1 up to the near distance and 0 beyond the far one, both measured from the surface of a
// sphere of the given radius. Between them the range is stretched to 0 to 100 for x: at 0 the
// result is 0.25 / 0.25 = 1, halfway about 0.005, and at the far end about 0.0025.
float qevAudioShared_CalculateInverseSquaredAttenuationRS3D(float distance, float radius,
                                                            float nearDistance, float farDistance) {
    const float fromSurface = radius < distance ? distance - radius : 0.0f;
    const float range = farDistance - nearDistance;
    if (nearDistance > fromSurface) return 1.0f;
    // A range of almost nothing ends here, before the division by it.
    if (fromSurface > farDistance || range <= 0.00001f) return 0.0f;
    const float x = 100.0f / range * (fromSurface - nearDistance);
    return 0.25f / std::sqrt(x * x + 0.0625f);
}

float qevAudioShared_AttenuationCurve(float distance, float gain, float quadratic, float linear,
                                      float constant) {
    const float divisor = linear * distance + quadratic * distance * distance + constant;
    // Negative divisors give 0 too. With distance 2, gain 1, quadratic 1, linear 0 and constant 1
    // the result is 1 / 5.
    return divisor < 0.000001 ? 0.0f : gain / divisor;
}

// Packs every stride-th value: with stride 3, source values 0, 3 and 6 become 0, 1 and 2.
void qevAudioShared_strideCopy(float* destination, const float* source, int32_t count,
                               int32_t stride) {
    if (stride == 2) { // one channel of stereo, which the compiler gathers four at a time
        for (ptrdiff_t i = 0; i < count; ++i) destination[i] = source[2 * i];
    } else {
        for (ptrdiff_t i = 0; i < count; ++i) destination[i] = source[i * stride];
    }
}

// The reverse of strideCopy; the values between the written places stay as they are.
void qevAudioShared_strideCopyTo(float* destination, const float* source, int32_t count,
                                 int32_t stride) {
    for (ptrdiff_t i = 0; i < count; ++i) destination[i * stride] = source[i];
}

// Bob Jenkins' small fast generator (JSF) with rotations by 27 and 17.
static uint32_t nextRandom(QXS_RNGContext& s) {
    // The order of these steps matters: b, c and d are read before they are replaced, while the
    // last sum takes the new a.
    const uint32_t e = s.a - std::rotl(s.b, 27);
    s.a = s.b ^ std::rotl(s.c, 17);
    s.b = s.c + s.d;
    s.c = s.d + e;
    s.d = e + s.a;
    return s.d;
}

void qevAudioShared_RandSeed(QXS_RNGContext* context, uint32_t seed) {
    *context = {0xf1ea5eed, seed, seed, seed};
    // The first 20 results are dropped, so that the seed spreads through the whole state. Equal
    // seeds give equal sequences.
    for (int i = 0; i < 20; ++i) nextRandom(*context);
}

float qevAudioShared_Randf(QXS_RNGContext* context) {
    // The divisor is the largest uint32_t, so both 0 and 1 can come out.
    return static_cast<float>(nextRandom(*context) / 4294967295.0);
}

float qevAudioShared_CalculateAbsoluteAverage(const float* samples, int32_t count) {
    float sum = 0.0f;
    for (int32_t i = 0; i < count; ++i) sum += std::abs(samples[i]);
    // An empty input gives 0 instead of a division by 0.
    return count > 0 ? sum / count : 0.0f;
}

float qevAudioShared_CalculateRMS(const float* samples, int32_t count) {
    float sum = 0.0f;
    for (int32_t i = 0; i < count; ++i) sum += samples[i] * samples[i];
    return count > 0 ? std::sqrt(sum / count) : 0.0f;
}

// Takes the nearest earlier input value without blending: 4 values to 2 picks 0 and 2, and 2 to 4
// picks 0, 0, 1, 1. The lengths are 64-bit because their product can exceed 32 bits. An empty
// input leaves the output untouched.
template <typename In, typename Out, typename Convert>
static void resample(const In* input, int64_t inputLength, Out* output, int64_t outputLength,
                     Convert convert) {
    if (inputLength < 1) return;
    for (int64_t i = 0; i < outputLength; ++i)
        output[i] = convert(input[i * inputLength / outputLength]);
}

void qevAudioShared_ResampleShortToFloat(const int16_t* input, int32_t inputLength, float* output,
                                         int32_t outputLength) {
    // The lowest value, -32768, comes out slightly below -1.
    resample(input, inputLength, output, outputLength, [](int16_t x) { return x / 32767.0f; });
}

void qevAudioShared_ResampleFloatToShort(const float* input, int32_t inputLength, int16_t* output,
                                         int32_t outputLength) {
    resample(input, inputLength, output, outputLength, [](float x) {
        // NaN would pass through the clamp, as its comparisons are false, and has no defined
        // conversion to an integer.
        if (std::isnan(x)) return int16_t(0);
        return static_cast<int16_t>(qevAudioShared_ClampF(x, -1.0f, 1.0f) * 32767.0f);
    });
}

// The upper limit is applied last, so it wins when the limits are reversed.
template <typename T>
static T clamp(T value, T low, T high) {
    const T raised = low > value ? low : value;
    return high < raised ? high : raised;
}

float qevAudioShared_ClampF(float value, float low, float high) { return clamp(value, low, high); }

int32_t qevAudioShared_ClampI(int32_t value, int32_t low, int32_t high) {
    return clamp(value, low, high);
}

// Angles are in degrees and y points up. Azimuth 0 looks along z and 90 along x: elevation 0,
// azimuth 90 and distance 2 give about (2, 0, 0).
void qevAudioShared_EADtoXYZ(float elevation, float azimuth, float distance, float* x, float* y,
                             float* z) {
    constexpr float radiansPerDegree = std::numbers::pi_v<float> / 180.0f;
    const float e = elevation * radiansPerDegree;
    const float a = azimuth * radiansPerDegree;
    *x = distance * std::cos(e) * std::sin(a);
    *y = distance * std::sin(e);
    *z = distance * std::cos(e) * std::cos(a);
}

void* qevAudioShared_Malloc(size_t size) { return std::malloc(size); }

void qevAudioShared_Free(void* block) { std::free(block); }

void* qevAudioShared_AlignedMalloc(size_t size, size_t alignment) {
    // posix_memalign() refuses alignments smaller than a pointer, and malloc() already meets
    // those.
    if (alignment < sizeof(void*)) return std::malloc(size);
    void* block = nullptr;
    return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

// free() takes blocks from both paths of AlignedMalloc.
void qevAudioShared_AlignedFree(void* block) { std::free(block); }

void qevAudioShared_Memset(void* block, int value, size_t size) { std::memset(block, value, size); }

// The two ranges must not overlap.
void qevAudioShared_Memcpy(void* destination, const void* source, size_t size) {
    std::memcpy(destination, source, size);
}
