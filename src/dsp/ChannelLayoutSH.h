#pragma once

#include "math/AffineTransform.h"
#include "platform/PODArray.h"

namespace qeva {

/// An ambisonic decoding matrix, which says how a sound field is played on the channels of a
/// layout: the signal of a channel is the sum of its row's coefficients × the channels of the
/// field.
struct ChannelLayoutSH {
    /// Sets the size and the order. A smaller order keeps the coefficients that it shares.
    void resize(size_t channelCount, size_t newOrder) {
        order = newOrder;
        coefficients.resize(channelCount, (fieldChannelCount() + 3) / 4 * 4);
    }

    /// Turns the layout with a listener's head: a loudspeaker at (x, y, z) comes to stand at that
    /// much of each of the three axes, which are orthonormal. The output is another object; it has
    /// this order or `maxOrder`, whichever is lower, and at most 5.
    void rotate(const math::AffineTransform::Basis& axes, size_t maxOrder,
                ChannelLayoutSH& output) const;

    size_t channelCount() const { return coefficients.extent(0); }
    size_t fieldChannelCount() const { return (order + 1) * (order + 1); }

    /// A row for each channel of the layout. Zeros fill it up to a multiple of 4.
    PODArray<float, 2, size_t, AlignedAllocator<16>> coefficients;
    size_t order = 0;
};

} // namespace qeva
