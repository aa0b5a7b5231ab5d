/*
 * Reduces a source's power and attenuation settings to one amplitude factor. The distance law is
 * evaluated first, then multiplied by √(1 + d²) to cancel the falloff that traced sound already
 * carries.
 */
#include "render/SourceGain.h"

#include <algorithm>
#include <cmath>

#include "scene/PropagationTransducer.h"

namespace qeva {

namespace {

float attenuation(const PropagationSource& source, float distanceMetres, float metresPerUnit) {
    const float near = metresPerUnit * source.rangeMin, far = metresPerUnit * source.rangeMax;
    // Counted from the near limit, so anything closer gets full gain. With limits of 1 m and 11 m,
    // a distance of 6 m gives x = 5, t = 0.5 and a window of 0.9375² ≈ 0.88, which the inverse law
    // divides by 6.
    const float x = std::min(std::max(distanceMetres, near), far) - near;
    if (source.attenuationMode == qevAudioSourceAttenuation_Curve && source.attenuationCurve)
        return source.attenuationCurve(source.rangeMin, source.rangeMax, x / metresPerUnit);

    // Stays near 1 for most of the range, and comes to rest at 0 at its end.
    const float t = near < far ? x / (far - near) : 0.0f;
    const float edge = 1.0f - (t * t) * (t * t), window = edge * edge;
    // Curve mode without a curve ends up in the default case.
    switch (source.attenuationMode) {
        case qevAudioSourceAttenuation_None:
            return window;
        case qevAudioSourceAttenuation_Inverse:
            return window / (x + 1.0f);
        case qevAudioSourceAttenuation_InverseSquared:
            return window / (x * x + 1.0f);
        default:
            return window / std::sqrt(x * x + 1.0f);
    }
}

} // namespace

float sourceGain(const PropagationSource& source, float distanceMetres, float metresPerUnit) {
    return std::sqrt(source.soundPower) * attenuation(source, distanceMetres, metresPerUnit) *
           std::sqrt(distanceMetres * distanceMetres + 1.0f);
}

} // namespace qeva
