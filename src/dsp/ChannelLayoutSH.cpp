/*
 * Builds the matrix that plays an ambisonic field on a layout, and turns such a matrix with the
 * listener's head. An ambisonic layout passes field channels straight through. For loudspeakers,
 * the panning gains are sampled all over the sphere and projected onto the harmonics, one order
 * after the other, until a further order hardly helps. This uses panDirection, so updatePanning
 * has to come first.
 */
#include "dsp/ChannelLayoutSH.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "dsp/ChannelLayout.h"
#include "math/SHTDesign.h"
#include "math/SphericalHarmonics.h"
#include "math/SphericalHarmonicsRotation.h"

namespace qeva {

namespace {

template <size_t Order>
void rotateRows(const math::MatrixN<float, 3, 3>& matrix, const ChannelLayoutSH& input,
                ChannelLayoutSH& output) {
    // Order 0 sounds the same from everywhere, so turning leaves its single coefficient as it is.
    if constexpr (Order == 0) {
        for (size_t c = 0; c < input.channelCount(); ++c)
            *output.coefficients.row(c) = *input.coefficients.row(c);
    } else {
        math::SHRotationOrder<float, Order> rotation;
        // Computed once, then applied to each channel's row.
        rotation.get(matrix, rotation.blocks);
        for (size_t c = 0; c < input.channelCount(); ++c)
            rotation.apply(input.coefficients.row(c), output.coefficients.row(c));
    }
}

// Indexed by order. The limit in ChannelLayoutSH::rotate comes from the length of this table, so
// the index stays inside it.
constexpr decltype(&rotateRows<0>) rotateFunctions[] = {
    rotateRows<0>, rotateRows<1>, rotateRows<2>, rotateRows<3>, rotateRows<4>, rotateRows<5>};

} // namespace

void ChannelLayoutSH::rotate(const math::AffineTransform::Basis& axes, size_t maxOrder,
                             ChannelLayoutSH& output) const {
    output.resize(channelCount(), std::min({order, maxOrder, std::size(rotateFunctions) - 1}));
    // Clears the padding as well: order 2 has 9 coefficients in a row of 12.
    std::fill_n(output.coefficients.data(), output.coefficients.size(), 0.0f);
    rotateFunctions[output.order](math::shRotationMatrix(axes), *this, output);
}

bool ChannelLayout::convertToSH(size_t maxOrder, ChannelLayoutSH& result) const {
    const size_t count = channels_.size();
    if (type_ != Type::SphericalHarmonics && !panning_) return false;

    result.resize(count, maxOrder);
    std::fill_n(result.coefficients.data(), result.coefficients.size(), 0.0f);
    if (type_ == Type::SphericalHarmonics) {
        // Each channel takes the field channel of the same number. With 9 channels and a maximum
        // order of 1, rows 0 to 3 get a 1 and the others stay silent.
        for (size_t c = 0; c < std::min(count, result.fieldChannelCount()); ++c)
            result.coefficients.row(c)[c] = 1;
        return true;
    }

    // The gain of a channel is a function on the sphere. Its coefficients are its mean products
    // with the harmonics, taken over evenly spread directions.
    const auto& points = math::SHOrderTDesign<float, 10>::POINTS;
    // The sphere's area, 4π, shared equally among the sample directions.
    const float weight = 4 * std::numbers::pi_v<float> / float(points.size());
    PODArray<float, 2> gains, harmonics;
    gains.resize(points.size(), count);
    harmonics.resize(points.size(), result.fieldChannelCount());
    for (size_t p = 0; p < points.size(); ++p) {
        const auto [x, y, z] = points[p].elements;
        panDirection(points[p], gains.row(p));
        SH::cartesian(int(maxOrder), x, y, z, harmonics.row(p));
    }

    // Orders are added for as long as they bring the field closer to the gains.
    PODArray<float, 2> missing = gains;
    float previousError = std::numeric_limits<float>::max();
    for (size_t order = 0;; ++order) {
        // The columns of one order: order 2 has 4 to 8.
        const size_t first = order * order, end = (order + 1) * (order + 1);
        float squares = 0;
        for (size_t c = 0; c < count; ++c) {
            float* row = result.coefficients.row(c);
            for (size_t k = first; k < end; ++k) {
                for (size_t p = 0; p < points.size(); ++p)
                    row[k] += gains.row(p)[c] * harmonics.row(p)[k];
                // Must be scaled before the remainder below is computed from it.
                row[k] *= weight;
            }
            for (size_t p = 0; p < points.size(); ++p) {
                float& rest = missing.row(p)[c];
                for (size_t k = first; k < end; ++k) rest -= row[k] * harmonics.row(p)[k];
                squares += rest * rest;
            }
        }
        const float error = std::sqrt(squares / float(gains.size()));
        // An error near zero ends the loop before it can become a divisor. Otherwise an
        // improvement below 1% does: from 0.200 to 0.199 is about 0.5%. The order just computed
        // stays in the result.
        if (order == maxOrder || error < std::numeric_limits<float>::epsilon() ||
            previousError / error - 1 < 0.01f) {
            result.resize(count, order);
            return true;
        }
        previousError = error;
    }
}

} // namespace qeva
