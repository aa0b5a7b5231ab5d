/*
 * Rotates spherical-harmonic channels with one square block of weights for each order from 1 up;
 * order 0 is copied, as rotation leaves it alone. The block of order 1 is the 3 × 3 matrix with
 * its axes reordered, and each higher one is computed from it and the block just below. The blocks
 * stand back to back and must be filled before anything is applied. Applying them works on one
 * value per channel, or on runs of samples in tiles of 16.
 */
#include "math/SphericalHarmonicsRotation.h"

#include <cmath>

namespace qeva::math {

namespace {

/// Fills the block of order l ≥ 2 from those of orders 1 and l − 1, by the recurrence of Ivanic and
/// Ruedenberg (1996, corrected 1998). P, U, V, W and their weights are named as there; n is the
/// input channel, m the output channel.
void fillBlock(int l, const float* order1, const float* previous, float* block) {
    constexpr int maxOrder = SHRotation::maxOrder;
    const int side = 2 * l + 1, previousSide = 2 * l - 1;
    const float* lowest = previous;
    const float* highest = previous + (previousSide - 1) * previousSide;

    // P of i = −1, 0, 1 by output channel of order l − 1; 0 beyond the channels that it has.
    float P[3][2 * maxOrder + 3] = {};
    // These point at output channel 0 in the middle of each row, so that negative channels can be
    // indexed. For m = l the sums below read channel l + 1, which is never written and stays 0.
    const float* below = P[0] + maxOrder + 1;
    const float* middle = P[1] + maxOrder + 1;
    const float* above = P[2] + maxOrder + 1;

    for (int distance = 0; distance <= l; ++distance) {
        // The weights are the same for ±n and for ±m.
        const int divisor = distance == l ? 2 * l * (2 * l - 1) : l * l - distance * distance;
        // For l = 2 the divisor is 4, 3 and 12 at distances 0, 1 and 2; l² − n² alone would be 0
        // at the last.
        const float scale = 1.0f / float(divisor);
        // w[0] stays unset, since row[0] has no W term.
        float u[maxOrder + 1], v[maxOrder + 1], w[maxOrder + 1];
        u[0] = std::sqrt(float(l * l) * scale);
        v[0] = -0.5f * std::sqrt(float(2 * l * (l - 1)) * scale);
        for (int m = 1; m <= l; ++m) {
            u[m] = std::sqrt(float(l * l - m * m) * scale);
            v[m] = 0.5f * std::sqrt(float((m + l - 1) * (m + l)) * scale);
            w[m] = m < l ? -0.5f * std::sqrt(scale * float(l - m - 1) * float(l - m)) : 0.0f;
        }

        for (const int n : {-distance, distance}) {
            for (int i = 0; i < 3; ++i) {
                // The rows of the order 1 block are the inputs y, z and x; column i is output
                // channel i − 1.
                const float y = order1[i], z = order1[3 + i], x = order1[6 + i];
                const float* same = previous + (n + l - 1) * previousSide;
                // Shifted so that a = 0 lands on the lowest output channel of order l − 1, which
                // is −(l − 1).
                float* p = P[i] + maxOrder + 1 - (l - 1);
                // Order l − 1 has no row for n = ±l, so these two mix its outermost rows by x and
                // y. Only for the n between them is there a row to scale by z.
                for (int a = 0; a < previousSide; ++a)
                    p[a] = n == l    ? x * highest[a] - y * lowest[a]
                           : n == -l ? x * lowest[a] + y * highest[a]
                                     : z * same[a];
            }

            float* row = block + (n + l) * side + l;
            row[0] = u[0] * middle[0] + v[0] * (above[1] + below[-1]);
            for (int m = 1; m <= l; ++m) {
                // At m = 1 both terms of V would refer to channel 0, so one is dropped and the
                // other weighs √2.
                const float a = m == 1 ? std::sqrt(2.0f) : 1.0f, b = m == 1 ? 0.0f : 1.0f;
                const float V = above[m - 1] * a - below[1 - m] * b;
                const float W = above[m + 1] + below[-m - 1];
                row[m] = u[m] * middle[m] + v[m] * V + w[m] * W;

                const float mirroredV = above[1 - m] * b + below[m - 1] * a;
                const float mirroredW = above[-m - 1] - below[m + 1];
                row[-m] = u[m] * middle[-m] + v[m] * mirroredV + w[m] * mirroredW;
            }
        }
    }
}

void fillBlocks(size_t order, const MatrixN<float, 3, 3>& matrix, float* blocks) {
    if (order == 0) return;
    // The channels of order 1 stand in the order y, z, x.
    constexpr size_t axes[] = {1, 2, 0};
    // The matrix has outputs as rows and inputs as columns, the blocks the reverse. For n = 0 (y)
    // and m = 2 (x), blocks[2] takes matrix[1], the share of input y in output x.
    for (size_t n = 0; n < 3; ++n)
        for (size_t m = 0; m < 3; ++m) blocks[3 * n + m] = matrix[3 * axes[m] + axes[n]];
    // Upwards, because each block is computed from the finished one before it.
    for (size_t l = 2; l <= order; ++l)
        fillBlock(int(l), blocks, blocks + shRotationOffset(l - 1), blocks + shRotationOffset(l));
}

/// Writes each channel j as the sum of block[i][j] × channel i over its order, in the order of i.
template <typename V, typename Read, typename Write>
[[gnu::always_inline]] inline void rotate(size_t order, const V* blocks, Read read, Write write) {
    // The output must not overlap the input: each channel is written at once, while the later sums
    // of its order still read all the old ones.
    write(0, read(0));
    for (size_t l = 1; l <= order; ++l) {
        const size_t first = l * l, side = 2 * l + 1;
        const V* block = blocks + shRotationOffset(l);
        for (size_t j = 0; j < side; ++j) {
            auto sum = block[j] * read(first);
            for (size_t i = 1; i < side; ++i) sum = sum + block[i * side + j] * read(first + i);
            write(first + j, sum);
        }
    }
}

void rotateSamples(size_t order, const float* blocks, const float* in, float* out, size_t n,
                   size_t stride) {
    // A tile of samples stays in registers for a whole sum.
    using Tile = SIMDArray<float, 16>;
    const auto rotateTile = [=](size_t start) {
        const auto read = [=](size_t channel) {
            Tile tile;
            const float* samples = in + channel * stride + start;
            for (Vector4& group : tile.groups) {
                group = Vector4::loadUnaligned(samples);
                samples += 4;
            }
            return tile;
        };
        const auto write = [=](size_t channel, const Tile& tile) {
            float* samples = out + channel * stride + start;
            for (const Vector4& group : tile.groups) {
                group.storeUnaligned(samples);
                samples += 4;
            }
        };
        rotate(order, blocks, read, write);
    };

    if (n >= Tile::size()) {
        // The strict comparison leaves the last tile to the call below, even when n is a multiple
        // of 16. For n = 40 the tiles start at 0, 16 and 24; for n = 32 at 0 and 16.
        for (size_t s = 0; s + Tile::size() < n; s += Tile::size()) rotateTile(s);
        // Where this one overlaps the one before it, it writes the same values again.
        rotateTile(n - Tile::size());
    } else {
        for (size_t s = 0; s < n; ++s) {
            const auto read = [=](size_t channel) { return in[channel * stride + s]; };
            const auto write = [=](size_t channel, float x) { out[channel * stride + s] = x; };
            rotate(order, blocks, read, write);
        }
    }
}

} // namespace

// The transpose of axes with z mirrored on both sides: entries with exactly one index on z change
// sign, while m[8] would change twice and so keeps its own. For a rotation this yields the inverse
// rotation, seen in coordinates whose z points the other way.
MatrixN<float, 3, 3> shRotationMatrix(const MatrixN<float, 3, 3>& axes) {
    const auto& m = axes;
    return {{m[0], m[3], -m[6], m[1], m[4], -m[7], -m[2], -m[5], m[8]}};
}

template <typename V, size_t L>
void SHRotationOrder<V, L>::get(const MatrixN<float, 3, 3>& matrix, V* blocks) {
    float numbers[shRotationOffset(L + 1)];
    fillBlocks(L, matrix, numbers);
    // Computed once as floats, then spread over all bands of V, so that every band turns alike.
    for (const float number : numbers) *blocks++ = number;
}

template <typename V, size_t L>
void SHRotationOrder<V, L>::apply(const V* in, V* out) const {
    const auto read = [=](size_t channel) { return in[channel]; };
    const auto write = [=](size_t channel, const V& value) { out[channel] = value; };
    rotate(L, blocks, read, write);
}

template <typename V, size_t L>
void SHRotationOrder<V, L>::apply(const float* in, float* out, size_t n,
                                  size_t stride) const requires std::is_same_v<V, float> {
    rotateSamples(L, blocks, in, out, n, stride);
}

using Bands4 = SIMDArray<float, 4>;
using Bands8 = SIMDArray<float, 8>;
using Bands12 = SIMDArray<float, 12>;
// The templates are defined in this source file, so only these orders and value types can be
// linked. The overload for samples exists for float alone: instantiation passes over members whose
// constraint fails.
#define INSTANTIATE(L)                          \
    template struct SHRotationOrder<float, L>;  \
    template struct SHRotationOrder<Bands4, L>; \
    template struct SHRotationOrder<Bands8, L>; \
    template struct SHRotationOrder<Bands12, L>;
INSTANTIATE(1)
INSTANTIATE(2)
INSTANTIATE(3)
INSTANTIATE(4)
INSTANTIATE(5)
#undef INSTANTIATE

SHRotation::SHRotation(size_t order, const MatrixN<float, 3, 3>& matrix) : order_(order) {
    // Before setMatrix, which writes through the bare pointer and doesn't resize. The order must
    // not exceed maxOrder, for which the local arrays of fillBlock are sized.
    blocks_.resize(shRotationOffset(order + 1));
    setMatrix(matrix);
}

void SHRotation::setMatrix(const MatrixN<float, 3, 3>& matrix) {
    fillBlocks(order_, matrix, blocks_.data());
}

void SHRotation::apply(const float* in, float* out, size_t n, size_t stride) const {
    rotateSamples(order_, blocks_.data(), in, out, n, stride);
}

} // namespace qeva::math
