/*
 * Converts a small set of impulses between combinations of length, sample rate, representation and
 * domain, and checks that the loudness from each direction survives. harmonicSet() samples gain()
 * at a few directions and has convertFormat() fit harmonics to the result. The first test takes
 * that set to a source format, from there to a target format, and then to sampled magnitudes,
 * which can be compared with gain() directly. The second asks for lengths, rates and formats that
 * can't exist, and expects a refusal.
 */
#include <limits>

#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;
using Phase = HRTF::Phase;
using Representation = HRTF::Representation;

namespace {

/// What the ears of the set below hear of a sound from a direction.
float gain(size_t ear, const HRTF::Direction& d) { return ear == 0 ? 0.8f - 0.2f * d[0] : 0.5f; }

/// Impulses, in harmonics of order 1. Ear 1 hears 4 taps later.
HRTF harmonicSet() {
    // gain() is linear in the direction, so harmonics of order 1 can hold it without loss: ear 0
    // hears 0.6 from (1, 0, 0) and 1.0 from (−1, 0, 0).
    const Directions directions = evenDirections(1);
    HRTF sampled(2, 64, 48000.0f, Representation::Sampled, Domain::Time);
    HRTF::Shell& shell = addSampledShell(sampled, directions);
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    for (size_t s = 0; s < directions.size(); ++s)
        for (const size_t ear : {0, 1})
            shell.filter(ear, s)[20 + 4 * ear] = gain(ear, directions[s]);
    HRTF set;
    EXPECT_TRUE(sampled.convertFormat(set, 64, 48000.0f, Representation::SphericalHarmonics,
                                      Domain::Time, {}, {.order = 1}, nullptr));
    return set;
}

TEST(HRTFFormat, EveryFormatCanBecomeAnyOther) {
    const HRTF::SHConversion order3 = {.order = 3};
    struct Format {
        size_t length;
        float sampleRate;
        Representation representation;
        Domain domain;
    };
    // Checks with EXPECT, since ASSERT returns without a value and doesn't compile in a function
    // that returns one.
    const auto convert = [&](const HRTF& from, const Format& to) {
        HRTF result;
        EXPECT_TRUE(from.convertFormat(result, to.length, to.sampleRate, to.representation,
                                       to.domain, {}, order3, nullptr));
        EXPECT_EQ(result.length(), to.length);
        EXPECT_EQ(result.sampleRate(), to.sampleRate);
        EXPECT_EQ(result.representation(), to.representation);
        EXPECT_EQ(result.domain(), to.domain);
        return result;
    };

    std::vector<Format> formats;
    // Only the first pair spells out its type. The braces after it become pair<int, float> too,
    // hence the cast to size_t below. Length is the outermost loop, so the ten formats of 64 taps
    // come first.
    for (const auto& [length, rate] : {std::pair(64, 48000.0f), {100, 48000.0f}, {160, 96000.0f}})
        for (const Representation r : {Representation::Sampled, Representation::SphericalHarmonics})
            for (const Domain domain : {Domain::Time, Domain::Spectrum, Domain::Magnitude,
                                        Domain::LogMagnitude, Domain::Polar})
                formats.push_back({size_t(length), rate, r, domain});

    const HRTF original = harmonicSet();
    // The first 10 formats have the original's length and rate, so sources differ from it only in
    // representation and domain. Each is converted to all 30 formats, its own included.
    for (size_t i = 0; i < 10; ++i) {
        const HRTF source = convert(original, formats[i]);
        for (const Format& format : formats) {
            SCOPED_TRACE(testing::Message()
                         << int(source.representation()) << int(source.domain()) << " to "
                         << int(format.representation) << int(format.domain) << ", "
                         << format.length << " taps");
            const HRTF result = convert(source, format);
            // An impulse is equally loud at all frequencies, so a bin must equal the gain,
            // whatever frequency the length and rate give it.
            const HRTF heard = convert(result, {format.length, format.sampleRate,
                                                Representation::Sampled, Domain::Magnitude});
            const HRTF::Shell& shell = heard.shell(0);
            for (size_t s = 0; s < shell.sampleCount; ++s)
                for (const size_t ear : {0, 1})
                    for (const size_t bin : {0, 5, 10})
                        ASSERT_NEAR(shell.filter(ear, s)[bin], gain(ear, shell.directions[s]),
                                    0.02f)
                            << ear << " " << bin;
        }
    }
}

TEST(HRTFFormat, RefusesWhatNoSetCanBe) {
    const HRTF set = harmonicSet();
    const float infinity = std::numeric_limits<float>::infinity();
    // Infinity minus infinity is NaN. It compares false with everything, so a check like rate <= 0
    // alone would let it through.
    for (const auto& [length, rate] : {std::pair(0, 48000.0f),
                                       {64, 0.0f},
                                       {64, -1.0f},
                                       {64, infinity},
                                       {64, infinity - infinity}}) {
        // Starts as a copy with one shell, so that the count below shows whether a refusal left
        // the output alone.
        HRTF output = set;
        EXPECT_FALSE(set.convertFormat(output, size_t(length), rate, Representation::Sampled,
                                       Domain::Time, {}, {}, nullptr));
        EXPECT_EQ(output.shellCount(), 1u) << length << " " << rate;
    }
    HRTF output;
    EXPECT_FALSE(
        set.convertFormat(output, 64, 48000.0f, Representation(2), Domain::Time, {}, {}, nullptr));
    EXPECT_FALSE(set.convertFormat(output, 64, 48000.0f, Representation::Sampled, Domain(5), {}, {},
                                   nullptr));
}

} // namespace
