#include "math/AmbisonicCoefficients.h"

#include "math/SphericalHarmonics.h"

namespace SH {

void ambixHarmonics(int order, float x, float y, float z, float* out) {
    // ambiX has x to the front, y to the left and z up, and no Condon–Shortley phase. These axes
    // are half a turn about the vertical away from it, which cancels the phase.
    cartesian(order, z, x, y, out);
    for (int l = 0; l <= order; ++l) {
        const float gain = std::sqrt(4 * std::numbers::pi_v<float> / float(2 * l + 1));
        for (int k = l * l; k < (l + 1) * (l + 1); ++k) out[k] *= gain;
    }
}

} // namespace SH
