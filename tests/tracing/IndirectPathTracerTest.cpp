/*
 * Holds the energy, delay and keys of reflected sound in simple rooms to values worked out by
 * hand. A test builds a scene, adds surfaces, a listener and sources, and calls update, after
 * which it reads the energy and delays of a pair. Where single contributions matter, traceByHand
 * runs the tracer once more on the updated scene, with a worker and random state of the test's
 * own. The sphere makes paths alike and allows tight tolerances, the floor compares with an
 * integral, and the boxes with diffuse-field theory, more loosely.
 */
#include "tracing/IndirectPathTracer.h"

#include "scene/pairs/PropagationPathContribution.h"
#include "tracing/LobedDirectivity.h"
#include "tracing/ReflectingScene.h"

namespace qeva {
namespace {

using math::AffineTransform;
using math::Vector4;

constexpr double pi = std::numbers::pi;

// The tolerance is a share of the expected value: 0.03 of 0.7958 allows 0.024 either way. An
// expected 0 leaves no tolerance at all, so the value must then be exactly 0.
#define EXPECT_WITHIN(value, expected, share) EXPECT_NEAR(value, expected, (share) * (expected))

/// Few enough paths of the first listener that their contributions stay in the worker's buffer.
std::span<const PropagationPathContribution<4>> traceByHand(ReflectingScene& t,
                                                            IndirectThreadData& worker,
                                                            uint32_t paths, uint32_t segments,
                                                            bool bidirectional = false) {
    worker.raysCast.addNew(0u);
    // The scale of one over the path count turns the sum over paths into their mean, so the
    // expected total doesn't depend on how many are traced. The scene must have been updated
    // before.
    const PathTracingRequest request{.scene = &t.asyncCopy(),
                                     .pathCount = paths,
                                     .maxBounces = segments,
                                     .maxTime = 10,
                                     .energyScale = 1.0f / float(paths),
                                     .rayOffset = 1e-4f};
    (bidirectional ? IndirectPathTracer::traceBidirectionalPaths
                   : IndirectPathTracer::traceBackwardPaths)(request, worker);
    // The span points into the worker's buffer and owns nothing, so the worker has to outlive it.
    return {worker.written().records<PropagationPathContribution<4>>(), worker.written().count()};
}

// --- A sphere around both, where every path brings the same ---

TEST(RoundRoom, GivesEachHitItsExactShare) {
    ReflectingScene t(false);
    t.addRoundRoom(0.5f);
    t.addListener();
    t.addSource();
    t.update();

    IndirectThreadData worker;
    worker.random = math::RandomFloats(1);
    const auto contributions = traceByHand(t, worker, 100, 5);
    // Each of 100 paths hits the wall five times and connects to the source at each hit. They lie
    // path by path, so i % 5 tells the hit, and i - i % 5 finds the first of the same path.
    ASSERT_EQ(contributions.size(), 500u);
    // A vertex stands up to 0.11 mm before the wall. That is nearer the source, and adds 1.1e-4.
    for (size_t i = 0; i < 500; ++i) {
        const int hit = int(i % 5) + 1; // ρc·Rᵏ ÷ (4πa²T)
        // The first hit brings 400 × 0.5 ÷ (16π × 100) = 0.0398, and each further one half of the
        // last.
        EXPECT_WITHIN(contributions[i].energy[3], 400 * std::pow(0.5, hit) / (16 * pi * 100), 2e-4);
        // The first two reflections have a key, as early ones do; from the third on it is 0.
        EXPECT_EQ(contributions[i].pathKey != 0, hit <= 2);
        EXPECT_EQ(distance(contributions[i].direction, contributions[i - i % 5].direction), 0);
    }
    EXPECT_WITHIN(contributions[0].delay, (4 - 1.125e-4) / 343, 1e-5);
}

// Five reflections add up to 400 × (0.5 + 0.25 + 0.125 + 0.0625 + 0.03125) ÷ 16π = 7.7091. Gains
// act on the amplitude, so the energy takes their squares, 9 and 0.25.
TEST(RoundRoom, HasTheSameEnergyInEveryBandOfEveryLayoutTimesTheSquaresOfTheGains) {
    for (uint64_t bands : {4, 8, 12}) {
        ReflectingScene t(false, bands);
        t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 5);
        t.addRoundRoom(0.5f);
        t.addListener()->gain = 3;
        t.addSource()->gain = 0.5f;
        t.update();
        for (size_t band = 0; band < bands; ++band)
            EXPECT_WITHIN(t.energy(band), 7.7091 * 9 * 0.25, 1e-4) << bands << " " << band;
    }
}

TEST(RoundRoom, GivesEachOfManyPairsItsOwnEnergyFromItsSourcesCentre) {
    ReflectingScene t(false);
    // Without clustering each source keeps its own pair, and pair i belongs to source i. The gains
    // differ, so energy booked to a wrong pair shows.
    t.setFlag(qevAudioContextFlag_SourceClustering, false);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 5);
    t.setPaths(10);
    t.addRoundRoom(0.5f);
    t.addListener();
    for (uint32_t i = 0; i < 130; ++i) {
        GeometricAudioSource* source = t.addSource({1, 0, 0});
        // Relative to the source, this leads from {1, 0, 0} back to the middle of the sphere, the
        // one place for which 7.7091 is worked out.
        source->centre = {-1, 0, 0};
        source->gain = 1 / float(i + 1);
    }
    t.update();
    for (uint32_t i = 0; i < 130; ++i)
        EXPECT_WITHIN(t.energy(0, i), 7.7091 / ((i + 1) * (i + 1)), 1e-4) << i;
}

