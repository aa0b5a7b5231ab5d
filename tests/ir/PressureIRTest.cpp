/*
 * Builds impulse responses of a source and listener pair from diffuse bins, reflections and direct
 * sound, and compares them with sums, closed formulas or the same sound sent another way. The
 * tests fill a PairResponse, usually set its length, and call build with a number of channels:
 * harmonics without ears, ear signals after giveEars. What is put in stays until it is reset, so
 * tests that reuse one object clear the indirect sound before the next case. The last test calls
 * buildPressureIR itself, to count allocations without the helper around it.
 */
#include <gmock/gmock.h>

#include "ir/PairResponse.h"
#include "platform/AllocationCount.h"

using namespace qeva;
using math::Vector4;
using Channels = PairResponse::Channels;

namespace {

// No component is 0 and no two are equal in size, so the three first-order harmonics take part and
// a swapped axis or sign shows up.
const Vector4 oblique = normalize(Vector4(0.5f, -0.3f, 0.8f));

/// Partitions 1 and 4 are full of diffuse sound; the others have no bins, but a reflection.
void fillPartition(PairResponse& r, size_t index) {
    if (index != 1 && index != 4)
        return r.addReflection({1, 2, 3, 4}, oblique, r.middleOf(512 * index + 400));
    // Fills the 512 samples of one partition. The second sound comes from one side only, so the
    // mixture has a direction other than that of the first.
    for (size_t n = 512 * index; n < 512 * index + 512; ++n) {
        r.addDiffuse({0.04f, 0.03f, 0.02f, 0.01f}, oblique, n);
        r.addDiffuse(0.02f, {-1, 0, 0}, n);
    }
}

} // namespace

TEST(PressureIR, IsTheSumOfItsPartitions) {
    for (const bool isBinaural : {false, true}) {
        PairResponse r;
        if (isBinaural) r.giveEars();
        // Partition 4 starts at sample 2048, so 2501 cuts it after 453 of its 512 samples: the
        // response may end in the middle of a partition.
        const size_t channels = isBinaural ? 2 : 4, length = 2501;
        // Clears only the indirect sound, so the ears given above stay. The length is the same for
        // each call, whichever partitions are filled, so that the parts can be added sample by
        // sample.
        const auto buildWith = [&](size_t first, size_t end) {
            r.pair.resetIndirectIR();
            for (size_t i = first; i < end; ++i) fillPartition(r, i);
            r.setLength(length);
            return r.build(channels);
        };

        Channels sum(channels, signals::Samples(length));
        for (size_t i = 0; i < 5; ++i) {
            const Channels part = buildWith(i, i + 1);
            EXPECT_GT(signals::energy(part[0]), 0.01) << i;
            // Division drops the place within the partition: a reflection at sample 2 * 512 + 400
            // = 1424 gives 2. A part that sounded in an earlier partition would fail here.
            EXPECT_EQ(signals::onset(part[0]) / 512, i);
            for (size_t c = 0; c < channels; ++c)
                for (size_t n = 0; n < length; ++n) sum[c][n] += part[c][n];
        }
        // The sum adds its parts in another order than a single build does, so the two agree only
        // up to rounding.
        EXPECT_LT(relativeError(buildWith(0, 5), sum), 1e-5) << isBinaural;
    }
}

TEST(PressureIR, HasAnEchoWithoutDiffuseSound) {
    PairResponse r;
    // 0.0126 s * 44100 = 555.66, which falls in sample 555.
    r.addReflection(1, {1, 0, 0}, 0.0126f);
    r.addReflection(1, {1, 0, 0}, r.middleOf(1067)); // just too late
    // 555 + 512 = 1067 leaves one partition's length from the echo on. The last sample is 1066, so
    // the second reflection lies just beyond the end.
    r.setLength(1067);
    const Channels ir = r.build(9);

    ASSERT_EQ(ir[0].size(), 1067u);
    EXPECT_EQ(signals::onset(ir[0], 0, 1e-5f), 555u);
    EXPECT_NEAR(ir[0][555], 0.1173f, 1e-4f);
    // The bands add up to an all-pass filter, so this is Y₀² = 1 / 4π.
    EXPECT_NEAR(signals::energy(ir[0]), 0.0795, 0.0008);
    // Along +x the harmonic with index 3 is -√(3 / 4π) and the constant one is √(1 / 4π), hence
    // the factor of -√3.
    EXPECT_NEAR(ir[3][555], -std::sqrt(3.0f) * ir[0][555], 1e-5f);
    // Harmonics 1 and 2 vanish along x, but 6 and 8 would not. They are silent because the pair
    // holds no second order, and the surplus channels must come out as zeros.
    for (const size_t c : {1, 2, 4, 5, 6, 7, 8}) EXPECT_LT(signals::energy(ir[c]), 1e-12) << c;

    // Compared exactly: the number of channels asked for must not change the first one.
    EXPECT_EQ(r.build(1), Channels{ir[0]});
}

