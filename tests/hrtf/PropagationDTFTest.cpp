/*
 * Initializes a PropagationDTF from an HRTF and checks the coefficients it derives, a mean
 * magnitude for each harmonic and band. The set may hold harmonics or measured taps, and one
 * without filters is refused.
 */
#include "hrtf/PropagationDTF.h"

#include "hrtf/HarmonicSets.h"
#include "math/SIMDArray.h"

using namespace qeva;

namespace {

TEST(PropagationDTF, AveragesOverEachBand) {
    // Magnitudes that grow with frequency: the mean over a band is what stands at its centre.
    for (const float sampleRate : {48000.0f, 16000.0f}) {
        HRTF set(1, 256, sampleRate, HRTF::Representation::SphericalHarmonics,
                 HRTF::Domain::Magnitude);
        HRTF::Shell& shell = set.editShell(set.addShell(1.0f, 4));
        for (size_t j = 0; j < 4; ++j) {
            shell.delays.row(0)[j] = 0.0f;
            // Bin k holds its own frequency, 187.5 for bin 1 at 48000 Hz, plus j to tell the
            // coefficients apart.
            for (size_t k = 0; k <= 128; ++k)
                shell.filter(0, j)[k] = float(j) + float(k) * sampleRate / 256.0f;
        }
        for (const size_t count : {4, 8, 12}) {
            const FrequencyBands bands(count, 40.0f, 15000.0f);
            PropagationDTF dtf;
            ASSERT_TRUE(dtf.initialize(&set, bands, 9));
            EXPECT_EQ(dtf.hrtf(), &set);
            // Four coefficients are order 1, and the 9 passed above doesn't raise it.
            EXPECT_EQ(dtf.shOrder(), 1u);
            ASSERT_EQ(dtf.bandCount(), count);
            // The first band is averaged from 0 Hz, not from the 40 Hz given to the bands.
            float lower = 0.0f;
            for (size_t b = 0; b < count; ++b) {
                // Nothing is heard above half the sample rate; bands there take the last bin.
                const float upper = std::min(bands[b].upperEdge, sampleRate / 2);
                // At 16000 Hz, a band wholly above 8000 Hz has both edges at 8000, which is also
                // the value of the last bin.
                const float centre = (lower + upper) / 2;
                // The bands of one harmonic stand together: with 8 bands, harmonic 3 begins at 24.
                for (const size_t j : {0, 3})
                    EXPECT_NEAR(dtf.coefficients()[j * count + b], float(j) + centre, 0.01)
                        << sampleRate << " Hz, band " << b;
                lower = upper;
            }
        }
    }
}

TEST(PropagationDTF, KeepsTheShapeOfMeasuredDirectivity) {
    // A cardioid towards −z. Only the first channel counts.
    const Directions directions = evenDirections(3);
    HRTF set(2, 64, 48000.0f, HRTF::Representation::Sampled, HRTF::Domain::Time);
    HRTF::Shell& shell = addSampledShell(set, directions);
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    for (size_t s = 0; s < directions.size(); ++s) {
        // An impulse has the same magnitude in all bins, wherever it stands. The place changes
        // with s, so a result that depended on phase would lose the shape.
        shell.filter(0, s)[s % 7] = 0.5f - 0.5f * directions[s][2];
        shell.filter(1, s)[3] = 9.0f;
    }
    PropagationDTF dtf;
    ASSERT_TRUE(dtf.initialize(&set, FrequencyBands(4, 40.0f, 15000.0f), 9));
    using Bands = math::SIMDArray<float, 4>;
    // Four bands fill one SIMD value, so a single dot product evaluates them all.
    const Bands* coefficients = reinterpret_cast<const Bands*>(dtf.coefficients());
    for (const HRTF::Direction& d : evenDirections(2)) {
        const Bands heard = SH::dot(dtf.shOrder(), d[0], d[1], d[2], coefficients);
        for (size_t b = 0; b < 4; ++b) EXPECT_NEAR(heard[b], 0.5f - 0.5f * d[2], 1e-4);
    }
}

TEST(PropagationDTF, RefusesSetsWithoutFilters) {
    const FrequencyBands bands(4, 40.0f, 15000.0f);
    const HRTF empty, noShells(1, 64, 48000.0f, {}, {});
    PropagationDTF dtf;
    EXPECT_FALSE(dtf.initialize(&empty, bands, 9));
    EXPECT_FALSE(dtf.initialize(&noShells, bands, 9));
    EXPECT_EQ(dtf.bandCount(), 0u);
}

} // namespace