// In 0.03 s sound goes 10.29 m, while ten segments of up to 4 m could go much further. The lower
// bound shows that connections are made right up to the limit, so the upper one isn't met merely
// for want of late paths.
TEST(RoundRoom, EndsEveryKindOfConnectionWhenTheSourcesTimeIsUp) {
    for (float radius : {0.0f, 0.2f}) {
        ReflectingScene t(true);
        t.addRoundRoom(0.5f);
        t.addListener();
        t.addSource({}, radius)->maxIRLength = 0.03f;
        t.update();

        IndirectThreadData worker;
        worker.random = math::RandomFloats(1);
        float latest = 0;
        for (const auto& contribution : traceByHand(t, worker, 50, 10, true))
            latest = std::max(latest, contribution.delay);
        EXPECT_LE(latest, 0.03f) << radius;
        EXPECT_GT(latest, 0.029f) << radius;
    }
}

// The untraced listener comes first and moves the traced one's pair from index 0 to 1. The
// energies must agree exactly, so the same paths have to meet the same cached ones in both scenes.
TEST(RoundRoom, JoinsAListenersPathsToTheCachesOfItsOwnPairs) {
    const auto energy = [](uint32_t untracedListeners) {
        ReflectingScene t(true);
        t.setPaths(50);
        t.addRoundRoom(0.5f);
        for (uint32_t i = 0; i < untracedListeners; ++i)
            t.addListener()->flags &= ~qevAudioListenerFlag_IndirectPaths;
        t.addListener();
        t.addSource();
        t.update();
        return t.energy(0, untracedListeners);
    };
    EXPECT_EQ(energy(1), energy(0));
}

TEST(RoundRoom, CachesTheDensitiesOfSourcePaths) {
    ReflectingScene t(true);
    t.addRoundRoom(0.5f);
    t.addListener();
    t.addSource();
    t.update();

    const SourcePathCache& cache = t.asyncCopy().sourcePathCaches[0];
    ASSERT_EQ(cache.pathCount(), 100u);
    for (uint32_t path = 0; path < 100; ++path) {
        ASSERT_EQ(cache.vertexCount(path), 10u);
        for (uint32_t v = 0; v < 10; ++v) {
            const PropagationPathVertex<4>& vertex = cache.vertices<4>(path)[v];
            EXPECT_WITHIN(vertex.misStep, 16 * pi, 0.01); // the sphere's area
            // Grows by 16π², about 158, with each vertex. At the first one both the expected value
            // and the tolerance are 0.
            EXPECT_WITHIN(vertex.misAccum * vertex.arrivalCosine, 16 * pi * pi * v, 0.01);
        }
    }
}

