/*
 * Checks that rotating the spherical-harmonic channels of a field gives the same channels as
 * encoding the rotated direction from scratch. A random pose supplies the listener's axes and a
 * direction in the listener's frame; shRotationMatrix converts the axes, get fills the blocks from
 * the result, and apply maps one set of channels to another. The blocks must be filled before
 * apply reads them. Other cases pin the sense of the rotation, and hold the banded and many-sample
 * paths to the exact bits of plain scalar sums.
 */
#include "math/SphericalHarmonicsRotation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <span>
#include <vector>

#include "math/SphericalHarmonics.h"

using namespace qeva::math;

namespace {

using Matrix3 = MatrixN<float, 3, 3>;

struct Direction {
    float x, y, z;
};

// Channels are stored order by order, so the first (l + 1)² of them are also the complete field of
// any lower order l.
template <size_t L>
std::vector<float> encode(Direction d) {
    std::vector<float> field((L + 1) * (L + 1));
    SH::cartesian(L, d.x, d.y, d.z, field.data());
    return field;
}

/// A listener's axes as rows, and a direction, from unit quaternions and vectors.
struct Pose {
    Matrix3 axes;
    Direction source;

    explicit Pose(std::mt19937& random) {
        std::normal_distribution<float> normal;
        // Normal draws have no preferred direction, so scaling them to length 1 spreads the
        // rotations and the sources evenly. Here length holds the sum of squares; the root is
        // taken in the division.
        float q[4], length = 0;
        for (float& c : q) c = normal(random), length += c * c;
        for (float& c : q) c /= std::sqrt(length);
        const auto [w, x, y, z] = q;
        axes = {{1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y),
                 2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x),
                 2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)}};
        // Draws within braces are made from left to right, so x, y and z take them in a fixed
        // order.
        source = {normal(random), normal(random), normal(random)};
        const float distance = std::hypot(source.x, source.y, source.z);
        source = {source.x / distance, source.y / distance, source.z / distance};
    }

    // Adds up the listener's axes, each weighted by the source's coordinate along it: x times the
    // first row, y times the second, z times the third. This applies the transpose of axes, which
    // leads from the listener's frame to the world's.
    Direction sourceInWorld() const {
        const auto [x, y, z] = source;
        return {axes[0] * x + axes[3] * y + axes[6] * z, axes[1] * x + axes[4] * y + axes[7] * z,
                axes[2] * x + axes[5] * y + axes[8] * z};
    }
};

TEST(SphericalHarmonicsRotation, TurnsAFieldWithTheListenerAtEveryOrder) {
    std::mt19937 random(3);
    for (int i = 0; i < 100; ++i) {
        const Pose pose(random);
        const std::vector<float> field = encode<19>(pose.source);
        const std::vector<float> expected = encode<19>(pose.sourceInWorld());
        // Each order reads only its own leading channels of the order 19 field, so one encoding
        // serves all of them.
        for (size_t order = 0; order <= 19; ++order) {
            const size_t count = (order + 1) * (order + 1);
            std::vector<float> rotated(count);
            SHRotation(order, shRotationMatrix(pose.axes))
                .apply(field.data(), rotated.data(), 1, 1);
            for (size_t k = 0; k < count; ++k)
                ASSERT_NEAR(rotated[k], expected[k], 1e-4) << "order " << order << ", " << k;
        }
    }
}

TEST(SphericalHarmonicsRotation, ARolledListenerHearsItsRightOnTheRight) {
    const float c = std::cos(std::numbers::pi_v<float> / 6), s = 0.5f;
    // The listener's right is (cos 30°, sin 30°, 0) in the world, so the ear pattern encoded
    // towards (1, 0, 0) should end up pointing there.
    const Matrix3 axes{{c, s, 0, -s, c, 0, 0, 0, 1}}; // right, up, back
    const std::vector<float> rightEar = encode<3>({1, 0, 0});
    SHRotationOrder<float, 3> rotation;
    rotation.get(shRotationMatrix(axes), rotation.blocks);
    float rolledEar[16];
    rotation.apply(rightEar.data(), rolledEar);
    const auto hears = [&](Direction source) {
        const std::vector<float> sound = encode<3>(source);
        return std::inner_product(sound.begin(), sound.end(), rolledEar, 0.0f);
    };
    // Harmonics up to order L, multiplied with themselves at one direction and summed, give (L +
    // 1)² / 4π, here 16 / 4π ≈ 1.27. It is the largest response the pattern can have to a single
    // direction.
    const float straightIntoTheEar = 16 / (4 * std::numbers::pi_v<float>);
    EXPECT_NEAR(hears({c, s, 0}), straightIntoTheEar, 1e-5);
    // This source is 60° away from the ear, where the sum is about −0.09. Were the roll applied
    // the wrong way round, the two sources would swap their results.
    EXPECT_LT(hears({c, -s, 0}), 0.3f * straightIntoTheEar);
}

