/*
 * Checks how an HRTF lays out and owns its data: the room for a filter in each domain, the order
 * of the shells, what a resize keeps, what copies and moves carry over, and when the serial number
 * changes. A shell's index is its place in the order of radii, so it can change when a shell is
 * added or gets another radius.
 */
#include "hrtf/HRTF.h"

#include <gmock/gmock.h>

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Representation = HRTF::Representation;
using testing::ElementsAre;

std::vector<float> radii(const HRTF& set) {
    std::vector<float> radii;
    for (size_t i = 0; i < set.shellCount(); ++i) radii.push_back(set.shell(i).radius);
    return radii;
}

TEST(PropagationHRTF, FiltersGetTheRoomThatTheirDomainNeeds) {
    // The transform is the smallest power of two that holds the length, 256 for 129 taps.
    // Magnitudes take fftSize / 2 + 1 = 129 values and spectra all 256. The stride rounds up to a
    // multiple of 4, so 129 becomes 132.
    const struct {
        size_t length;
        Domain domain;
        size_t fftSize, values, stride;
    } cases[] = {
        {100, Domain::Time, 128, 100, 100},
        {129, Domain::Time, 256, 129, 132},
        {129, Domain::Spectrum, 256, 256, 256},
        {129, Domain::Polar, 256, 256, 256},
        {129, Domain::Magnitude, 256, 129, 132},
        {256, Domain::LogMagnitude, 256, 129, 132},
        {2, Domain::Time, 2, 2, 4},
    };
    for (const auto& c : cases) {
        HRTF set;
        set.setDomain(c.domain);
        set.setLength(c.length);
        EXPECT_EQ(set.fftSize(), c.fftSize) << c.length;
        EXPECT_EQ(set.valuesPerFilter(), c.values) << c.length;
        EXPECT_EQ(set.stride(), c.stride) << c.length;
    }
}

TEST(PropagationHRTF, ShellsStaySortedByRadius) {
    HRTF set(2, 8, 48000.0f, Representation::Sampled, Domain::Time);
    EXPECT_EQ(set.addShell(2.0f, 10), 0u);
    EXPECT_EQ(set.addShell(1.0f, 11), 0u);
    EXPECT_EQ(set.addShell(3.0f, 12), 2u);
    // Among equal radii the new shell goes last: the one with 11 samples stays at 0 and this one
    // gets 1.
    EXPECT_EQ(set.addShell(1.0f, 13), 1u);
    EXPECT_THAT(radii(set), ElementsAre(1.0f, 1.0f, 2.0f, 3.0f));
    EXPECT_EQ(set.shell(1).sampleCount, 13u);

    // The shell with 11 samples moves from the front to the end, and the others move down one
    // place.
    EXPECT_EQ(set.setShellRadius(0, 4.0f), 3u);
    EXPECT_THAT(radii(set), ElementsAre(1.0f, 2.0f, 3.0f, 4.0f));
    EXPECT_EQ(set.shell(3).sampleCount, 11u);
}

TEST(PropagationHRTF, ShellsKeepTheSamplesThatBothSizesShare) {
    HRTF set(2, 8, 48000.0f, Representation::Sampled, Domain::Magnitude);
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, 3));
    for (size_t c = 0; c < 2; ++c) {
        for (size_t s = 0; s < 3; ++s) {
            shell.filter(c, s)[0] = shell.delays.row(c)[s] = float(10 * c + s);
            shell.directions[s] = {float(s), 0.0f, 1.0f};
        }
    }
    // Shrinks from 3 samples to 2, then grows to 4. Samples 0 and 1 exist in all three sizes, so
    // their values must survive both steps.
    for (const size_t count : {2, 4}) {
        set.setShellSampleCount(0, count);
        ASSERT_EQ(shell.directions.size(), count);
        for (size_t c = 0; c < 2; ++c) {
            for (size_t s = 0; s < 2; ++s) {
                EXPECT_EQ(shell.filter(c, s)[0], float(10 * c + s)) << count;
                EXPECT_EQ(shell.delays.row(c)[s], float(10 * c + s)) << count;
                EXPECT_EQ(shell.directions[s][0], float(s)) << count;
            }
        }
    }
}

TEST(PropagationHRTF, CopiesOwnTheirShells) {
    HRTF copy;
    {
        HRTF set(1, 4, 22050.0f, Representation::SphericalHarmonics, Domain::Time);
        set.editShell(set.addShell(1.5f, 1)).filter(0, 0)[3] = 7.0f;
        copy = set;
        // The source changes and then goes out of scope, so the copy keeps its 7 only if it has
        // memory of its own.
        set.editShell(0).filter(0, 0)[3] = 8.0f;
    }
    // A set assigned to itself must not drop its shells before it copies them.
    copy = static_cast<const HRTF&>(copy);
    ASSERT_EQ(copy.shellCount(), 1u);
    EXPECT_EQ(copy.shell(0).filter(0, 0)[3], 7.0f);
    EXPECT_EQ(copy.shell(0).radius, 1.5f);
    EXPECT_EQ(copy.sampleRate(), 22050.0f);
    EXPECT_EQ(copy.representation(), Representation::SphericalHarmonics);

    HRTF taken;
    taken = std::move(copy);
    EXPECT_EQ(taken.shellCount(), 1u);
    EXPECT_EQ(copy.shellCount(), 0u);
}

TEST(PropagationHRTF, EveryChangeRenewsTheSerialNumber) {
    HRTF set(1, 4, 48000.0f, Representation::Sampled, Domain::Spectrum);
    const HRTF other = set;
    HRTF third;
    // The numbers of the other two sets count as seen too, so assigning or moving from them must
    // not hand over theirs.
    std::vector<uint64_t> seen{set.serialNumber(), other.serialNumber(), third.serialNumber()};
    const float curve[3] = {1.0f, 1.0f, 1.0f};
    // The order matters: the edits of shell 0 need the shell that the first change adds, so
    // clearShells comes after them.
    const std::function<void()> changes[] = {
        [&] { set.addShell(1.0f, 4); },       [&] { set.editShell(0); },
        [&] { set.setShellRadius(0, 2.0f); }, [&] { set.setShellSampleCount(0, 5); },
        [&] { set.applyEQCurve(curve); },     [&] { set.setSampleRate(44100.0f); },
        [&] { set.clearShells(); },           [&] { set = other; },
        [&] { set = std::move(third); },
    };
    for (const auto& change : changes) {
        change();
        EXPECT_THAT(seen, testing::Not(testing::Contains(set.serialNumber()))) << seen.size();
        seen.push_back(set.serialNumber());
    }
}

} // namespace