TEST(RoundRoom, LosesToTheAirWhatItsDelaySays) {
    for (bool bidirectional : {false, true}) {
        std::vector<PropagationPathContribution<4>> found[2];
        for (int isDamped : {0, 1}) {
            ReflectingScene t(bidirectional);
            t.scene->medium.damping = AudioSpectrum(float(isDamped));
            t.addRoundRoom(0.01f); // so dead that nothing reaches the cap
            t.addListener();
            t.addSource();
            t.update();
            IndirectThreadData worker;
            worker.random = math::RandomFloats(1);
            const auto contributions = traceByHand(t, worker, 50, 6, bidirectional);
            // Copied, because the worker that holds the records ends with this turn of the loop.
            found[isDamped].assign(contributions.begin(), contributions.end());
        }
        ASSERT_EQ(found[0].size(), found[1].size());
        // Backward paths connect at most once at each of 50 × 6 = 300 hits. More can only come
        // from joining them to cached source paths.
        EXPECT_EQ(found[0].size() > 300, bidirectional);
        // 343 times the delay is the length in metres, and 40 m divide the energy by ten: a path
        // of 4 m keeps 0.794. The same seed in both runs makes contribution i the same path.
        for (size_t i = 0; i < found[0].size(); ++i)
            EXPECT_WITHIN(found[1][i].energy[0] / found[0][i].energy[0],
                          std::pow(10, -343 * found[0][i].delay / 40), 1e-3);
    }
}

TEST(RoundRoom, HearsEachMemberOfAPairWithItsOwnDirectivity) {
    // Where 0.25 + 0.75x falls below 0, from x = -1 to -1/3, the lobe counts as 0. Half the
    // integral over the rest gives the mean of 1/3.
    HRTF lobe = lobedDirectivity();
    for (bool bidirectional : {false, true}) {
        // The given directivity goes to the first source alone, and the pair's energy is the mean
        // of both. Had one member's directivity served for the two, the quotient would be near 1/3
        // or 1 instead of 2/3.
        const auto energy = [&](HRTF* ofFirst) {
            ReflectingScene t(bidirectional);
            t.setPaths(10000, 10000);
            t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 8);
            t.addRoundRoom(0.8f);
            t.addListener({1.5f, 0, 0});
            t.addSource()->directivity = ofFirst;
            t.addSource();
            t.update();
            EXPECT_EQ(t.asyncCopy().pairs.size(), 1u);
            return t.energy();
        };
        // The lobe's mean is a third, and the listener hears its side a little more.
        EXPECT_NEAR(energy(&lobe) / energy(nullptr), (1 + 1 / 3.0) / 2, 0.04);
    }
}

TEST(RoundRoom, ADrawOfZeroPassesNoOpaqueWallAndReachesNoSourceThatIsOff) {
    ReflectingScene t(true);
    t.addRoundRoom(0.5f);
    t.addListener();
    GeometricAudioSource* source = t.addSource();
    t.update(); // leaves a cache
    // The cache of the first update is still worth joining, so a tracer that overlooked the zero
    // probability would find something to bring.
    qevAudio_SourceSetPropertyf(source, qevAudioSourceProperty_IndirectProbability, 0);
    t.update();

    IndirectThreadData worker;
    // Zero is the edge case of comparing a draw with a probability: 0 <= 0 would accept what can't
    // happen, and 0 < 0 doesn't.
    worker.random.state = {0, 0};
    EXPECT_TRUE(traceByHand(t, worker, 1, 7, true).empty());
    // All seven rays were cast, so the path was reflected at each wall. Had it passed through, it
    // would have met nothing outside and ended sooner.
    EXPECT_EQ(worker.raysCast[0], 7u);
}

// --- A floor, against its image source ---

