#include "scene/InternalHRTF.h"

#include "hrtf/DefaultHRTF.h"
#include "scene/Crossover.h"

namespace qeva {

bool InternalHRTF::build(const HRTF* hrtf, const Crossover& crossover, size_t order) {
    if (!(crossover.sampleRate() > 0)) return false;
    if (hrtf && convert(*hrtf, crossover, order)) return true;
    HRTF builtIn;
    return HRTF::readInternalHRTF(defaultHRTFData, sizeof(defaultHRTFData), builtIn) &&
           convert(builtIn, crossover, order);
}

bool InternalHRTF::convert(const HRTF& hrtf, const Crossover& crossover, size_t order) {
    const float rate = crossover.sampleRate();
    const bool isConverted =
        hrtf.channelCount() >= 2 &&
        broadbandSH.initializeBroadband(hrtf, size_t(crossover.shortFFT().N), rate, order) &&
        multibandSH.initializeMultiband(hrtf, Crossover::fftSize, rate, order,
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
