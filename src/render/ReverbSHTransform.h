#pragma once

#include "math/Matrix.h"
#include "math/SIMDArray.h"

namespace qeva {

/// Shapes a diffuse ambisonic field after the directions from which reverberation arrives: it
/// samples the field in evenly spread directions, gives each its own gain and turns the result back
/// into spherical harmonics.
class ReverbSHTransform {
public:
    /// Chooses the directions for the harmonics of orders 0 to `order`, which is at most 5.
    void update(size_t order);

    /// (order + 1)², or 0 before the first update.
    size_t channelCount() const { return sampleBasis_.cols(); }

    /// Writes the gain from harmonic c of the field into harmonic m of the result to
    /// matrix[c × channelCount() + m], which is also the gain from m into c. The gain of a
    /// direction is `bandGain` × the pattern whose harmonics `directivity` holds.
    template <size_t Bands>
    void computeDirectivityMatrix(const math::SIMDArray<float, Bands>& bandGain,
                                  const math::SIMDArray<float, Bands>* directivity,
                                  math::SIMDArray<float, Bands>* matrix) const;

private:
    math::Matrix<float> sampleBasis_; ///< a row for each direction, a column for each harmonic
};

} // namespace qeva