/// The listener stands 2 m above it.
qevAudioObject addFloor(ReflectingScene& t, qevAudioMaterial material, bool isThin = true) {
    // Half the paths start upwards and miss the floor, and the rest bring one reflection, so it
    // takes many for a tolerance of a few per cent.
    t.setPaths(100000);
    t.addListener({0, 2, 0});
    // Wide enough to count as endless. What lies past its edge has a cosine to the vertical below
    // 0.002, and the fourth power of that is its share of the energy.
    const qevAudioObject floor = t.addMesh(
        meshes::quad({-1e3, 0, -1e3}, {-1e3, 0, 1e3}, {1e3, 0, 1e3}, {1e3, 0, -1e3}), material);
    qevAudio_GeometrySetFlag(floor->geometry, qevAudioGeometryFlag_Thin, isThin);
    return floor;
}

/// Lambert's law gives twice the image source's ρc·R ÷ (4π·16 m²), and the engine a quarter of it.
constexpr double floorEnergy = 0.7958;

TEST(Floor, IsOneReflectionAfterItsImageSource) {
    ReflectingScene t(false);
    addFloor(t, t.material({0.8f}));
    t.addSource({0, 2, 0});
    t.update();

    const EarlyIR& early = t.pair().earlyIR;
    ASSERT_EQ(early.entries.size(), 1u);
    const EarlyIR::Entry& entry = early.entries.begin().value();
    EXPECT_WITHIN(t.energy(), floorEnergy, 0.03);
    // The energy at a cosine c to the vertical is spread as 4c³, and its path is 4 ÷ c metres
    // long. That makes a mean of 4/3 × 4 m, or 15.5 ms.
    EXPECT_WITHIN(t.pair().baseDelay() + early.total(entry).meanDelay, 4.0 / 3 * 4 / 343, 0.01);
    const auto& sample = FatIRSample<4, 1, true>::at(early.sample(entry), 0);
    // Dividing by the energy and the first-order constant √(3 ÷ 4π) leaves the mean of each
    // coordinate of the direction. The mean cosine is 4/5, and the floor lies below, hence -0.8 on
    // y and 0 on the other two.
    const float perUnit = 0.48860252f * sample.energy[0];
    EXPECT_NEAR(-sample.harmonics[3][0] / perUnit, 0, 0.01);
    EXPECT_NEAR(-sample.harmonics[1][0] / perUnit, -0.8, 0.01);
    EXPECT_NEAR(sample.harmonics[2][0] / perUnit, 0, 0.01);

    IndirectThreadData worker;
    worker.random = math::RandomFloats(1);
    // Nothing is shorter than the mirror path of 4 m, save for the 0.1 mm by which a vertex stays
    // off the floor.
    for (const auto& contribution : traceByHand(t, worker, 1000, 5))
        EXPECT_GE(contribution.delay, 3.9999f / 343);
}

TEST(Floor, ReflectsTheSameFromASourceOfAnyKindAndScale) {
    for (float scale : {1.0f, 0.01f})
        for (std::string kind : {"point", "sphere", "shape"}) {
            ReflectingScene t(false);
            addFloor(t, t.material({0.8f}));
            // The basis multiplies the radius again: 0.2 ÷ 0.01 = 20 units, times 0.01, is 0.2 m.
            // So one energy is expected at both scales.
            GeometricAudioSource* source =
                t.addSource({0, 2, 0}, kind == "sphere" ? 0.2f / scale : 0);
            source->gain = 0.5f;
            source->indirectProbability = 0.5f; // the connections that are made count twice
            source->transform.basis = scaledBy(scale, scale, scale);
            if (kind == "shape") {
                source->geometry = meshes::sphere(t.context, {0, 0, 0}, 0.2f / scale);
                source->flags |= qevAudioSourceFlag_Shape;
            }
            t.update();
            EXPECT_WITHIN(t.energy(), 0.25 * floorEnergy, 0.03) << kind << " " << scale;
        }
}