TEST(PressureIR, LosesNoReflectionAtThePartitionsEdges) {
    PairResponse r;
    for (uint32_t edge = 512; edge < 40 * 512; edge += 512) {
        const float time = float(edge) / 44100;
        // The edge itself and the nearest floats on both sides of it. Rounding decides which
        // partition gets the reflection, so the expected sample below comes from the same float
        // product.
        for (const float seconds : {std::nextafter(time, 0.0f), time, std::nextafter(time, 1.0f)}) {
            r.pair.resetIndirectIR();
            r.addReflection(1, oblique, seconds);
            // Reaches past the 512 samples that follow an echo at the edge.
            r.setLength(edge + 600);
            const signals::Samples ir = r.build(1)[0];
            EXPECT_EQ(signals::onset(ir, 0, 0.05f), size_t(seconds * 44100)) << seconds;
        }
    }
}

TEST(PressureIR, PlaysDiffuseEnergyAsNoiseOfAThirdOfIt) {
    PairResponse r;
    constexpr size_t length = 44100;
    for (size_t n = 0; n < length; ++n) {
        // Two halves from opposite directions cancel in the first-order harmonics, while the
        // energies of the whole second add up to 1.
        r.addDiffuse(0.5f / length, oblique, n);
        r.addDiffuse(0.5f / length, -oblique, n);
    }
    const Channels ir = r.build(4);
    // From no direction, so each harmonic gets as much. 44,100 samples of noise vary by under 1 %,
    // and 1 in 16 random vectors is too short.
    constexpr double expected = 1 / (3 * 4 * std::numbers::pi);
    for (const signals::Samples& channel : ir)
        EXPECT_NEAR(signals::energy(channel), expected, 0.04 * expected);
}

// The direct sound gets to the ears by sums of spectra alone, and so checks the partitions'
// weights, products and transforms.
TEST(PressureIR, HearsAReflectionAsItHearsTheDirectSound) {
    for (const uint32_t bands : {4, 8, 12}) {
        for (uint32_t order = 0; order <= 5; ++order) {
            PairResponse r({bands, order});
            r.giveEars(nullptr, order);
            // A quarter turn about the y axis, so both kinds of sound have to be turned into the
            // head's frame.
            r.turnHead({{0, 0, -1}, {0, 1, 0}, {1, 0, 0}});
            r.setDirect({{{1, 4, 0.25f, 2}, oblique}}, false, order);
            Channels expected = r.build(2);
            for (signals::Samples& ear : expected) { // it wraps around within its transform
                ear.resize(1024);
                // Turning right by 37 brings the wrapped last samples to the front. With the 512
                // zeros before them the direct sound is late by 549 samples, as the reflection
                // below is, and has 512 + 1024 = 1536 samples.
                std::ranges::rotate(ear, ear.end() - 37);
                ear.insert(ear.begin(), 512, 0.0f);
            }

            // Without this the second build would hold the direct sound as well as the reflection.
            r.pair.asyncDirectIR.reset();
            r.addReflection({1, 4, 0.25f, 2}, oblique, r.middleOf(512 + 37));
            r.setLength(1536);
            EXPECT_LT(relativeError(r.build(2), expected), 1e-5) << bands << " " << order;
            // Bounds the working memory in bytes even for 12 bands and order 5, which has 36
            // harmonics.
            EXPECT_LT(r.thread.scratch.capacity() * sizeof(float), 400'000u);
        }
    }
}

TEST(PressureIR, HasTwoEarsWhateverTheSetAndTheLayoutHave) {
    // Filters that differ by direction, so that all harmonics count.
    const auto responseThrough = [](const std::vector<size_t>& impulses, bool isPoint) {
        HRTF set = impulseSet(32, impulses);
        HRTF::Shell& shell = set.editShell(0);
        // Changes the second ear only: sample 9 of its filter becomes the x component of the
        // filter's direction.
        for (size_t s = 0; s < shell.sampleCount; ++s)
            shell.filter(1, s)[9] = shell.directions[s][0];
        PairResponse r({4, 1, 48000});
        r.giveEars(&set, 1);
        r.setDirect({{1, oblique}}, isPoint, 1);
        fillPartition(r, 1);
        return r.build(impulses.size());
    };
    for (const bool isPoint : {false, true}) {
        Channels expected = responseThrough({3, 8}, isPoint);
        // The set with four impulses is asked for four channels. The first two must match those of
        // the two-eared set and the others must be silent.
        expected.resize(4, signals::Samples(1024));
        EXPECT_LT(relativeError(responseThrough({3, 8, 5, 6}, isPoint), expected), 1e-4) << isPoint;
    }
}

TEST(PressureIR, IsEmptyWithoutSound) {
    PairResponse r;
    // Four channels without samples, which is not the same as four channels of zeros.
    EXPECT_EQ(r.build(4), Channels(4));
}

TEST(PressureIR, AllocatesNothingOnceItsThreadHasGrown) {
    PairResponse r;
    r.giveEars();
    for (size_t i = 0; i < 5; ++i) fillPartition(r, i);
    r.setDirect({{1, oblique}}, true);
    const PressureIRRequest request = r.prepare(2);
    buildPressureIR(request, r.thread);

    // Counting starts after the first build has grown the thread's buffers. The calls of setDirect
    // are counted too, so they have to manage with the storage of the first one.
    const AllocationCount count;
    for (const bool isPoint : {false, true}) {
        r.setDirect({{1, -oblique}}, isPoint);
        buildPressureIR(request, r.thread);
    }
    EXPECT_EQ(count.sinceStart(), 0u);
}
