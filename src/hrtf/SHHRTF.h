#pragma once

#include "hrtf/HRTF.h"
#include "math/AffineTransform.h"

namespace qeva {

/// An HRTF in the form in which the engine decodes ambisonics to binaural: the outermost shell of a
/// set in spherical harmonics up to order 5, each a spectrum for each ear.
///
/// The spectra can be split into the engine's frequency bands, so that one multiplication filters
/// every band of a field with its own gain.
class SHHRTF {
public:
    static constexpr size_t maxOrder = 5;

    /// Both take the order asked for, up to `maxOrder`, whatever the set has: orders that it lacks
    /// are silent. False when the set can't be converted, and then nothing changes.
    bool initializeBroadband(const HRTF&, size_t length, float sampleRate, size_t order);
    /// For up to 12 bands, rounded up to 4, 8 or 12. `bandSpectra` has the spectrum of each band's
    /// filter, divided by its length, in the layout of `coefficients()`.
    bool initializeMultiband(const HRTF&, size_t length, float sampleRate, size_t order,
                             size_t bandCount, const void* bandSpectra);

    /// Turns the HRTF with a listener's head. What the output hears from a direction is what this
    /// one hears from its x, y and z components along the three axes. The output is another object.
    void rotate(const math::AffineTransform::Basis& axes, SHHRTF& output) const;

    /// (order + 1)² harmonics, each a plane of `planeSize()` floats, each an equal share for every
    /// channel.
    ///
    /// Without bands, that is a packed spectrum as in `HRTF::Domain::Spectrum`, divided by its
    /// length. With bands, it is length / 2 bins, each with the real parts of all bands and then
    /// the imaginary parts; in bin 0 these are the silent bin 0 and the real bin length / 2.
    const float* coefficients() const { return coefficients_.data(); }
    size_t planeSize() const {
        return channelCount_ * (bandCount_ == 1 ? length_ : length_ / 2 * 2 * bandCount_);
    }

    size_t order() const { return order_; }
    size_t channelCount() const { return channelCount_; } ///< 0 until initialised
    size_t length() const { return length_; }             ///< with bands, a power of two
    size_t bandCount() const { return bandCount_; }       ///< 1 without bands

private:
    void copyBroadband(const HRTF& harmonics, size_t order);
    template <size_t Bands>
    void copyMultiband(const HRTF& harmonics, size_t order, const void* bandSpectra);
    void setFormat(size_t order, size_t channelCount, size_t length, size_t bandCount);

    PODArray<float, 1, size_t, AlignedAllocator<16>> coefficients_;
    size_t order_ = 0;
    size_t channelCount_ = 0;
    size_t length_ = 0;
    size_t bandCount_ = 1;
};

} // namespace qeva
