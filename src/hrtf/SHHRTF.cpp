/*
 * Converts a set to minimum-phase spectra in spherical harmonics, copies the outermost shell into
 * one aligned block, and turns that block with the head. Both initialisers convert into a
 * temporary and touch the members only once that has succeeded. `setFormat` comes before every
 * write to the coefficients, since it sizes them. Rotation works on whole planes whatever they
 * hold, so it serves spectra with and without bands.
 */
#include "hrtf/SHHRTF.h"

#include <algorithm>

#include "math/SIMDArray.h"
#include "math/SphericalHarmonicsRotation.h"

namespace qeva {

namespace {

// An empty result counts as failure too: without a shell, `shellCount() - 1` would wrap around in
// `copyOutermostShell`, which relies on these checks.
bool convertToHarmonics(const HRTF& hrtf, size_t length, float sampleRate, size_t order,
                        HRTF& harmonics) {
    HRTF::ThreadLocalData scratch;
    return hrtf.convertFormat(harmonics, length, sampleRate,
                              HRTF::Representation::SphericalHarmonics, HRTF::Domain::Spectrum,
                              HRTF::Phase::Minimum, {.order = order}, &scratch) &&
           harmonics.channelCount() > 0 && harmonics.shellCount() > 0 &&
           harmonics.shell(harmonics.shellCount() - 1).sampleCount > 0;
}

/// Calls copy(filter, target) for each harmonic and channel; targets have `size` floats.
template <typename Copy>
void copyOutermostShell(const HRTF& harmonics, size_t order, float* target, size_t size,
                        Copy copy) {
    const HRTF::Shell& shell = harmonics.shell(harmonics.shellCount() - 1);
    const size_t available = (shell.order() + 1) * (shell.order() + 1);
    // Harmonics are the outer loop, so that all channels of one harmonic lie together as the plane
    // that `rotate` expects. If order 3 is asked for and the shell has order 1, harmonics 0 to 3
    // are copied and 4 to 15 are zeroed.
    for (size_t j = 0; j < (order + 1) * (order + 1); ++j) {
        for (size_t channel = 0; channel < harmonics.channelCount(); ++channel) {
            if (j < available)
                copy(shell.filter(channel, j), target);
            else
                std::fill_n(target, size, 0.0f);
            target += size;
        }
    }
}

template <size_t Order>
void rotatePlanes(const math::MatrixN<float, 3, 3>& matrix, const float* in, float* out,
                  size_t planeSize) {
    // The harmonic of order 0 is the same in all directions, so turning it changes nothing.
    if constexpr (Order == 0) {
        std::copy_n(in, planeSize, out);
    } else {
        math::SHRotationOrder<float, Order> rotation;
        rotation.get(matrix, rotation.blocks);
        rotation.apply(in, out, planeSize, planeSize);
    }
}

// Indexed by `order_`, which the initialisers keep within `maxOrder`. A higher `maxOrder` needs
// more entries here, as those left out would be null pointers.
constexpr decltype(&rotatePlanes<0>) rotateFunctions[SHHRTF::maxOrder + 1] = {
    rotatePlanes<0>, rotatePlanes<1>, rotatePlanes<2>,
    rotatePlanes<3>, rotatePlanes<4>, rotatePlanes<5>};

} // namespace

bool SHHRTF::initializeBroadband(const HRTF& hrtf, size_t length, float sampleRate, size_t order) {
    HRTF harmonics;
    if (!convertToHarmonics(hrtf, length, sampleRate, order, harmonics)) return false;
    copyBroadband(harmonics, std::min(order, maxOrder));
    return true;
}

bool SHHRTF::initializeMultiband(const HRTF& hrtf, size_t length, float sampleRate, size_t order,
                                 size_t bandCount, const void* bandSpectra) {
    HRTF harmonics;
    if (bandCount > 12 || !convertToHarmonics(hrtf, length, sampleRate, order, harmonics))
        return false;
    order = std::min(order, maxOrder);
    // The rounded count also sets how `bandSpectra` is read: with 5 bands, each real or imaginary
    // part must have 8 values there, not 5.
    if (bandCount <= 4)
        copyMultiband<4>(harmonics, order, bandSpectra);
    else if (bandCount <= 8)
        copyMultiband<8>(harmonics, order, bandSpectra);
    else
        copyMultiband<12>(harmonics, order, bandSpectra);
    return true;
}

void SHHRTF::copyBroadband(const HRTF& harmonics, size_t order) {
    setFormat(order, harmonics.channelCount(), harmonics.length(), 1);
    // The division by the length is done here, whereas `copyMultiband` has none because its band
    // spectra already contain it.
    const float scale = 1.0f / float(length_);
    copyOutermostShell(harmonics, order, coefficients_.data(), length_,
                       [&](const float* filter, float* target) {
                           for (size_t k = 0; k < length_; ++k) target[k] = filter[k] * scale;
                       });
}

template <size_t Bands>
void SHHRTF::copyMultiband(const HRTF& harmonics, size_t order, const void* bandSpectra) {
    using Values = math::SIMDArray<float, Bands>;
    struct Bin {
        Values real, imaginary;
    };
    const Bin* const bands = static_cast<const Bin*>(bandSpectra);
    const size_t binCount = harmonics.fftSize() / 2;
    // The length is that of the transform, so that one channel's share of a plane is just the
    // `binCount * 2 * Bands` floats written per filter.
    setFormat(order, harmonics.channelCount(), harmonics.fftSize(), Bands);
    copyOutermostShell(harmonics, order, coefficients_.data(), binCount * 2 * Bands,
                       [&](const float* filter, float* target) {
                           Bin* const bins = reinterpret_cast<Bin*>(target);
                           for (size_t k = 0; k < binCount; ++k) {
                               const Values real = filter[2 * k], imaginary = filter[2 * k + 1];
                               // A complex product for each band, which in time convolves the
                               // ear's filter with the band's filter.
                               bins[k].real = real * bands[k].real - imaginary * bands[k].imaginary;
                               bins[k].imaginary =
                                   real * bands[k].imaginary + imaginary * bands[k].real;
                           }
                           // Bin 0 packs two real values, for bin 0 and bin length / 2, which the
                           // complex product above has wrongly mixed. It is overwritten: with
                           // `filter[1]` = 2 and a band value of 0.5, the pair becomes 0 and 1.
                           if (binCount > 0)
                               bins[0] = {0.0f, Values(filter[1]) * bands[0].imaginary};
                       });
}

void SHHRTF::rotate(const math::AffineTransform::Basis& axes, SHHRTF& output) const {
    // Before initialisation the order is 0 and a plane has no floats, so the call below copies
    // nothing.
    output.setFormat(order_, channelCount_, length_, bandCount_);
    rotateFunctions[order_](math::shRotationMatrix(axes), coefficients_.data(),
                            output.coefficients_.data(), planeSize());
}

void SHHRTF::setFormat(size_t order, size_t channelCount, size_t length, size_t bandCount) {
    order_ = order;
    channelCount_ = channelCount;
    length_ = length;
    bandCount_ = bandCount;
    // Comes last because `planeSize()` reads the members set above.
    coefficients_.resize((order + 1) * (order + 1) * planeSize());
}

} // namespace qeva
