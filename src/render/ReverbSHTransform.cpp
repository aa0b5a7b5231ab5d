/*
 * Turns a gain that varies with direction into a matrix between spherical harmonics, for several
 * frequency bands at once. `update` must run first: it tabulates each harmonic at the points of a
 * spherical design. `computeDirectivityMatrix` only reads that table: it evaluates the gain at
 * each point, then sums gain × harmonic × harmonic over the points for each pair of harmonics. A
 * new order changes channelCount(), and with it the size that callers must give `directivity` and
 * `matrix`.
 */
#include "render/ReverbSHTransform.h"

#include <numbers>

#include "dsp/BandsAndOrder.h"
#include "math/SHTDesign.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

// Bounds the arrays on the stack below, so that computing a matrix needs no allocation. No order
// given to `update` may select a design with more points.
constexpr size_t maxDirections = math::shTDesignCounts[highestSHOrder];

} // namespace

void ReverbSHTransform::update(size_t order) {
    const math::Vector<float, 3>* points;
    size_t count;
    // The order indexes the table unchecked.
    math::shTDesignGetOrderFunctions[order](points, count);

    // Each direction fills one column here, because its harmonics are evaluated together. The
    // transpose then puts all samples of one harmonic side by side, as the inner sums read them.
    math::Matrix<float> harmonics(math::shChannelCount(order), count);
    for (size_t k = 0; k < count; ++k) {
        const auto [x, y, z] = points[k].elements;
        SH::cartesian(int(order), x, y, z, harmonics.column(k));
    }
    sampleBasis_ = harmonics.transpose();
}

template <size_t Bands>
void ReverbSHTransform::computeDirectivityMatrix(const math::SIMDArray<float, Bands>& bandGain,
                                                 const math::SIMDArray<float, Bands>* directivity,
                                                 math::SIMDArray<float, Bands>* matrix) const {
    using BandVector = math::SIMDArray<float, Bands>;
    const size_t channels = channelCount(), directions = sampleBasis_.rows();
    // So weighted, the samples of a harmonic also turn them back into it.
    const BandVector weight = bandGain * (4 * std::numbers::pi_v<float> / float(directions));

    // The sums below start from default-constructed vectors, which must therefore be zero.
    BandVector gains[maxDirections];
    for (size_t n = 0; n < channels; ++n)
        for (size_t k = 0; k < directions; ++k)
            gains[k] += directivity[n] * weight * sampleBasis_(k, n);

    for (size_t c = 0; c < channels; ++c) {
        // Multiplying by harmonic c once per row leaves a single product per sample in the loop
        // over m.
        BandVector weighted[maxDirections];
        for (size_t k = 0; k < directions; ++k) weighted[k] = gains[k] * sampleBasis_(k, c);

        // Swapping c and m changes nothing in the sum, so half the matrix is enough: with 4
        // channels, 10 sums fill 16 elements.
        for (size_t m = 0; m <= c; ++m) {
            // Two sums, so that an addition need not wait for the last one. All counts are even.
            const float* samples = sampleBasis_.column(m);
            BandVector even, odd;
            for (size_t k = 0; k < directions; k += 2) {
                even += weighted[k] * samples[k];
                odd += weighted[k + 1] * samples[k + 1];
            }
            matrix[c * channels + m] = matrix[m * channels + c] = even + odd;
        }
    }
}

template void ReverbSHTransform::computeDirectivityMatrix(const math::SIMDArray<float, 4>&,
                                                          const math::SIMDArray<float, 4>*,
                                                          math::SIMDArray<float, 4>*) const;
template void ReverbSHTransform::computeDirectivityMatrix(const math::SIMDArray<float, 8>&,
                                                          const math::SIMDArray<float, 8>*,
                                                          math::SIMDArray<float, 8>*) const;
template void ReverbSHTransform::computeDirectivityMatrix(const math::SIMDArray<float, 12>&,
                                                          const math::SIMDArray<float, 12>*,
                                                          math::SIMDArray<float, 12>*) const;

} // namespace qeva
