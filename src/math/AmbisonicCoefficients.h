#pragma once

namespace SH {

/// The gains that place a sound in an ambisonic stream in the ambiX convention (channels as for the
/// spherical harmonics, SN3D scaling), for orders 0 to `order`; nothing when it is negative.
///
/// (x, y, z) is a unit vector with x to the right, y up and z to the back.
void ambixHarmonics(int order, float x, float y, float z, float* out);

} // namespace SH

/// The same for any type of vector with members x, y and z.
template <typename Vector3>
void calculatAmbisonicCoefsHOA(int order, const Vector3& direction, float* out) {
    SH::ambixHarmonics(order, direction.x, direction.y, direction.z, out);
}
