/*
 * Helpers without state of their own: printf-style logging, decibel conversion, random numbers and
 * a pair of coordinate conversions that undo each other, except where the distance or the level
 * part vanishes.
 */
#include "plugin/XaqUtil.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace XaqUtil {

void Log(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
}

float dbToLinear(float decibels) { return std::pow(10.0f, decibels / 20.0f); }
// A gain of 0 gives minus infinity, which `dbToLinear` turns back into 0.
float linearToDb(float gain) { return 20.0f * std::log10(gain); }

float Rand() {
    // The shift leaves 24 bits only if the generator yields 31; the largest result is then (2^24 -
    // 1) / 2^24.
    static_assert(RAND_MAX == 0x7fffffff);
    return float(std::rand() >> 7) * 0x1p-24f; // more bits could round to 1
}

void SphericalToCartesian(float distance, float azimuth, float elevation, float* x, float* y,
                          float* z) {
    *x = distance * std::sin(azimuth) * std::cos(elevation);
    *y = distance * std::sin(elevation);
    *z = -distance * std::cos(azimuth) * std::cos(elevation);
}

void CartesianToSpherical(float x, float y, float z, float* distance, float* azimuth,
                          float* elevation) {
    constexpr float nothing = 0.001f;
    *distance = std::max(std::sqrt(x * x + y * y + z * z), nothing);
    *elevation = std::asin(std::clamp(y / *distance, -1.0f, 1.0f));
    // Straight up or down, no azimuth is defined and the division would blow up, so `ahead`
    // becomes 0.
    const float level = std::cos(*elevation);
    const float ahead = std::abs(level) > nothing ? -z / *distance / level : 0.0f;
    *azimuth = std::acos(std::clamp(ahead, -1.0f, 1.0f));
    // The arc cosine gives only 0 to pi, so the side comes from x.
    if (x < 0.0f) *azimuth = -*azimuth;
}

} // namespace XaqUtil