TEST(Floor, IsReachedAndHeardByTheDirectivitiesOfBoth) {
    HRTF lobe = lobedDirectivity();
    // The lobe points along the transducer's own +x, which is turned towards the floor or away
    // from it. At the mean cosine it is 0.25 + 0.75 × 0.8 = 0.85. Turned up, it is above 0 only
    // for cosines below 1/3, which brings less than 0.001 of the energy.
    const AffineTransform::Basis down{{0, -1, 0}, {1, 0, 0}}, up{{0, 1, 0}, {-1, 0, 0}};
    // The mean cosine of the energy to the vertical is 0.8.
    const struct {
        bool ofListener;
        AffineTransform::Basis axes;
        double gain;
        float sourceRadius = 0;
    } cases[] = {{false, down, 0.85}, {true, down, 0.85},        {false, up, 0},
                 {true, up, 0},       {false, down, 0.85, 0.2f}, {false, up, 0, 0.2f}};
    for (const auto& [ofListener, axes, gain, sourceRadius] : cases) {
        ReflectingScene t(false);
        addFloor(t, t.material({0.8f}));
        AudioTransducer* directional = t.addSource({0, 2, 0}, sourceRadius);
        if (ofListener) directional = t.scene->listeners[0];
        directional->directivity = &lobe;
        directional->transform.basis = axes;
        t.update();
        EXPECT_NEAR(t.energy() / floorEnergy, gain, 0.02) << ofListener << " " << sourceRadius;
    }
}

TEST(Floor, PassesOnlyTheBandsThatItTransmits) {
    ReflectingScene t(false);
    addFloor(t, t.material({0.8f}, {0.2f, 0.2f, 0.2f, 0}));
    // Gives each source a pair, so that index 0 is the one above the floor and 1 the one below.
    t.setFlag(qevAudioContextFlag_SourceClustering, false);
    t.addSource({0, 2, 0});
    t.addSource({0, -2, 0});
    t.update();
    for (size_t band = 0; band < 4; ++band) {
        EXPECT_WITHIN(t.energy(band, 0), floorEnergy, 0.03);
        // What comes through is 400 × 0.2 ÷ 4 ÷ 32 = 0.625. The silent band needs an absolute
        // tolerance, since a share of 0 allows nothing.
        EXPECT_NEAR(t.energy(band, 1), band < 3 ? 0.625 : 0, band < 3 ? 0.06 * 0.625 : 1e-5);
    }
}

// One face of the solid passes √0.64 = 0.8. The source is inside, where sound has half its speed
// in air, so its 2 m take as long as 4 m of air and the mean delay is 4/3 × 17.5 ms.
TEST(Floor, OfASolidTakesTheRootOfItsTransmissionAndLeadsIntoItsMedium) {
    ReflectingScene t(false);
    const qevAudioMaterial solid = t.material({0.3f}, {0.64f});
    solid->medium = {171.5f, 1, AudioSpectrum(0.0f)};
    addFloor(t, solid, false);
    t.addSource({0, -2, 0});
    t.update();
    EXPECT_WITHIN(t.energy(), 400 * 0.8 / 4 / 32, 0.03);
    const EarlyIR& early = t.pair().earlyIR;
    EXPECT_WITHIN(t.pair().baseDelay() + early.total(early.entries.begin().value()).meanDelay,
                  4.0 / 3 * (2 / 343.0 + 2 / 171.5), 0.01);
}

TEST(Floor, ThatIsASlabLeadsBackIntoTheAir) {
    ReflectingScene t(false);
    const qevAudioMaterial solid = t.material({0}, {0.64f});
    solid->medium = {171.5f, 1, AudioSpectrum(0.0f)};
    const qevAudioObject top = addFloor(t, solid, false);
    const qevAudioObject underside = t.addObject(top->geometry, {0, -0.002f, 0});
    // A half-turn about x, which makes the second sheet face down. Two negated axes keep the
    // handedness of the mesh, where one alone would mirror it.
    underside->transform.basis = scaledBy(1, -1, -1);
    t.addSource({0, -2, 0});
    t.update();
    // Each face takes the root, and 0.8 × 0.8 = 0.64 is again what the material states for the
    // whole slab.
    EXPECT_WITHIN(t.energy(), 400 * 0.64 / 4 / 32, 0.03);
    double delaySum = 0;
    // The sum is weighted by energy and runs over four bands that are alike, hence the division by
    // four times the energy of one.
    for (const auto& [key, entry] : t.pair().earlyIR.entries) delaySum += entry.delaySum;
    EXPECT_WITHIN(t.pair().baseDelay() + delaySum / (4 * t.energy()), 4.0 / 3 * 4 / 343, 0.01);
}

