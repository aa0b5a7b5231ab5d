#pragma once

/// Small services of the layer behind the mixer's effects.
namespace XaqUtil {

/// Prints as printf does: no name before the text, no new line after it.
void Log(const char* format, ...) __attribute__((format(printf, 1, 2)));

float dbToLinear(float decibels);
float linearToDb(float gain);

/// From 0 up to 1, by the generator of the C library.
float Rand();

/// Angles in radians: to the right of straight ahead (-z), and up.
void SphericalToCartesian(float distance, float azimuth, float elevation, float* x, float* y,
                          float* z);
void CartesianToSpherical(float x, float y, float z, float* distance, float* azimuth,
                          float* elevation);

} // namespace XaqUtil
