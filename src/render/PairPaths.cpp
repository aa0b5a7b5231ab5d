/*
 * Turns a pair's traced energies into amplitude gains for its `PathRenderer`. The direct sound has
 * to come first: losing it only marks its path, and the fade starts in `fadeUnreported` at the end
 * of `updateEarlyPaths`.
 */
#include "render/PairPaths.h"

#include "dsp/BandValues.h"

namespace qeva {

using math::SIMDArray;
using math::Vector4;

void updateDirectPath(const RenderFormat& format, const DirectIR& direct, bool atOnce,
                      PathRenderer& paths) {
    if (direct.binCount == 0) return paths.loseDirect();

    withBandCount(format.bands.size(), [&]<size_t B>() {
        SIMDArray<float, B> energy, gains[RenderFormat::maxHarmonics];
        direct.total(B, format.directSHOrder, &energy[0], &gains[0][0]);
        const SIMDArray<float, B> amplitude = sqrt(energy);
        for (size_t n = 0; n < format.directHarmonics(); ++n) gains[n] *= amplitude;
        paths.setDirect({direct.delayOffset, direct.dopplerOffset, gains[0].groups}, atOnce);
    });
}

void updateEarlyPaths(const RenderFormat& format, const EarlyIR& early, PathRenderer& paths) {
    const size_t groups = format.bands.size() / 4;
    Vector4 gains[RenderFormat::maxHarmonics * maxBandCount / 4];

    for (uint32_t i = 0; i < early.selectedCount; ++i) {
        const EarlyIR::Entry& entry = *early.sortEntries[i].entry;
        const auto* energy = reinterpret_cast<const Vector4*>(early.sample(entry));
        const Vector4* harmonicSums = energy + groups;
        for (size_t g = 0; g < groups; ++g) {
            // The harmonics are sums weighted by energy, so one factor yields both the mean and
            // the root: for energy 4 and sum 2, 2 × 1/√4 = 1, which is the mean 0.5 × the root 2.
            // The mask makes the factor 0 in silent bands, where it could be infinite.
            const Vector4 scale = (1.0f / sqrt(energy[g])) & (energy[g] >= silentEnergy);
            for (size_t n = 0; n < format.reverbHarmonics(); ++n)
                gains[n * groups + g] = harmonicSums[n * groups + g] * scale;
        }
        paths.setReflection(entry.pathKey, {early.playedDelay(entry), 0.0f, gains});
    }
    paths.fadeUnreported();
}

} // namespace qeva