TEST(Floor, BringsNothingLaterThanTheSourceAllows) {
    ReflectingScene t(false);
    addFloor(t, t.material({0.8f}));
    // A path of 8 m leaves at 60° to the vertical, as 4 ÷ 0.5 = 8. Flatter ones come too late, and
    // with them 0.5⁴ = 1/16 of the energy.
    t.addSource({0, 2, 0})->maxIRLength = 8 / 343.0f;
    t.update();
    // The energy from within an angle of the vertical is 1 − its cosine to the fourth.
    EXPECT_WITHIN(t.energy(), floorEnergy * (1 - 1 / 16.0), 0.015);
}

TEST(Floor, CapsWhatAPathBringsFromRightUnderASource) {
    ReflectingScene t(false);
    addFloor(t, t.material({0.8f}));
    // The floor right below gets (2 ÷ 0.3)² ≈ 44 times what it would from 2 m, which brings the
    // cap into play.
    t.addSource({0, 0.3f, 0});
    t.update();

    IndirectThreadData worker;
    worker.random = math::RandomFloats(1);
    float strongest = 0;
    for (const auto& contribution : traceByHand(t, worker, 1500, 5))
        strongest = std::max(strongest, contribution.energy[0]);
    // The cap is 0.1 × 400 before the scale of 1/1500, so 0.0267 here. Equality shows that it is
    // reached and that nothing exceeds it.
    EXPECT_FLOAT_EQ(strongest, 0.1f * 400 / 1500);
}

// --- A box, against the theory of diffuse fields ---

const ReflectingScene::PerBand boxReflectance{0.9f, 0.8f, 0.7f, 0.5f};

// The box has a volume of 200 m³ and a surface of 214 m², on which the expected values rest. It
// sets the path counts itself, so a test that wants others must call setPaths afterwards.
GeometricAudioSource* addBox(ReflectingScene& t, const AffineTransform& place = {}) {
    t.setPaths(5000, 1000);
    t.addMesh(meshes::box({0, 0, 0}, {8, 4, 6.25f}), t.material(boxReflectance))->transform = place;
    t.addListener(place.transform({2, 1.6f, 2}));
    return t.addSource(place.transform({5.5f, 1.5f, 4}));
}

/// From a line through the histogram's backward sum between −5 and −35 dB.
double decayTime(const BinnedIR& histogram, size_t band) {
    // One more than there are bins: the last stays 0 and starts the backward sum.
    std::vector<double> rest(histogram.binCount + 1);
    for (size_t bin = histogram.binCount; bin-- > 0;)
        rest[bin] = rest[bin + 1] + histogram.bins[bin * histogram.sampleFloats + band];
    double n = 0, x = 0, y = 0, xx = 0, xy = 0;
    for (size_t bin = 0; bin < histogram.binCount; ++bin) {
        const double level = 10 * std::log10(rest[bin] / rest[0]);
        // What is left in rest[bin] counts from the start of the bin, so that is its time.
        const double time = double(bin) / histogram.binsPerSecond;
        if (level > -5 || level < -35) continue;
        n += 1, x += time, y += level, xx += time * time, xy += time * level;
    }
    // The fitted slope is (n·xy - x·y) ÷ (n·xx - x²) in dB per second, and -60 over it is the time
    // to fall by 60 dB: -40 dB/s makes 1.5 s. Fewer than two bins in the range would leave 0 ÷ 0.
    return -60 * (n * xx - x * x) / (n * xy - x * y);
}

/// As shares of ρc·R ÷ (S(1 − R)); the first reflections, not yet diffuse, make the shortfall.
void expectDiffuseField(ReflectingScene& t, double gain = 1) {
    // In the first band the theory gives 400 × 0.9 ÷ (214 × 0.1) = 16.8, of which 0.96 is
    // expected. The gain is one of energy, so callers pass the square of a source's.
    const double shares[] = {0.96, 0.88, 0.83, 0.75};
    for (size_t band = 0; band < 4; ++band) {
        const double r = boxReflectance[band];
        EXPECT_WITHIN(t.energy(band) / (400 * r / (214 * (1 - r))), shares[band] * gain, 0.08);
    }
}

