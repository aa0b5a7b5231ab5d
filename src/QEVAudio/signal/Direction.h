#pragma once

#include "QEVAudio/signal/Vector.h"

namespace QevHQ {

inline constexpr float kDegreesPerRadian = 57.29578f;
inline constexpr float kRadiansPerDegree = 0.017453292f;

/// A place seen from the head, or from any other frame with x right, y up, z forward.
struct DistanceAndAngles {
    float distance;
    float azimuth;   ///< In degrees: 0 in front, +90 on the right, ±180 behind.
    float elevation; ///< In degrees: −90 below, +90 above.
};

/// Both angles are 0 within a centimetre. A vector with a NaN counts as zero.
DistanceAndAngles vectorToDistanceAndAngles(QEV::Vector3<float> v);

/// The unit vector with these angles.
QEV::Vector3<float> directionOf(float azimuth, float elevation);

/// The angle between two vectors in degrees; 0 when one has no length or holds a NaN.
float calculateAngle(QEV::Vector3<float> a, QEV::Vector3<float> b);

} // namespace QevHQ
