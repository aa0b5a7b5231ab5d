#include "render/ReverbSHTransform.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using qeva::ReverbSHTransform;
using qeva::math::SIMDArray;

constexpr float y0 = 0.2820948f, y1 = 0.48860252f; // the harmonics of orders 0 and 1 on their axes

template <size_t Bands>
void expectAnEvenFieldToKeepItsShape(size_t order) {
    using BandVector = SIMDArray<float, Bands>;
    ReverbSHTransform transform;
    transform.update(order);
    const size_t channels = transform.channelCount();
    ASSERT_EQ(channels, (order + 1) * (order + 1));

    BandVector gain;
    for (size_t b = 0; b < Bands; ++b) gain[b] = float(b);
    std::vector<BandVector> directivity(channels), matrix(channels * channels, BandVector(-1.0f));
    directivity[0] = 1.0f;
    transform.computeDirectivityMatrix(gain, directivity.data(), matrix.data());
    for (size_t i = 0; i < matrix.size(); ++i)
        for (size_t b = 0; b < Bands; ++b)
            EXPECT_NEAR(matrix[i][b], i % (channels + 1) == 0 ? y0 * gain[b] : 0, 1e-5)
                << "order " << order << ", element " << i << ", band " << b;
}

TEST(ReverbSHTransform, OnlyScalesAFieldThatArrivesFromEverywhere) {
    for (size_t order = 0; order <= 5; ++order) {
        expectAnEvenFieldToKeepItsShape<4>(order);
        expectAnEvenFieldToKeepItsShape<8>(order);
        expectAnEvenFieldToKeepItsShape<12>(order);
    }
}

/// In the six directions ±x, ±y, ±z the pattern of an arrival from +x is 0.318310, −0.159155 and
/// four times 0.079577. Weighted by 4π ÷ 6 × the products of the harmonics there, that gives:
TEST(ReverbSHTransform, TurnsTheFieldTowardsWhereItArrivesFrom) {
    ReverbSHTransform transform;
    transform.update(1);
    const SIMDArray<float, 4> directivity[] = {y0, 0.0f, 0.0f, -y1};
    SIMDArray<float, 4> matrix[16];
    transform.computeDirectivityMatrix<4>(2.0f, directivity, matrix);
    for (size_t i = 0; i < 16; ++i) {
        const float expected = i % 5 == 0 ? 0.07957748f : i == 3 || i == 12 ? -0.13783222f : 0;
        EXPECT_NEAR(matrix[i][3], 2 * expected, 1e-6) << i;
    }
}

} // namespace
