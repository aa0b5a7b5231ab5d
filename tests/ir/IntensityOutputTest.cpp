/*
 * Turns the records of a pair into one intensity response and compares it with values known in
 * advance. A test fills the pair by hand, calls outputPairIntensityIR on a record, often one that
 * has been used before, and reads back bins, paths and harmonics. Harmonics are laid out by bin,
 * then channel, then band; those of the paths lie together in pathSH, where each path has an
 * offset.
 */
#include "ir/IntensityOutput.h"

#include "HandFedPair.h"
#include "dsp/BandValues.h"
#include "ir/IntensityIR.h"

namespace qeva {
namespace {

using Mode = PropagationPair::Mode;

// Harmonics 0 and 3 of a sound from +x. The other two of order 1 are 0 in that direction.
constexpr float omni = 0.2820948f, fromX = -0.48860252f;

std::vector<float> readAll(const IntensityIR& ir, size_t band) {
    std::vector<float> bins(ir.lengthWithPaths());
    ir.readBand(band, bins.data(), bins.size());
    return bins;
}

/// What an earlier, longer response has left in a record.
IntensityIR usedRecord() {
    IntensityIR ir;
    ir.binsPerSecond = 44100;
    ir.allocate(FrequencyBands(12, 40, 15000), 5, 600);
    // NaN equals nothing, so a bin that the output leaves unwritten fails the comparison. The old
    // path, a whole second late, would likewise show up in the length.
    std::fill_n(ir.intensity.data(), ir.intensity.size(), NAN);
    std::fill_n(ir.shIntensity.data(), ir.shIntensity.size(), NAN);
    ir.addPath({.delay = 1}, ir.intensity.data(), ir.shIntensity.data());
    return ir;
}

TEST(IntensityOutput, GivesBinsThenReflectionsThenTheDirectSound) {
    HandFedPair fed(Mode::partitioned);
    fed.add(fourBands(0, 0, 5, 0), fed.middleOfSample(512));
    fed.add(fourBands(0, 0, 6, 0), fed.middleOfSample(513));
    // The reflection arrives after 0.01005 s, and times 44100 that is 443.2, so its band 2 energy
    // of 2 belongs in bin 443.
    fed.add(fourBands(1, 1, 2, 0), 0.0402f / 4, 7);

    // Of another order than the reverberation. Bins are normalised: only channel 8 is given.
    DirectIR& direct = fed.pair.asyncDirectIR;
    direct.prepare(4, 2, 10, 0.1f);
    for (const auto& [bin, energy, weight] : {std::tuple{3, 1.0f, 0.5f}, {9, 3.0f, 0.1f}}) {
        auto& sample = FatIRSample<4, 2, true>::at(direct.reachBin(bin), 0);
        sample.energy[2] = energy;
        sample.harmonics[8][2] = weight;
    }
    // Were the delay included, the direct sound would move from bin 0 to bin 220.
    direct.minDelay = direct.dopplerRatio = 0.005f; // these are no part of the path

    IntensityIR ir = usedRecord();
    outputPairIntensityIR(fed.pair, FrequencyBands(4, 40, 15000), ir);

    std::vector<float> expected(514);
    expected[0] = 4, expected[443] = 2, expected[512] = 5, expected[513] = 6;
    EXPECT_EQ(readAll(ir, 2), expected);
    EXPECT_EQ(ir.binsPerSecond, 44100);
    EXPECT_EQ(std::count(ir.shIntensity.data(), ir.shIntensity.data() + 512 * 16, 0.0f), 512 * 16);

    ASSERT_EQ(ir.paths.size(), 2u);
    // A path's harmonics are relative to the energy of their band: band 2 has twice the energy of
    // band 0 but the same values. Band 3 has no energy and stays 0.
    const float* echo = &ir.pathSH[ir.paths[0].shOffset];
    EXPECT_THAT(std::vector(echo, echo + 16),
                testing::Pointwise(testing::FloatNear(1e-6f),
                                   std::vector<float>{omni, omni, omni, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                                      fromX, fromX, fromX, 0}));
    EXPECT_EQ(ir.paths[1].doppler, 0);
    EXPECT_EQ(ir.paths[1].shOrder, 2u);
    EXPECT_EQ(ir.pathSH.size(), 16 + 36u);
    // The two bins are averaged by their energies, 1 and 3, which gives 0.8 / 4 = 0.2.
    EXPECT_FLOAT_EQ(ir.pathSH[ir.paths[1].shOffset + 8 * 4 + 2], (0.5f + 3 * 0.1f) / 4);
}

TEST(IntensityOutput, LaysOutHarmonicsAlikeInBothModes) {
    for (const Mode mode : {Mode::partitioned, Mode::binned}) {
        for (const FatIRFormat format : {FatIRFormat{4, 0}, {8, 2}, {12, 5}}) {
            const size_t bands = format.bandCount;
            const size_t channels = (format.shOrder + 1) * (format.shOrder + 1);
            HandFedPair fed(mode, format);
            withBandCount(bands, [&]<size_t B>() {
                BandValues<B> energy;
                for (size_t b = 0; b < B; ++b) energy[b] = float(b + 1);
                contribute<B>(fed.pair, energy, {0.36f, 0.48f, 0.8f}, fed.middleOfSample(1030));
            });
            IntensityIR ir = usedRecord();
            outputPairIntensityIR(fed.pair, FrequencyBands(bands, 40, 15000), ir);

            // Sample 1030 lies in histogram bin 1030 / 1024 = 1, while partitions keep a bin for
            // each sample.
            const size_t bin = mode == Mode::binned ? 1 : 1030;
            ASSERT_EQ(ir.lengthWithPaths(), bin + 1);
            ASSERT_EQ(ir.shIntensity.size(), (bin + 1) * channels * bands);
            EXPECT_EQ(ir.binsPerSecond, mode == Mode::binned ? 44100 / 1024.0f : 44100);
            float harmonics[36];
            SH::cartesian(format.shOrder, 0.36f, 0.48f, 0.8f, harmonics);
            for (size_t b = 0; b < bands; ++b) {
                EXPECT_EQ(readAll(ir, b)[bin], b + 1);
                // Partitions know only the direction of all bands together.
                const float energy = float(mode == Mode::binned ? b + 1 : bands * (bands + 1) / 2);
                for (size_t k = 0; k < channels; ++k)
                    ASSERT_NEAR(ir.shIntensity[(bin * channels + k) * bands + b] / energy,
                                harmonics[k], 1e-5f);
            }
        }
    }
}

TEST(IntensityOutput, ReportsAFaintReflectionUndivided) {
    HandFedPair fed(Mode::binned);
    fed.add(fourBands(1e-15f, 0, 0, 0), 0.5f, 7);
    IntensityIR ir;
    outputPairIntensityIR(fed.pair, FrequencyBands(4, 40, 15000), ir);
    ASSERT_EQ(ir.paths.size(), 1u);
    // Delay and harmonics are still multiplied by the energy here, 0.5 s × 1e-15, because so small
    // a sum is not divided out.
    EXPECT_FLOAT_EQ(ir.paths[0].delay, 0.5e-15f);
    EXPECT_FLOAT_EQ(ir.pathSH[0], omni * 1e-15f);
}

} // namespace
} // namespace qeva