/// Without shRotationMatrix the blocks turn harmonics that have no Condon–Shortley phase: ours turn
/// the other way about a horizontal axis.
TEST(SphericalHarmonicsRotation, BlocksFollowTheMatrixAsItIs) {
    SHRotationOrder<float, 2> rotation;
    rotation.get({{0, -1, 0, 1, 0, 0, 0, 0, 1}}, rotation.blocks);
    // Order 1 holds its channels as y, z, x, and entry i · 3 + j carries input i to output j. A
    // quarter turn about z sends x to y, the 1 at index 6, and y to −x, the −1 at index 2.
    const float aboutZ[] = {0, 0, -1, 0, 1, 0, 1, 0, 0};
    EXPECT_TRUE(std::ranges::equal(aboutZ, std::span(rotation.blocks).first(9)));

    rotation.get({{1, 0, 0, 0, 0, -1, 0, 1, 0}}, rotation.blocks);
    float rotated[9];
    // The matrix itself takes +y to +z. The phase flips the sign of the y channel but not of z, so
    // these harmonics arrive at −z instead.
    rotation.apply(encode<2>({0, 1, 0}).data(), rotated);
    for (size_t k = 0; k < 9; ++k) EXPECT_NEAR(rotated[k], encode<2>({0, 0, -1})[k], 1e-6) << k;
}

// Lets the same test body read plain floats, which count as one band, and vectors of bands.
float& lane(float& value, size_t) { return value; }
template <size_t Bands>
float& lane(SIMDArray<float, Bands>& value, size_t band) {
    return value[band];
}

/// Each band of a rotated vector is the serial sum over the scalar blocks, to the last bit.
template <typename V, size_t L>
void expectSerialSums(size_t bands) {
    std::mt19937 random(4);
    std::normal_distribution<float> normal;
    const Matrix3 matrix = shRotationMatrix(Pose(random).axes);
    // Scalar blocks made from the same matrix are the reference for the blocks of V.
    SHRotationOrder<float, L> numbers;
    SHRotationOrder<V, L> rotation;
    numbers.get(matrix, numbers.blocks);
    rotation.get(matrix, rotation.blocks);

    V in[(L + 1) * (L + 1)], out[(L + 1) * (L + 1)];
    for (V& value : in)
        for (size_t b = 0; b < bands; ++b) lane(value, b) = normal(random);
    rotation.apply(in, out);
    for (size_t b = 0; b < bands; ++b) {
        // Order 0 has no direction and passes through unchanged; the blocks start at order 1.
        EXPECT_EQ(lane(out[0], b), lane(in[0], b));
        for (size_t l = 1; l <= L; ++l)
            for (size_t j = 0; j <= 2 * l; ++j) {
                // Output j of order l takes every (2l + 1)-th entry from j onwards. The sum starts
                // with the first product and adds the rest by rising i, since another order of
                // additions could round differently.
                const float* column = numbers.blocks + shRotationOffset(l) + j;
                float sum = column[0] * lane(in[l * l], b);
                for (size_t i = 1; i <= 2 * l; ++i)
                    sum += column[i * (2 * l + 1)] * lane(in[l * l + i], b);
                ASSERT_EQ(lane(out[l * l + j], b), sum) << l << ' ' << j << ' ' << b;
            }
    }
}

TEST(SphericalHarmonicsRotation, RotatesEachBandAlike) {
    expectSerialSums<float, 2>(1);
    expectSerialSums<float, 5>(1);
    expectSerialSums<SIMDArray<float, 4>, 3>(4);
    expectSerialSums<SIMDArray<float, 8>, 4>(8);
    expectSerialSums<SIMDArray<float, 12>, 5>(12);
}

TEST(SphericalHarmonicsRotation, RotatesEachSampleAlikeAndWritesNothingElse) {
    std::mt19937 random(5);
    std::normal_distribution<float> normal;
    SHRotationOrder<float, 3> rotation;
    rotation.get(shRotationMatrix(Pose(random).axes), rotation.blocks);
    // The counts include none, one, and those on either side of 16, so that whole groups of
    // samples and leftovers are both met.
    for (const size_t n : {0, 1, 15, 16, 17, 70}) {
        // Channel k starts at k · stride. The three samples past n in each channel must keep the 7
        // they were filled with.
        const size_t stride = n + 3;
        std::vector<float> in(16 * stride), out(16 * stride, 7.0f);
        for (float& sample : in) sample = normal(random);
        rotation.apply(in.data(), out.data(), n, stride);
        for (size_t s = 0; s < stride; ++s) {
            float one[16], expected[16];
            for (size_t k = 0; k < 16; ++k) one[k] = in[k * stride + s];
            rotation.apply(one, expected);
            for (size_t k = 0; k < 16; ++k)
                ASSERT_EQ(out[k * stride + s], s < n ? expected[k] : 7.0f) << n << ' ' << s;
        }
    }
}

} // namespace
