/*
 * Reads files that HeaderlessFile composes in memory and checks what readHeaderlessHRTF makes of
 * them. Spectra, magnitudes with delays, and harmonics each have their own part in the file, and
 * the requested representation and domain decide which part supplies the values or whether they
 * are converted. Damaged files must fail without a change to the set.
 */
#include <gmock/gmock.h>

#include <cstring>

#include "HeaderlessFile.h"

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Representation = HRTF::Representation;
using File = HeaderlessFile;
using testing::ElementsAre;
using testing::ElementsAreArray;

// Copies the values of one filter in the first shell, without the padding up to the stride.
std::vector<float> filter(const HRTF& set, size_t channel, size_t sample) {
    const float* first = set.shell(0).filter(channel, sample);
    return {first, first + set.valuesPerFilter()};
}

TEST(HeaderlessHRTFFile, ReadsSpectraIntoOurFrame) {
    HRTF set;
    ASSERT_TRUE(File({2.0f, 1.5f}).read(set, Representation::Sampled, Domain::Spectrum));
    EXPECT_EQ(set.sampleRate(), 44100.0f);
    ASSERT_EQ(set.shellCount(), 2u);
    EXPECT_EQ(set.shell(0).radius, 1.5f);
    EXPECT_EQ(set.shell(1).radius, 2.0f);
    // A point (x, y, z) of the file becomes (−y, z, −x), so (1, 2, 3) turns into (−2, 3, −1).
    // Directions keep the length they have in the file.
    EXPECT_THAT(set.shell(0).directions[0].elements, ElementsAre(0.0f, -1.5f, 0.0f));
    EXPECT_THAT(set.shell(0).directions[1].elements, ElementsAre(-2.0f, 3.0f, -1.0f));
    // The first and last bins give just their real parts, 10 and 12, which stand in front. Bin 1
    // follows as the pair (11, −11).
    EXPECT_THAT(filter(set, 0, 1), ElementsAre(10.0f, 12.0f, 11.0f, -11.0f));
    EXPECT_THAT(filter(set, 1, 0), ElementsAre(100.0f, 102.0f, 101.0f, -101.0f));
}

TEST(HeaderlessHRTFFile, ReadsMagnitudesWithTheirDelays) {
    HRTF set;
    ASSERT_TRUE(File({1.0f}).read(set, Representation::Sampled, Domain::Magnitude));
    const float* delays = set.shell(0).delays.data();
    // The file has the earlier delay of each direction, 10 and 11, and then how much later ear 1
    // is than ear 0, −3 and 4. So the first direction takes 13 and 10 samples, the second 11 and
    // 15. The row of ear 0 comes first.
    EXPECT_THAT(std::vector(delays, delays + 4), ElementsAre(13.0f, 11.0f, 10.0f, 15.0f));
    EXPECT_THAT(filter(set, 1, 1), ElementsAre(110.0f, 111.0f, 112.0f));
}

TEST(HeaderlessHRTFFile, TurnsTheHarmonicsOfTheFirstShell) {
    HRTF set;
    ASSERT_TRUE(
        File({1.0f, 2.0f}).read(set, Representation::SphericalHarmonics, Domain::LogMagnitude));
    ASSERT_EQ(set.shellCount(), 1u);
    ASSERT_EQ(set.shell(0).sampleCount, 4u);
    // The turn leaves the first harmonic of order 1 and swaps the others, one with its sign.
    const float expected[4][3] = {{101, 102, 106}, {0, 103, 107}, {0, 105, 109}, {0, -104, -108}};
    // Bin 0 has an expansion of order 0 in the file and the others of order 1. The highest order
    // sets the count of 4, and the coefficients that bin 0 lacks become 0.
    for (size_t j = 0; j < 4; ++j)
        EXPECT_THAT(filter(set, 1, j), ElementsAreArray(expected[j])) << j;
    EXPECT_THAT(std::vector(set.shell(0).delays.data(), set.shell(0).delays.data() + 8),
                testing::Each(0.0f));
}

TEST(HeaderlessHRTFFile, ConvertsToWhatTheFileHasNot) {
    HRTF set;
    ASSERT_TRUE(File({1.0f}).read(set, Representation::Sampled, Domain::Time));
    EXPECT_EQ(set.domain(), Domain::Time);
    // The sum of the bins 10, (11, ∓11) and 12, divided by 4.
    EXPECT_NEAR(filter(set, 0, 1)[0], 11.0f, 1e-4f);
    for (const Domain domain : {Domain::Spectrum, Domain::LogMagnitude})
        EXPECT_FALSE(File({1.0f}).read(set, Representation(2), domain));
}

TEST(HeaderlessHRTFFile, RefusesDamagedFilesAndLeavesTheSetAlone) {
    const File file({1.0f, 2.0f});
    // The first spectrum follows 24 bytes of header, 4 of count, 24 of directions and 16 of
    // integers, at 68. Then 96 bytes of spectra and 16 of delays lead to 180, and 48 of
    // magnitudes, two expansions of 8 and an order of 4 to 248.
    const struct {
        Representation representation;
        Domain domain;
        size_t firstValue; ///< where the file has it
    } forms[] = {{Representation::Sampled, Domain::Spectrum, 68},
                 {Representation::Sampled, Domain::Magnitude, 180},
                 {Representation::SphericalHarmonics, Domain::LogMagnitude, 248}};
    HRTF set;
    const uint64_t serialNumber = set.serialNumber();
    for (const auto& form : forms) {
        const auto refuses = [&](File& damaged) {
            return !damaged.read(set, form.representation, form.domain);
        };
        // A cut behind the wanted values must fail as well, even if just the trailer is gone.
        for (size_t size = 0; size < file.bytes.size(); size += 4) {
            File cut = file;
            cut.bytes = {file.bytes.begin(), file.bytes.begin() + long(size)};
            EXPECT_TRUE(refuses(cut)) << size;
        }
        File notANumber = file;
        // Four bytes of 0xFF make a float that is NaN.
        std::memset(&notANumber.bytes[form.firstValue], 0xFF, 4);
        EXPECT_TRUE(refuses(notANumber)) << form.firstValue;
        // The counts of shells, taps, bins, rate and directions, the order of an expansion, and the
        // trailer.
        constexpr size_t order = 24 + 4 + 24 + 16 + 96 + 64;
        for (const size_t offset : {size_t(4), size_t(12), size_t(16), size_t(20), size_t(24),
                                    order, file.bytes.size() - 4}) {
            for (const int32_t value : {-1, INT32_MAX}) {
                // Offset 20 is the sample rate, and INT32_MAX is still a positive rate.
                if (offset == 20 && value > 0) continue;
                File damaged = file;
                std::memcpy(&damaged.bytes[offset], &value, 4);
                EXPECT_TRUE(refuses(damaged)) << offset << " " << value;
            }
        }
    }
    // Edits renew the serial number, so an equal one shows that no failed read touched the set.
    EXPECT_EQ(set.serialNumber(), serialNumber);
}

} // namespace
