/*
 * Converts between vectors and angles in degrees; beyond the first centimetre, directionOf gives
 * back the direction that vectorToDistanceAndAngles measured.
 */
#include "QEVAudio/signal/Direction.h"

#include <algorithm>

namespace QevHQ {

DistanceAndAngles vectorToDistanceAndAngles(QEV::Vector3<float> v) {
    const float distance = v.length();
    // Negated so that a NaN length lands here too; std::max then returns its first argument, 0.
    if (!(distance > 0.01f)) return {std::max(0.0f, distance), 0.0f, 0.0f};
    return {distance, std::atan2(v.x, v.z) * kDegreesPerRadian,
            std::atan2(v.y, std::sqrt(v.x * v.x + v.z * v.z)) * kDegreesPerRadian};
}

QEV::Vector3<float> directionOf(float azimuth, float elevation) {
    const float a = azimuth * kRadiansPerDegree;
    const float e = elevation * kRadiansPerDegree;
    return {std::sin(a) * std::cos(e), std::sin(e), std::cos(a) * std::cos(e)};
}

float calculateAngle(QEV::Vector3<float> a, QEV::Vector3<float> b) {
    const float cosine = dot(a, b) / std::sqrt(dot(a, a) * dot(b, b));
    // The NaN of 0 ÷ 0 fails this comparison, and rounding can push a cosine above 1, where acos
    // has no answer.
    if (!(cosine < 1.0f)) return 0.0f;
    if (cosine < -1.0f) return 180.0f;
    return std::acos(cosine) * kDegreesPerRadian;
}

} // namespace QevHQ
