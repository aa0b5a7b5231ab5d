#include "scene/InternalHRTF.h"

#include "hrtf/DefaultHRTF.h"
#include "scene/Crossover.h"

namespace qeva {

namespace {

/// Whether the set can be cut and resampled harmonic by harmonic. Any other is fitted anew.
bool isInHarmonics(const HRTF& hrtf) {
    return hrtf.representation() == HRTF::Representation::SphericalHarmonics &&
           (hrtf.domain() == HRTF::Domain::Time || hrtf.domain() == HRTF::Domain::Spectrum);
}

} // namespace

bool InternalHRTF::build(const HRTF* hrtf, const Crossover& crossover, size_t order) {
    if (!(crossover.sampleRate() > 0)) return false;
    if (hrtf && convert(*hrtf, crossover, order)) return true;
    HRTF builtIn;
    return HRTF::readInternalHRTF(defaultHRTFData, sizeof(defaultHRTFData), builtIn) &&
           convert(builtIn, crossover, order);
}

bool InternalHRTF::convert(const HRTF& hrtf, const Crossover& crossover, size_t order) {
    if (hrtf.channelCount() < earCount) return false;
    const float rate = crossover.sampleRate();
    // Measured filters may begin with more silence than the broadband form is long. The fit takes
    // it out, so they are shortened after that.
    HRTF fitted;
    HRTF::ThreadLocalData scratch;
    if (!isInHarmonics(hrtf) &&
        !hrtf.convertFormat(fitted, Crossover::fftSize, rate,
                            HRTF::Representation::SphericalHarmonics, HRTF::Domain::Spectrum,
                            HRTF::Phase::Minimum, {.order = order}, &scratch))
        return false;
    const HRTF& harmonics = isInHarmonics(hrtf) ? hrtf : fitted;
    const bool isConverted =
        broadbandSH.initializeBroadband(harmonics, size_t(crossover.shortFFT().N), rate, order) &&
        multibandSH.initializeMultiband(harmonics, Crossover::fftSize, rate, order,
                                        crossover.bandCount(), crossover.bandResponses());
    if (isConverted) keepFilters(hrtf, rate);
    return isConverted;
}

void InternalHRTF::keepFilters(const HRTF& hrtf, float sampleRate) {
    const double scaledLength = std::ceil(double(hrtf.length()) * sampleRate / hrtf.sampleRate());
    const auto length = size_t(std::min(double(Crossover::fftSize), scaledLength));

    // Harmonics of magnitudes are resampled direction by direction, and then fitted again.
    HRTF::SHConversion sameOrder{.method = HRTF::SHConversion::Method::LeastSquares, .order = 0};
    for (size_t s = 0; s < hrtf.shellCount(); ++s)
        if (hrtf.shell(s).sampleCount > 0)
            sameOrder.order = std::max(sameOrder.order, hrtf.shell(s).order());

    HRTF::ThreadLocalData scratch;
    if (!hrtf.convertFormat(filters, length, sampleRate, hrtf.representation(), hrtf.domain(),
                            HRTF::Phase::Minimum, sameOrder, &scratch))
        filters.clearShells();
}

} // namespace qeva
