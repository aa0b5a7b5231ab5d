#pragma once

#include "QEVAudio/QEVAudio_Vector.h"

namespace QevHQ {

inline constexpr float kDegreesPerRadian = 57.29578f;
inline constexpr float kRadiansPerDegree = 0.017453292f;

/// Where something lies, seen from the head or any other frame with x right, y up, z forward.
/// Azimuth runs from 0 in front over +90 on the right to ±180 behind, elevation from −90 below to
/// +90 above, both in degrees. Within a centimetre, and for vectors with NaN, both are 0.
void vectorToDistanceAndAngles(QEV::Vector3<float> v, float* distance, float* azimuth,
                               float* elevation);

/// The angle between two vectors in degrees; 0 when one has no length or holds a NaN.
float calculateAngle(QEV::Vector3<float> a, QEV::Vector3<float> b);

} // namespace QevHQ
