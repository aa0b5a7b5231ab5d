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
    return hrtf.channelCount() >= 2 &&
           broadbandSH.initializeBroadband(hrtf, tuning::broadbandHRTFLength, rate, order) &&
           multibandSH.initializeMultiband(hrtf, Crossover::fftSize, rate, order,
                                           crossover.bandCount(), crossover.bandResponses());
}

} // namespace qeva
