/*
 * Writes sets in the internal HRTF format and reads them again, from memory and from disk. write()
 * returns a set as bytes, and since numberedSet() gives its values different numbers, comparing
 * bytes shows whether anything moved or was lost. The format is a header of 48 bytes, then for
 * each shell 8 bytes and its filters, followed by delays and directions where the domain and
 * representation need them. Other tests hand the reader sizes, values and cut files that it must
 * refuse without changing the set it was given.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <filesystem>

#include "hrtf/HRTF.h"
#include "platform/Serializer.h"
#include "platform/TemporaryFile.h"

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Representation = HRTF::Representation;

/// Two ears, three samples per shell, every value another number. Logarithms begin with silence.
HRTF numberedSet(Representation representation, Domain domain, size_t shellCount) {
    HRTF set(2, 10, 48000.0f, representation, domain);
    // Steps of 1/32 are exact in a float, and so few are taken that the logarithms stay below the
    // 6 that the reader accepts.
    auto next = [number = 0.0f]() mutable { return number += 0x1p-5f; };
    for (size_t i = 0; i < shellCount; ++i) {
        HRTF::Shell& shell = set.editShell(set.addShell(1.0f + float(i), 3));
        for (size_t c = 0; c < 2; ++c)
            for (size_t s = 0; s < 3; ++s)
                for (size_t k = 0; k < set.valuesPerFilter(); ++k) shell.filter(c, s)[k] = next();
        if (domain == Domain::LogMagnitude) shell.filter(0, 0)[0] = -INFINITY;
        for (size_t j = 0; j < shell.delays.size(); ++j) shell.delays[j] = next();
        // Braces evaluate their parts from left to right, so x, y and z get ascending numbers.
        for (HRTF::Direction& d : shell.directions) d = {next(), next(), next()};
    }
    return set;
}

std::vector<unsigned char> write(const HRTF& set) {
    // A null block with a size of 0 asks how many bytes are needed; the second call fills them.
    size_t size = 0;
    EXPECT_TRUE(HRTF::writeInternalHRTF(nullptr, size, set));
    std::vector<unsigned char> file(size);
    EXPECT_TRUE(HRTF::writeInternalHRTF(file.data(), size, set));
    return file;
}

TEST(HRTFFile, ReadsBackWhatItWrote) {
    // Ten taps need a spectrum of 16, so 9 bins. Sampled magnitudes and logarithms have a delay
    // with each filter, 9 + 1 floats, as many as the 10 taps, which have none: 48 + 8 + 2 · 3 · 10
    // · 4 + 36 = 332 both times. The 36 bytes are three directions, which harmonics do without.
    const struct {
        Representation representation;
        Domain domain;
        size_t shellCount, size;
    } cases[] = {
        {Representation::Sampled, Domain::Time, 1, 332},
        {Representation::Sampled, Domain::Magnitude, 2, 48 + 2 * (8 + 2 * 3 * (9 + 1) * 4 + 36)},
        {Representation::Sampled, Domain::LogMagnitude, 1, 332},
        {Representation::SphericalHarmonics, Domain::Spectrum, 1, 48 + 8 + 2 * 3 * 16 * 4},
        {Representation::SphericalHarmonics, Domain::LogMagnitude, 0, 48},
    };
    for (const auto& c : cases) {
        const HRTF set = numberedSet(c.representation, c.domain, c.shellCount);
        const auto file = write(set);
        EXPECT_EQ(file.size(), c.size);

        HRTF read;
        ASSERT_TRUE(HRTF::readInternalHRTF(file.data(), file.size(), read));
        EXPECT_EQ(read.domain(), c.domain);
        EXPECT_EQ(read.representation(), c.representation);
        EXPECT_EQ(read.length(), 10u);
        EXPECT_EQ(read.sampleRate(), 48000.0f);
        ASSERT_EQ(read.shellCount(), c.shellCount);
        for (size_t i = 0; i < c.shellCount; ++i) {
            EXPECT_EQ(read.shell(i).radius, set.shell(i).radius);
            EXPECT_EQ(read.shell(i).delays.size(), set.shell(i).delays.size());
            EXPECT_EQ(read.shell(i).directions.size(), set.shell(i).directions.size());
        }
        // Covers the values too, −∞ included, which the comparisons above leave out.
        EXPECT_EQ(write(read), file);
    }
}

TEST(HRTFFile, HasItsBytesInThePlacesThatOtherProgramsKnow) {
    using namespace std::string_view_literals;
    // clang-format off
    constexpr auto bytes =
        "QEVAHRTF" "\0\0" "\1\0" "\0\0\0\0"         // flags, version 1
        "\0\0\0\0" "\2\0\0\0" "\1\0\0\0"            // sampled, magnitudes, one shell
        "\2\0\0\0" "\2\0\0\0" "\2\0\0\0"            // channels, taps, values of a filter
        "\0\0\0\0\0\x70\xE7\x40"                    // 48000 Hz
        "\2\0\0\0" "\0\0\xC0\x3F"                   // two samples at 1.5 m
        "\0\0\x80\x3F" "\0\0\x00\x40" "\0\0\x40\x40" "\0\0\x80\x40" // left: 1 2, 3 4
        "\0\0\xA0\x40" "\0\0\xC0\x40" "\0\0\xE0\x40" "\0\0\x00\x41" // right: 5 6, 7 8
        "\0\0\x10\x41" "\0\0\x20\x41" "\0\0\x30\x41" "\0\0\x40\x41" // delays: 9 10, 11 12
        "\0\0\x50\x41" "\0\0\x60\x41" "\0\0\x70\x41"                // direction 13 14 15
        "\0\0\x80\x41" "\0\0\x88\x41" "\0\0\x90\x41"sv;             // direction 16 17 18
    // clang-format on
    const std::vector<unsigned char> file(bytes.begin(), bytes.end());
    HRTF set;
    ASSERT_TRUE(HRTF::readInternalHRTF(file.data(), file.size(), set));
    EXPECT_EQ(set.domain(), Domain::Magnitude);
    EXPECT_EQ(set.sampleRate(), 48000.0f);
    ASSERT_EQ(set.shellCount(), 1u);
    const HRTF::Shell& shell = set.shell(0);
    EXPECT_EQ(shell.radius, 1.5f);
    for (size_t s = 0; s < 2; ++s) {
        for (size_t ear = 0; ear < 2; ++ear) {
            // Each ear holds all its samples in turn: the right ear's second value in the second
            // sample is 1 + 4 + 2 + 1 = 8.
            for (size_t k = 0; k < 2; ++k)
                EXPECT_EQ(shell.filter(ear, s)[k], float(1 + 4 * ear + 2 * s + k));
            EXPECT_EQ(shell.delays.row(ear)[s], float(9 + 2 * ear + s));
        }
        for (size_t axis = 0; axis < 3; ++axis)
            EXPECT_EQ(shell.directions[s][axis], float(13 + 3 * s + axis));
    }
    EXPECT_EQ(write(set), file);
}

/// Conversions take memory by what a file says, not by its size.
TEST(HRTFFile, RefusesWhatWouldTakeFarTooMuchMemory) {
    const auto isRead = [](const HRTF& set) {
        const auto file = write(set);
        HRTF read;
        return HRTF::readInternalHRTF(file.data(), file.size(), read);
    };
    constexpr auto sampled = Representation::Sampled,
                   harmonics = Representation::SphericalHarmonics;
    // Either side of both limits. These sets have no shells, so the header alone decides.
    const struct {
        size_t channels, length;
        bool isRead;
    } formats[] = {{1024, 10, true}, {1025, 10, false}, {2, 65536, true}, {2, 65537, false}};
    for (const auto& f : formats)
        EXPECT_EQ(isRead(HRTF(f.channels, f.length, 48000, sampled, Domain::Time)), f.isRead)
            << f.channels << " channels, " << f.length << " taps";

    // All shells but the last have sampleCount samples, and the last has lastSampleCount. 2601 is
    // 51², the coefficients of order 50: a single shell of that order after 99 of order 0 is
    // enough for a refusal.
    const struct {
        const char* name;
        Representation representation;
        size_t channels, length, shellCount, sampleCount, lastSampleCount;
        bool isRead;
    } cases[] = {
        {"A shell without samples", sampled, 2, 65536, 1, 0, 0, false},
        {"Every degree", sampled, 1, 16, 1, 0, 360 * 180, true},
        {"Many distances", harmonics, 2, 256, 100, 16, 16, true},
        {"Many tiny shells", sampled, 2, 1, 1000, 1, 1, false},
        {"Many tiny shells, and one that sets their order", harmonics, 1, 1, 100, 1, 2601, false},
    };
    for (const auto& c : cases) {
        HRTF set(c.channels, c.length, 48000, c.representation, Domain::Magnitude);
        for (size_t i = 1; i <= c.shellCount; ++i) {
            const bool isLast = i == c.shellCount;
            HRTF::Shell& shell =
                set.editShell(set.addShell(float(i), isLast ? c.lastSampleCount : c.sampleCount));
            // Plain zeros, so that no value can be the cause of a refusal.
            std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
            std::fill_n(shell.delays.data(), shell.delays.size(), 0.0f);
            std::fill_n(shell.directions.data(), shell.directions.size(), HRTF::Direction{});
        }
        EXPECT_EQ(isRead(set), c.isRead) << c.name;
    }
}

TEST(HRTFFile, RefusesDamagedFilesAndLeavesTheSetAlone) {
    const auto file = write(numberedSet(Representation::Sampled, Domain::Magnitude, 2));
    HRTF set = numberedSet(Representation::SphericalHarmonics, Domain::Time, 1);
    const auto before = write(set);
    const uint64_t serialNumber = set.serialNumber();

    // Each shorter length must fail, whether the cut falls into the header, a shell's first 8
    // bytes or its last float.
    for (size_t size = 0; size < file.size(); ++size) {
        // A block of its own, so that the address sanitizer sees its end.
        const std::vector<unsigned char> cut(file.begin(), file.begin() + long(size));
        EXPECT_FALSE(HRTF::readInternalHRTF(cut.data(), cut.size(), set)) << size;
    }

    const double notARate = NAN, zero = 0.0, tooHigh = 1e300;
    const float notANumber = NAN, tooLoud = 2e6f, tooLate = 48001;
    // Offsets in the first shell: 48 bytes of header and 8 of sample count and radius, then 2 · 3
    // · 9 floats of filters, 216 bytes, then 2 · 3 delays, 24 bytes.
    constexpr size_t filters = 48 + 8, delays = filters + 216, directions = delays + 24;
    // The 9 values per filter at offset 36 follow from the domain and the 10 taps, so even a
    // plausible 8 is refused. Of two, just the first one or two bytes are copied, which takes a
    // little-endian machine.
    const uint32_t ones = 0xFFFFFFFF, two = 2, smaller = 8;
    const struct {
        size_t offset;
        const void* value;
        size_t size;
    } damages[] = {
        {7, &two, 1},
        {10, &two, 2},
        {16, &ones, 4},
        {20, &ones, 4},
        {24, &ones, 4},
        {28, &ones, 4},
        {32, &ones, 4},
        {36, &ones, 4},
        {36, &smaller, 4},
        {40, &notARate, 8},
        {40, &zero, 8},
        {40, &tooHigh, 8},
        {48, &ones, 4},
        {52, &notANumber, 4},
        {filters, &notANumber, 4},
        {filters, &tooLoud, 4},
        {delays, &notANumber, 4},
        {delays, &tooLate, 4},
        {directions, &notANumber, 4},
    };
    for (const auto& damage : damages) {
        auto damaged = file;
        std::memcpy(&damaged[damage.offset], damage.value, damage.size);
        EXPECT_FALSE(HRTF::readInternalHRTF(damaged.data(), damaged.size(), set)) << damage.offset;
    }
    // Not even the serial number may move, as nothing was replaced.
    EXPECT_EQ(set.serialNumber(), serialNumber);
    EXPECT_EQ(write(set), before);

    auto loud = file;
    // Loud, but below the limit: 2e6 is refused and this must pass.
    const float bearable = 1e5f;
    std::memcpy(&loud[filters], &bearable, 4);
    EXPECT_TRUE(HRTF::readInternalHRTF(loud.data(), loud.size(), set));
}

TEST(HRTFFile, LimitsLogarithmsWhereTheyAreDecoded) {
    // The values are decimal logarithms: 6 stands for a magnitude of 1e6, and 7 is refused on
    // reading. A single coefficient of harmonics is not yet the magnitude in a direction, so 1e5
    // is read, and the limit takes effect when the filter is decoded.
    const struct {
        Representation representation;
        float value;
        bool isRead;
    } cases[] = {{Representation::Sampled, 7, false},
                 {Representation::Sampled, 6, true},
                 {Representation::SphericalHarmonics, 1e5f, true}};
    for (const auto& c : cases) {
        HRTF set(1, 16, 48000, c.representation, Domain::LogMagnitude), read;
        HRTF::Shell& shell = set.editShell(set.addShell(1, 1));
        std::fill_n(shell.filters.data(), shell.filters.size(), c.value);
        shell.delays[0] = 0;
        std::fill_n(shell.directions.data(), shell.directions.size(), HRTF::Direction{});
        const auto file = write(set);
        EXPECT_EQ(HRTF::readInternalHRTF(file.data(), file.size(), read), c.isRead) << c.value;
        if (!c.isRead) continue;

        float taps[16];
        HRTF::ThreadLocalData scratch;
        read.convertFilter(Domain::LogMagnitude, Domain::Time, HRTF::Phase::Minimum,
                           read.shell(0).filter(0, 0), taps, scratch);
        // A flat spectrum becomes one pulse at tap 0 with the magnitude as its height. Without the
        // limit, 10 to the power of 1e5 would be infinite.
        EXPECT_NEAR(taps[0], 1e6f, 10) << c.value;
    }
}

TEST(HRTFFile, SaysWhenItCouldNotBeWritten) {
    const HRTF set = numberedSet(Representation::Sampled, Domain::Time, 1);
    // One byte less than the 332 needed.
    std::vector<unsigned char> block(331);
    size_t size = block.size();
    EXPECT_FALSE(HRTF::writeInternalHRTF(block.data(), size, set));
    EXPECT_FALSE(HRTF::writeInternalHRTF(nullptr, size, set));
    EXPECT_FALSE(HRTF::writeInternalHRTF(static_cast<const char*>(nullptr), set));
    // The system notices only when the file is closed.
    EXPECT_FALSE(HRTF::writeInternalHRTF("/dev/full", set));

    const TemporaryFile file;
    HRTF read;
    EXPECT_TRUE(HRTF::writeInternalHRTF(file.path(), set));
    EXPECT_TRUE(HRTF::readInternalHRTF(file.path(), read));
    std::filesystem::remove(file.path());
    // The failed read must leave the set from the read before it, which the next line compares.
    EXPECT_FALSE(HRTF::readInternalHRTF(file.path(), read));
    EXPECT_EQ(write(read), write(set));
}

TEST(Serializer, MemoryStreamsStopAtTheirEnds) {
    uint8_t bytes[4] = {1, 2, 3, 4};
    qeva::MemoryStream stream{bytes, 4};
    uint8_t read[4] = {};
    // A seek returns the position it ends at. One that would leave the block changes nothing
    // rather than stopping at the edge: from 4, INT64_MIN gives 4 and not 0. Reads are shortened:
    // at position 3, one of the four bytes asked for is left. At the end nothing can be written.
    EXPECT_EQ(qeva::memorySeekCallback(&stream, -1), 0);
    EXPECT_EQ(qeva::memorySeekCallback(&stream, 3), 3);
    EXPECT_EQ(qeva::memoryReadCallback(&stream, read, 4), 1u);
    EXPECT_EQ(read[0], 4);
    EXPECT_EQ(qeva::memorySeekCallback(&stream, INT64_MIN), 4);
    EXPECT_EQ(qeva::memorySeekCallback(&stream, INT64_MAX), 4);
    EXPECT_EQ(qeva::memoryWriteCallback(&stream, read, 1), 0u);
}

} // namespace