// The parameter says whether paths are traced from both ends. Either way has to arrive at the same
// theory.
class Box : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, Box, testing::Bool(),
                         [](const auto& is) { return is.param ? "Bidirectional" : "Plain"; });

// For the first band, 0.161 × 200 ÷ (214 × 0.105) = 1.43 s, which the spread lengthens to 1.46. At
// 1000 m floats are about 0.06 mm apart, so the second place tries the tracer with coarser hits.
TEST_P(Box, RingsAsEyringSaysAlsoFarFromTheOrigin) {
    // Eyring's formula, with the spread of the free paths.
    const double times[] = {1.46, 0.706, 0.453, 0.247};
    for (const AffineTransform& place : {AffineTransform(), turnedBy30Degrees({1000, 0, 1000})}) {
        ReflectingScene t(GetParam());
        addBox(t, place);
        t.update();
        for (size_t band = 0; band < 4; ++band)
            EXPECT_WITHIN(decayTime(t.pair().binnedIR, band), times[band], 0.04);
        expectDiffuseField(t);
    }
}

TEST_P(Box, HasTheMeanEnergyOfTwoSourcesThatShareAPairUnlessOneIsQuiet) {
    for (const bool isOneQuiet : {false, true}) {
        ReflectingScene t(GetParam());
        AudioSource* const source = addBox(t);
        source->gain = 0.8f;
        t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 60);
        AudioSource* const other = t.addSource({5.6f, 1.5f, 4.1f});
        // Members count by the sound they play. Equal sounds give the mean of the squared gains,
        // 0.82, and beside a silent member the first one's 0.64 stands alone. The samples must be
        // written before update.
        const float sound = 0.1f, silence = 0.0f;
        qevAudio_SourceWriteInterleaved(source, 1, 1, &sound);
        qevAudio_SourceWriteInterleaved(other, 1, 1, isOneQuiet ? &silence : &sound);
        t.update();
        ASSERT_EQ(t.asyncCopy().pairs.size(), 1u);
        expectDiffuseField(t, isOneQuiet ? 0.64 : (0.64 + 1) / 2);
    }
}

TEST_P(Box, HasTheSameEnergyFromHalfTheConnections) {
    ReflectingScene t(GetParam());
    // Half the connections are left out and the others count twice, so the expected energy stays
    // and only the noise grows.
    qevAudio_SourceSetPropertyf(addBox(t), qevAudioSourceProperty_IndirectProbability, 0.5f);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 60);
    t.update();
    expectDiffuseField(t);
}

TEST_P(Box, SoundsTheSameInAnyUnitAndWithTransducersOfAnyScale) {
    for (std::string kind : {"point", "sphere", "shape"}) {
        const auto energy = [&](float unit, float scale) {
            ReflectingScene t(GetParam());
            qevAudio_SceneSetPropertyf(t.scene, qevAudioSceneProperty_UnitScale, unit);
            // Coordinates are divided by the unit, so the room keeps its size in metres and the
            // energy may not change.
            AudioTransducer* source = addBox(t, {scaledBy(1 / unit, 1 / unit, 1 / unit), {}});
            t.setPaths(1000, 300);
            t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 20);
            for (AudioTransducer* each : {source, (AudioTransducer*)t.scene->listeners[0]}) {
                // Half a metre once unit and scale are multiplied back: at a scale of 0.01 it is
                // 50 local units.
                const float radius = 0.5f / (unit * scale);
                each->transform.basis = scaledBy(scale, scale, scale);
                if (kind == "sphere") each->radius = radius;
                if (kind != "shape") continue;
                each->geometry = meshes::sphere(t.context, {0, 0, 0}, radius);
                each->flags |= qevAudioSourceFlag_Shape;
            }
            t.update();
            return t.energy(2);
        };
        const double inMetres = energy(1, 1);
        EXPECT_WITHIN(energy(0.01f, 1), inMetres, 0.05) << kind;
        EXPECT_WITHIN(energy(1, 0.01f), inMetres, 0.05) << kind;
    }
}

