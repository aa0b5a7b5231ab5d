#include <gmock/gmock.h>

#include <cstring>

#include "hrtf/HRTF.h"
#include "platform/Serializer.h"

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Representation = HRTF::Representation;
using testing::ElementsAre;
using testing::ElementsAreArray;

/// Writes a file of 4 taps, and so 3 bins, with one shell for each radius.
///
/// In direction s, bin k of ear e has the spectrum (100e + 10s + k, −that) and that magnitude. The
/// first direction reaches an ear after 10 samples and the other after 13, the second after 11
/// and 15.
class File {
public:
    explicit File(std::initializer_list<float> radii) {
        put<int32_t>({-1, int32_t(radii.size()), -1, 4, 3, 44100});
        for (const float radius : radii) {
            put<int32_t>({2});
            put<float>({0, 1, 0, 2, -radius, 3}); // (0, 0, −radius) and (1, 2, 3)
            put<int32_t>({1, -1, -1, -1});
            for (int ear = 0; ear < 2; ++ear) {
                putBins(ear, 1.0f);
                putBins(ear, -1.0f);
            }
            put<int32_t>({10, 11, -3, 4});
            putBins(0, 1.0f);
            putBins(1, 1.0f);
            putExpansion({5});
            putExpansion({5});
            for (float ear = 0; ear < 200; ear += 100) {
                putExpansion({ear + 1});
                putExpansion({ear + 2, ear + 3, ear + 4, ear + 5});
                putExpansion({ear + 6, ear + 7, ear + 8, ear + 9});
            }
            bytes.resize(bytes.size() + 24 * 3 * 2);
            for (int i = 0; i < 4 * 3; ++i) put<int32_t>({0, -1, -1});
        }
        put<int32_t>({2489});
    }

    bool read(HRTF& set, Representation representation, Domain domain) {
        qeva::MemoryStream stream{bytes.data(), bytes.size()};
        return HRTF::readHeaderlessHRTF(
            {qeva::memoryReadCallback, nullptr, qeva::memorySeekCallback, &stream}, set,
            representation, domain);
    }

    std::vector<uint8_t> bytes;

private:
    template <typename T>
    void put(std::initializer_list<T> values) {
        const uint8_t* first = reinterpret_cast<const uint8_t*>(values.begin());
        bytes.insert(bytes.end(), first, first + values.size() * sizeof(T));
    }
    void putBins(int ear, float sign) {
        for (int k = 0; k < 3; ++k)
            for (int s = 0; s < 2; ++s) put<float>({sign * float(100 * ear + 10 * s + k)});
    }
    void putExpansion(std::initializer_list<float> coefficients) {
        put<int32_t>({coefficients.size() == 1 ? 0 : 1});
        put(coefficients);
    }
};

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
    EXPECT_THAT(set.shell(0).directions[0].elements, ElementsAre(0.0f, -1.5f, 0.0f));
    EXPECT_THAT(set.shell(0).directions[1].elements, ElementsAre(-2.0f, 3.0f, -1.0f));
    EXPECT_THAT(filter(set, 0, 1), ElementsAre(10.0f, 12.0f, 11.0f, -11.0f));
    EXPECT_THAT(filter(set, 1, 0), ElementsAre(100.0f, 102.0f, 101.0f, -101.0f));
}

TEST(HeaderlessHRTFFile, ReadsMagnitudesWithTheirDelays) {
    HRTF set;
    ASSERT_TRUE(File({1.0f}).read(set, Representation::Sampled, Domain::Magnitude));
    const float* delays = set.shell(0).delays.data();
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
        for (size_t size = 0; size < file.bytes.size(); size += 4) {
            File cut = file;
            cut.bytes = {file.bytes.begin(), file.bytes.begin() + long(size)};
            EXPECT_TRUE(refuses(cut)) << size;
        }
        File notANumber = file;
        std::memset(&notANumber.bytes[form.firstValue], 0xFF, 4);
        EXPECT_TRUE(refuses(notANumber)) << form.firstValue;
        // The counts of shells, taps, bins, rate and directions, the order of an expansion, and the
        // trailer.
        constexpr size_t order = 24 + 4 + 24 + 16 + 96 + 64;
        for (const size_t offset : {size_t(4), size_t(12), size_t(16), size_t(20), size_t(24),
                                    order, file.bytes.size() - 4}) {
            for (const int32_t value : {-1, INT32_MAX}) {
                if (offset == 20 && value > 0) continue;
                File damaged = file;
                std::memcpy(&damaged.bytes[offset], &value, 4);
                EXPECT_TRUE(refuses(damaged)) << offset << " " << value;
            }
        }
    }
    EXPECT_EQ(set.serialNumber(), serialNumber);
}

} // namespace
