/*
 * Turns a spectrum gathered in four lanes into samples: the lanes are summed into a packed
 * spectrum, which is transformed in place and added to the output.
 */
#include "ir/ChannelSpectrum.h"

namespace qeva {

using math::Vector4;

void ChannelSpectrum::addTo(float* output, size_t count, const Crossover& crossover,
                            Scratch& scratch) const {
    for (size_t i = 0; i < size; i += 4)
        scratch.signal[i / 4] =
            sumsOfLanes(elements[i], elements[i + 1], elements[i + 2], elements[i + 3]);

    float* const signal = &scratch.signal[0][0];
    crossover.scalarFFT().inverse(signal, signal, scratch.work);

    // `count` may be at most `size`. The output needs no alignment, and up to three samples left
    // over are added singly.
    size_t i = 0;
    for (; i + 4 <= count; i += 4)
        (Vector4::loadUnaligned(output + i) + Vector4::load(signal + i)).storeUnaligned(output + i);
    for (; i < count; ++i) output[i] += signal[i];
}

} // namespace qeva
