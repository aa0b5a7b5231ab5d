/*
 * Assembles a pair's pressure response in the thread's buffer. The buffer is silenced at its full
 * length first, since reflected and direct sound are then each added to what is there. The
 * finished response is copied to the result entries whose flags ask for it.
 */
#include "ir/PressureIR.h"

#include "ir/DirectPressure.h"
#include "ir/ReflectedPressure.h"
#include "ir/SceneResult.h"
#include "scene/Crossover.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

bool hasDirectSound(const PropagationPair& pair) { return pair.asyncDirectIR.binCount > 0; }

/// The sample at which the direct sound begins.
size_t directStart(const PropagationPair& pair) {
    const DirectIR& direct = pair.asyncDirectIR;
    // Clamped first, as a negative start can't be converted to `size_t`; the fraction of a sample
    // is cut off. An offset 0.25 s past `minDelay` at 48000 Hz gives sample 12000.
    return size_t(std::max(0.0f, direct.delayOffset - direct.minDelay) * pair.format.sampleRate);
}

} // namespace

size_t pressureIRLength(const PropagationPair& pair) {
    const size_t directEnd =
        hasDirectSound(pair) ? directStart(pair) + directPressureLength(pair.format) : 0;
    return std::max<size_t>(pair.partitionedIR.length, directEnd);
}

void growNoiseFor(const PropagationPair& pair, Crossover& crossover) {
    crossover.growNoise(pair.partitionedIR.length, math::shChannelCount(pair.format.shOrder));
}

void buildPressureIR(const PressureIRRequest& request, IRThreadData& thread) {
    const PropagationPair& pair = request.pair;
    thread.irBuffer.silence(request.channelCount, pressureIRLength(pair));
    addReflectedPressure(request, thread);
    if (hasDirectSound(pair)) addDirectPressure(request, directStart(pair), thread);
}

void outputPressureIR(const PropagationPair& pair, const AudioBuffer& response) {
    for (TransducerPairResult* entry : pair.results)
        if (entry->flags & TransducerPairResult::pressureIRFlag) entry->pressureIR = response;
}

} // namespace qeva
