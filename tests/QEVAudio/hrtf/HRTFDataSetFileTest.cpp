/*
 * Writes HRTF sets to temporary files and reads them back, then damages images in memory to see
 * that the reader refuses them. smallImage makes a whole image by way of the writer, the tests cut
 * it short or overwrite one word, and read reports the status. The byte offsets in the tests rest
 * on the layout of that small image, so a change to its table sizes moves them.
 */
#include "QEVAudio/hrtf/HRTFDataSetFile.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <fstream>
#include <limits>
#include <numeric>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"
#include "platform/TemporaryFile.h"

namespace QevHQ {
namespace {

using Image = std::vector<char>;

/// Two rings with 1 and 2 directions at 16 kHz, order 1 and 16 magnitudes: the smallest image in
/// which no two tables have the same length.
Image smallImage() {
    // 3 directions and 2 ears make 6 rows of 42 taps. Order 1 has 4 harmonics, so both ears have 8
    // rows, of 85 taps and of 16 magnitudes.
    std::vector<float> samples(6 * 42), shSamples(8 * 85), magnitudes(8 * 16);
    const int counts[] = {1, 2}, delays[6] = {};
    HRTFDataSet set = {};
    set.sampleRate = 16000;
    set.shOrder = 1;
    set.shMagnitudeLength = 16;
    set.ringCount = 2;
    set.azimuthCounts = counts;
    set.hrirs = samples.data();
    set.delays = delays;
    set.shHrirs = shSamples.data();
    set.shMagnitudes = magnitudes.data();
    // The image is copied out before the file object goes away at the return.
    const TemporaryFile file;
    EXPECT_EQ(writeHRTFDataSet(file.path(), set, 16000), kFileSuccess);
    const std::string bytes = file.bytes();
    return {bytes.begin(), bytes.end()};
}

/// The renderer keeps images of files for good; the leak checker disagrees.
struct LoadedSet : HRTFDataSet {
    // The base is cleared before status is initialized, so the reader fills in a zeroed set.
    explicit LoadedSet(const char* path) : HRTFDataSet(), status(readHRTFDataSet(path, this)) {}
    ~LoadedSet() {
        // Only a successful read has left an image to give back.
        if (status == kFileSuccess) discardHRTFDataSet(*this);
    }
    int status;
};

int read(const Image& image) {
    const Image exact(image); // so that the address sanitizer sees its end
    // The zeroed rate shows whether a refused image has been written to the set in part. The set
    // isn't used after the return, when the image is gone.
    HRTFDataSet set = {};
    const int status = readHRTFDataSetMemory(exact.data(), long(exact.size()), &set);
    if (status != kFileSuccess) {
        EXPECT_EQ(set.sampleRate, 0) << "A refusal leaves the set alone";
    }
    return status;
}

TEST(HRTFDataSetFile, KeepsTheTestSet) {
    const UnitHRTFDataSet unit;
    const TemporaryFile file;
    ASSERT_EQ(writeHRTFDataSet(file.path(), unit.set, 48000), kFileSuccess);
    // The header has 120 bytes. Then come 6 words, 19 ring sizes, 878 rows of 128 taps, 878 delays
    // and twice 162 rows of 256 values, 4 bytes each: 120 + 4 * 196231 = 785044.
    EXPECT_EQ(file.bytes().size(), 785044);

    const LoadedSet set(file.path());
    ASSERT_EQ(set.status, kFileSuccess);
    EXPECT_EQ(set.minElevation, -90);
    EXPECT_EQ(directionCount(set), 439);
    // Compares as many values as the expected vector has, so the table must be at least that long.
    const auto same = [](const auto* table, const auto& expected) {
        return std::equal(expected.begin(), expected.end(), table);
    };
    EXPECT_TRUE(same(set.hrirs, unit.hrirs));
    EXPECT_TRUE(same(set.delays, unit.delays));
    EXPECT_TRUE(same(set.shHrirs, unit.shHrirs));
    EXPECT_TRUE(same(set.shMagnitudes, unit.shMagnitudes));
}

TEST(HRTFDataSetFile, PadsTheShorterRowsOfTheBuiltInSet) {
    const HRTFDataSet& builtIn = builtInHRTFDataSet(16000);
    const TemporaryFile file;
    ASSERT_EQ(writeHRTFDataSet(file.path(), builtIn, 16000), kFileSuccess);
    const LoadedSet set(file.path());
    ASSERT_EQ(set.status, kFileSuccess);
    ASSERT_EQ(shHrirLength(builtIn), 84);
    ASSERT_EQ(shHrirLength(set), 85);
    // The first row, the second, which shows the distance between rows, and the last of 2 * 81.
    for (const int row : {0, 1, 161}) {
        EXPECT_TRUE(std::equal(builtIn.shHrirs + row * 84, builtIn.shHrirs + (row + 1) * 84,
                               set.shHrirs + row * 85));
        EXPECT_EQ(set.shHrirs[row * 85 + 84], 0);
    }
    // The very last magnitude is right only if the wider rows before it haven't shifted the table.
    EXPECT_EQ(set.shMagnitudes[162 * 256 - 1], builtIn.shMagnitudes[162 * 256 - 1]);
}

TEST(HRTFDataSetFile, RefusesImagesThatEndEarly) {
    const Image whole = smallImage();
    // The 6 words are one before each of the five tables and one at the end. The sum is 120 + 4 *
    // 1074 = 4416 bytes.
    ASSERT_EQ(whole.size(), 120 + 4 * (6 + 2 + 6 * 42 + 6 + 8 * 85 + 8 * 16));
    const size_t needed = whole.size() - 4; // all but the name of the end
    // Lengths 0 to 4411 must fail and 4412 to 4416 succeed.
    for (size_t size = 0; size <= whole.size(); ++size) {
        const int expected = size < needed ? kFileDamaged : kFileSuccess;
        ASSERT_EQ(read(Image(whole.begin(), whole.begin() + size)), expected) << size;
    }
}

TEST(HRTFDataSetFile, RefusesDamagedHeadersAndTables) {
    // Every field is 4 bytes wide, so floats are written as the integers with the same bits.
    constexpr int big = std::numeric_limits<int>::max(), tooLoud = std::bit_cast<int>(2e6f);
    // The offsets follow from smallImage: the ring sizes start at 124, the taps at 136, the delays
    // at 1148, the harmonics at 1176 and the magnitudes at 3900. Testing the last value of a table
    // shows that the checks reach its end. Some values, such as a magnitude length of 32, are
    // refused because the tables no longer fit them.
    const struct {
        const char* field;
        int offset;
        std::vector<int> values;
    } cases[] = {
        {"header size", 0, {0, 119, 121}},
        {"code", 4, {0}},
        {"magic", 8, {0}},
        {"version", 12, {3, 5}},
        {"sample rate", 20, {-16000, 15999, 48001, big}},
        {"order", 24, {0, 10, -2}},
        {"magnitude length", 32, {-1, 0, 2, 32, big}},
        {"lowest elevation", 36, {0x7F800000, 0x7FC00000}}, // infinity and NaN
        {"highest elevation", 40, {0x7F800000, 0x7FC00000}},
        {"rings", 52, {0, -1, 360, big}},
        {"directions", 124, {0, -1, 2, 0xFFFFE, big}},
        {"last tap", 136 + 4 * (6 * 42 - 1), {0x7F800000, 0x7FC00000, tooLoud}},
        {"last delay", 1148 + 4 * 5, {-16001, 16001}},
        {"last tap of the harmonics", 1176 + 4 * (8 * 85 - 1), {0x7F800000, 0x7FC00000, tooLoud}},
        {"last magnitude", 3900 + 4 * (8 * 16 - 1), {0x7F800000, 0x7FC00000, tooLoud}},
    };
    const Image good = smallImage();
    for (const auto& c : cases) {
        for (const int value : c.values) {
            // A fresh copy for every value, so that one fault at a time is tested.
            Image damaged = good;
            std::memcpy(&damaged[c.offset], &value, 4);
            EXPECT_EQ(read(damaged), kFileDamaged) << c.field << " " << value;
        }
    }
}

TEST(HRTFDataSetFile, ReportsFilesItCantUse) {
    HRTFDataSet set;
    EXPECT_EQ(readHRTFDataSet("/nowhere/hrtf", &set), kFileNotAccessible);
    const TemporaryFile file;
    EXPECT_EQ(writeHRTFDataSet("/nowhere/hrtf", builtInHRTFDataSet(16000), 16000),
              kFileNotAccessible);
    // The path is fine here: the rate asked for isn't that of the set.
    EXPECT_EQ(writeHRTFDataSet(file.path(), builtInHRTFDataSet(16000), 48000), kFileNotAccessible);
    // 11 bytes of text, less than a header.
    std::ofstream(file.path()) << "not an HRTF";
    EXPECT_EQ(readHRTFDataSet(file.path(), &set), kFileDamaged);
}

} // namespace
} // namespace QevHQ