TEST_P(Box, MakesOneEarlyReflectionOfEachWallAndOfEachTwo) {
    ReflectingScene t(GetParam());
    addBox(t);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 3);
    t.update();
    // Six walls make 6 × 5 ÷ 2 = 15 pairs, as a path over two walls shares its entry with one that
    // meets them in the other order. Third reflections make no entries.
    EXPECT_EQ(t.pair().earlyIR.entries.size(), 6u + 15u);

    // However a path of two reflections is found, it is an early one.
    IndirectThreadData worker;
    worker.random = math::RandomFloats(1);
    for (const auto& contribution : traceByHand(t, worker, 100, 2, GetParam()))
        ASSERT_NE(contribution.pathKey, 0u);
}

TEST_P(Box, CarriesSoundRoundAScreenButNotThroughAWall) {
    // Ending at 5, the screen leaves 1.25 × 4 m open; at 7 it sticks out of the box and shuts it.
    // Each half has 132 - 5 = 127 m² of surface that absorbs a tenth, hence A = 12.7 m², and the
    // listener gets about 6.2.
    for (float radius : {0.0f, 0.3f})
        for (float wallEnd : {5.0f, 7.0f}) {
            ReflectingScene t(GetParam());
            addBox(t)->radius = radius;
            t.setPaths(1000, 300);
            t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 40);
            t.addMesh(meshes::quad({4, -1, -1}, {4, 5, -1}, {4, 5, wallEnd}, {4, -1, wallEnd}),
                      t.material(boxReflectance));
            t.update();
            ASSERT_EQ(t.pair().directIR.binCount, 0u);
            // Two coupled rooms: of ρc·R ÷ A, the listener's gets S ÷ (A + 2S), with a gap of
            // S = 5 m² and an absorption area of A = 12.7 m² in each.
            if (wallEnd < 6.25f)
                EXPECT_WITHIN(t.energy(), 400 * 0.9 / 12.7 * 5 / 22.7, 0.25) << radius;
            else
                EXPECT_EQ(t.energy(), 0) << radius;
        }
}

TEST_P(Box, LetsNothingThroughTheCornersOfAWallThatHalvesIt) {
    for (const AffineTransform& place : {AffineTransform(), turnedBy30Degrees({}),
                                         AffineTransform{scaledBy(1, 1, 1), {1000, 0, 0}}}) {
        ReflectingScene t(GetParam());
        t.setPaths(2000, 500);
        const qevAudioMaterial hard = t.material({0.95f});
        t.addMesh(meshes::box({0, 0, 0}, {8, 3, 5}), hard)->transform = place;
        // The wall ends exactly on the faces of the box, so rounding could let a ray slip past at
        // the seam. A reflectance of 0.95 keeps paths strong over many hits, and a single one that
        // got across would make the energy more than 0.
        t.addMesh(meshes::quad({4, 0, 0}, {4, 3, 0}, {4, 3, 5}, {4, 0, 5}), hard)->transform =
            place;
        t.addListener(place.transform({2, 1.6f, 2}));
        t.addSource(place.transform({5.5f, 1.5f, 4}));
        t.update();
        EXPECT_EQ(t.energy(), 0) << place.basis.x.x() << " " << place.translation.x();
    }
}

TEST(OpenBox, HasTheSameEnergyWhenSourcePathsEscapeEarly) {
    const auto energy = [](bool bidirectional) {
        ReflectingScene t(bidirectional);
        t.setPaths(50000, 10000);
        meshes::Faces walls = meshes::box({0, 0, 0}, {6, 3, 5});
        // Takes out one face with its four corners, so that paths can leave the room.
        walls.indices.erase(walls.indices.begin() + 12, walls.indices.begin() + 16);
        t.addMesh(walls, t.material({0.7f}));
        t.addListener({1.5f, 1.6f, 1.2f});
        t.addSource({4.3f, 1.2f, 3.6f});
        t.update();
        return t.energy();
    };
    const double plain = energy(false);
    // The plain energy is checked by itself first, because an error common to both tracers would
    // cancel in the quotient below.
    EXPECT_WITHIN(plain, 2.32, 0.03);
    EXPECT_NEAR(energy(true) / plain, 0.97, 0.04);
}

} // namespace
} // namespace qeva
