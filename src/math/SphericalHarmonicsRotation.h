#pragma once

#include <type_traits>

#include "math/AffineTransform.h"
#include "math/MatrixN.h"
#include "math/SIMDArray.h"
#include "platform/PODArray.h"

/// Rotations of ambisonic sound fields and HRTFs that are held as spherical-harmonic channels.
/// Orders don't mix, and order 0 stays as it is.

namespace qeva::math {

/// The matrix that turns a field with a listener's head, for the rotations below. Row r of `axes`
/// is the listener's axis r: what points to (x, y, z) in the listener's frame will point to
/// x × axis 0 + y × axis 1 + z × axis 2.
///
/// The axes themselves won't do. The rotations are those of harmonics without the Condon–Shortley
/// phase, which ours carry: a listener who rolls or looks up would hear sound from a wrong side.
MatrixN<float, 3, 3> shRotationMatrix(const MatrixN<float, 3, 3>& axes);
inline MatrixN<float, 3, 3> shRotationMatrix(const AffineTransform::Basis& axes) {
    const Vector4 x = axes.x, y = axes.y, z = axes.z;
    return shRotationMatrix(
        MatrixN<float, 3, 3>{{x.x(), x.y(), x.z(), y.x(), y.y(), y.z(), z.x(), z.y(), z.z()}});
}

/// Where the block of an order begins in the blocks of a rotation.
constexpr size_t shRotationOffset(size_t order) {
    return order * (2 * order - 1) * (2 * order + 1) / 3 - 1;
}

/// A rotation of orders 0 to L, for L = 1 to 5. `V` is what a channel holds: a number, or a vector
/// of 4, 8 or 12 bands, which all turn alike.
template <typename V, size_t L>
struct SHRotationOrder {
    /// The blocks of orders 1 to L, back to back. Block l has a row for each input channel and a
    /// column for each output channel of order l, 2l + 1 of either.
    V blocks[shRotationOffset(L + 1)];

    /// Writes the blocks for a rotation matrix.
    static void get(const MatrixN<float, 3, 3>& matrix, V* blocks);

    /// Rotates one value for each channel. `in` and `out` must not overlap.
    void apply(const V* in, V* out) const;

    /// Rotates n samples for each channel. Channels stand `stride` floats apart, in `in` as in
    /// `out`, which must not overlap.
    void apply(const float* in, float* out, size_t n,
               size_t stride) const requires std::is_same_v<V, float>;
};

/// A rotation of an order that is known only at run time, up to `maxOrder`.
class SHRotation {
public:
    static constexpr size_t maxOrder = 19;

    SHRotation(size_t order, const MatrixN<float, 3, 3>& matrix);

    /// Allocates nothing.
    void setMatrix(const MatrixN<float, 3, 3>& matrix);

    /// As SHRotationOrder::apply.
    void apply(const float* in, float* out, size_t n, size_t stride) const;

private:
    size_t order_;
    PODArray<float> blocks_;
};

} // namespace qeva::math
