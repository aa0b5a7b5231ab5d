#pragma once

#include <numbers>

#include "math/AffineTransform.h"
#include "math/Random.h"

/// What it takes to give rays their directions. All of it runs once for each ray.
namespace qeva::math {

struct SineAndCosine {
    float sine;
    float cosine;
};

/// By polynomials, for an angle from 0 to 2π; good to 4e-6.
inline SineAndCosine fastSineAndCosine(float radians) {
    const int halfTurns = int(radians * std::numbers::inv_pi_v<float>);
    const float x = radians - float(halfTurns) * std::numbers::pi_v<float>;
    // Lane 0 becomes sin(x) ÷ x, and lane 1 cos(x).
    const Vector4 xx = x * x;
    Vector4 p(-2.0532989e-8f, -2.2194179e-7f, 0.0f);
    p = p * xx + Vector4(2.7040521e-6f, 2.4253233e-5f, 0.0f);
    p = p * xx + Vector4(-0.00019812577f, -0.001386275f, 0.0f);
    p = p * xx + Vector4(0.008332558f, 0.041661035f, 0.0f);
    p = p * xx + Vector4(-0.16666578f, -0.4999956f, 0.0f);
    p = p * xx + Vector4(0.9999997f, 0.99999946f, 0.0f);
    p *= float(1 - 2 * (halfTurns & 1));
    return {x * p.x(), p.y()};
}

/// A unit vector, evenly distributed over the sphere. Takes two draws.
inline Vector4 uniformDirection(RandomFloats& random) {
    const float z = 2.0f * random.next() - 1.0f;
    const auto [sine, cosine] = fastSineAndCosine(2.0f * std::numbers::pi_v<float> * random.next());
    const float fromAxis = sqrt(Vector4(1.0f - z * z)).x();
    return {fromAxis * cosine, fromAxis * sine, z};
}

/// A point evenly distributed over a triangle. Takes two draws.
inline Vector4 uniformPointIn(Vector4 first, Vector4 second, Vector4 third, RandomFloats& random) {
    const float fromFirst = sqrt(Vector4(random.next())).x();
    const float across = random.next();
    return first * (1.0f - fromFirst) + second * ((1.0f - across) * fromFirst) +
           third * (across * fromFirst);
}

/// Orthonormal, right-handed axes: x is a tangent, y the bitangent and z the given unit normal.
inline AffineTransform::Basis frameAround(Vector4 normal) {
    const float x = normal.x(), y = normal.y(), z = normal.z();
    const Vector4 tangent = normalize(x * x < y * y ? Vector4(0.0f, z, -y) : Vector4(-z, 0.0f, x));
    return {tangent, cross(normal, tangent), normal};
}

} // namespace qeva::math
