/*
 * Checks the direct sound between one listener and its sources against numbers worked out by hand.
 * A test builds a DirectScene, places sources and walls, and calls trace(), which runs an update
 * and hands back the record of the only pair; Total then sums that record into energies per band
 * and harmonics per channel. One test instead edits the scene's synchronous copy and starts the
 * tracer itself. Expected energies start from pointEnergy, and expected harmonics from the
 * direction in which the sound arrives.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "engine/TestScene.h"
#include "hrtf/HRTF.h"
#include "tracing/LobedDirectivity.h"

namespace qeva {
namespace {

using math::Vector4;
using testing::Each;
using testing::FloatNear;

constexpr float pi = std::numbers::pi_v<float>;

/// The energy of a point in ideal air, where ρc is 400.
constexpr float pointEnergy(float metres) { return 400 / (4 * pi) / (1 + metres * metres); }

// The members are the images of the three axes, so callers also use them as points and directions:
// z is scale · (sin, 0, cos). At 90° and a scale of 2 it is (2, 0, 0), which puts a source 2 m
// along x.
math::AffineTransform::Basis turnedAboutY(float degrees, float scale = 1) {
    const float c = scale * std::cos(degrees * pi / 180), s = scale * std::sin(degrees * pi / 180);
    return {{c, 0, -s}, {0, scale, 0}, {s, 0, c}};
}

// Copies the sums out of a record, so the numbers stay as they are when a later trace changes the
// scene. The bands and the order must be those of the scene, since they set the size of the arrays
// that the record fills.
struct Total {
    explicit Total(const DirectIR& record, size_t bands = 4, size_t order = 3)
        : energies(bands), harmonics(bands * (order + 1) * (order + 1)) {
        record.total(bands, order, energies.data(), harmonics.data());
    }
    // The bands of one channel lie side by side: with 4 bands, channel 2 of band 1 is at 2 · 4 + 1
    // = 9. The values are relative to the energy, so channel 0 is 0.282095, or 1/√(4π), however
    // loud the sound is.
    float channel(size_t k, size_t band = 0) const { return harmonics[k * energies.size() + band]; }

    std::vector<float> energies, harmonics;
};

/// Ideal air, no reflections, and a listener without a size at the origin.
struct DirectScene : TestScene {
    explicit DirectScene(size_t bands = 4, size_t order = 3) : TestScene(repeatable(bands, order)) {
        useIdealAir();
        setFlag(qevAudioContextFlag_IndirectPaths, false);
    }

    /// The record of the only pair.
    const DirectIR& trace() {
        // The record belongs to the synchronous copy, so take what is needed from it before the
        // next trace. The check below cannot be an ASSERT, which needs a function that returns
        // void.
        update();
        EXPECT_EQ(syncCopy().pairs.size(), 1u);
        return syncCopy().pairs[0]->directIR;
    }

    /// A square of 20 m across the z axis that reflects nothing.
    qevAudioObject addWall(float z, float transmission, bool isThin = false) {
        const qevAudioObject wall =
            addMesh(meshes::quad({-10, -10, z}, {10, -10, z}, {10, 10, z}, {-10, 10, z}),
                    meshes::material(context, 1, 0, transmission));
        // A thin wall applies its transmission by itself. Two walls that are not thin act as the
        // two sides of one body and apply theirs once between them.
        qevAudio_GeometrySetFlag(wall->geometry, qevAudioGeometryFlag_Thin, isThin);
        return wall;
    }

    GeometricAudioListener* listener = addListener();
};

// 1.2² + 1.6² = 2², so the direction from the origin is (0.6, 0, 0.8).
constexpr Vector4 twoMetresAway(1.2f, 0, 1.6f);

TEST(DirectPathTracer, APointSoundsTheSameInAllBandsAndOrders) {
    for (const size_t bands : {4, 8, 12}) {
        std::vector<float> first;
        for (size_t order = 0; order <= 5; ++order) {
            SCOPED_TRACE(testing::Message() << bands << " bands, order " << order);
            DirectScene t(bands, order);
            t.addSource(twoMetresAway);
            const DirectIR& record = t.trace();
            // The count is one past the last bin reached. Bins are not of equal width: 0.5 m falls
            // into bin 5 in a test below, yet four times that distance only into bin 9.
            ASSERT_EQ(record.binCount, 10u);
            EXPECT_EQ(record.reachedBins, 1u << 9);
            EXPECT_EQ(record.pathFlags, DirectIR::unobstructed);
            EXPECT_NEAR(record.minDistance, 2, 1e-6f);
            EXPECT_NEAR(record.minDelay, 2.0f / 343, 1e-8f);
            EXPECT_TRUE(record.directionValid);
            EXPECT_NEAR(distance(record.direction, {0.6f, 0, 0.8f}), 0, 1e-6f);

            const Total total(record, bands, order);
            // 400 / 4π / (1 + 2²) = 6.3662, whatever the number of bands.
            EXPECT_THAT(total.energies, Each(FloatNear(6.3662f, 1e-4f)));
            const size_t channels = (order + 1) * (order + 1);
            for (size_t band = 0; band < bands; ++band) {
                float squares = 0; // the addition theorem gives their sum
                for (size_t k = 0; k < channels; ++k)
                    squares += std::pow(total.channel(k, band), 2);
                EXPECT_NEAR(squares, channels / (4 * pi), 1e-5f);
                // Order 0 has channel 0 alone, so reading channel 2 would run past the array. From
                // order 1 on, channel 2 is √(3/4π) · z = 0.488603 · 0.8 = 0.390882.
                if (order == 0) continue;
                EXPECT_NEAR(total.channel(2, band), 0.390882f, 1e-6f);
            }

            std::vector<float> numbers = total.energies;
            numbers.insert(numbers.end(), {record.minDistance, record.minDelay});
            if (order == 0) first = numbers;
            // Compares exactly: the order may add channels but must not change a single bit of the
            // energies, the distance or the delay.
            EXPECT_EQ(numbers, first);
        }
    }
}

TEST(DirectPathTracer, SurfacesLetTheirTransmissionThroughUntilTheyAreTooMany) {
    const struct {
        int walls;
        float transmission;
        bool isThin;
        float energy; ///< 0 when the ray is blocked
    } cases[] = {{2, 0.25f, true, 0.39789f}, {2, 0.25f, false, 1.59155f},  {19, 1, false, 6.3662f},
                 {20, 1, false, 0},          {1, 3e-7f, true, 1.9099e-6f}, {1, 2e-7f, true, 0}};
    // Two thin walls of 0.25 leave 6.3662 · 0.25² = 0.39789, while two that are not thin leave
    // 6.3662 · 0.25 = 1.59155. The twentieth wall blocks the ray even though it lets everything
    // through, and so does a transmission of 2e-7, where 3e-7 still passes.
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.walls << " walls of " << c.transmission);
        DirectScene t;
        t.addSource(twoMetresAway);
        // Twenty walls end at z = 1.4, short of the source at 1.6. The two opaque walls below lie
        // beyond the source and behind the listener, and would silence a ray that ran past either
        // end.
        for (int i = 1; i <= c.walls; ++i) t.addWall(0.07f * float(i), c.transmission, c.isThin);
        t.addWall(1.7f, 0);
        t.addWall(-0.1f, 0);

        const DirectIR& record = t.trace();
        EXPECT_THAT(Total(record).energies, Each(FloatNear(c.energy, c.energy * 1e-4f)));
        EXPECT_EQ(record.binCount, c.energy > 0 ? 10u : 0u);
        EXPECT_EQ(record.pathFlags, c.energy > 0 ? DirectIR::transmitted : 0u);
        EXPECT_EQ(record.directionValid, c.energy > 0);
        // The distance is known even when the ray is blocked.
        EXPECT_NEAR(record.minDistance, 2, 1e-6f);
    }
}

TEST(DirectPathTracer, AWallCountsOnceFarFromTheOriginAndAtAGrazingAngle) {
    DirectScene t;
    // Floats near 5000 are about 0.5 mm apart, so the positions on both sides of the wall are
    // rounded noticeably.
    const Vector4 place(3000, 0, 5000);
    t.addWall(0, 0.5f, true)->transform = {turnedAboutY(30), place};
    AudioSource* source = t.addSource();
    // The wall is turned by 30°, so the first ray meets it at only 2°. The ray crosses 1 m above
    // the centre, off both diagonals of the square, where two triangles may share an edge. A wall
    // counted twice would give 0.25 instead of 0.5.
    for (float degrees = 32; degrees < 200; degrees += 7) {
        const Vector4 along = turnedAboutY(degrees).x;
        t.listener->transform.translation = place + Vector4(0, 1, 0) - along * 3.0f;
        source->transform.translation = place + Vector4(0, 1, 0) + along * 2.0f;
        EXPECT_NEAR(Total(t.trace()).energies[0] / pointEnergy(5), 0.5f, 1e-3f) << degrees;
    }
}

TEST(DirectPathTracer, RaysRunBetweenTheCentresAndIgnoreTheWallsThatTheseLieOn) {
    DirectScene t;
    // Centres are in the frame of their owner. The listener's is at z = 1; the source's is turned
    // round and doubled, so it lies at 5 − 2 = 3. That leaves 2 m between them, with an opaque
    // wall through each centre.
    t.listener->centre = {0, 0, 1};
    GeometricAudioSource* source = t.addSource({0, 0, 5});
    source->transform.basis = turnedAboutY(180, 2);
    source->centre = {0, 0, 1};
    t.addWall(1, 0);
    t.addWall(3, 0);
    EXPECT_THAT(Total(t.trace()).energies, Each(FloatNear(pointEnergy(2), 1e-4f)));
}

TEST(DirectPathTracer, ARayStartsOnTheListenersSphereUnlessItEndsWithin) {
    // The scale doubles the radius to 0.5 m. A source at 0.75 is 0.25 m from that sphere, but one
    // at 0.5 or 0.15 is measured from the centre, so a source exactly on the sphere counts as
    // within. A shape of radius 0 must act like a point.
    const struct {
        float z, metres;
        uint32_t bin;
    } cases[] = {{0.75f, 0.25f, 2}, {0.5f, 0.5f, 5}, {0.15f, 0.15f, 1}};
    for (const bool asShape : {false, true})
        for (const auto& c : cases) {
            DirectScene t;
            t.listener->radius = 0.25f;
            t.listener->transform.basis = turnedAboutY(0, 2);
            AudioSource* source = t.addSource({0, 0, c.z});
            if (asShape) source->geometry = meshes::sphere(t.context, {}, 0);

            const DirectIR& record = t.trace();
            EXPECT_NEAR(record.minDistance, c.metres, 1e-6f);
            EXPECT_EQ(record.reachedBins, 1u << c.bin);
            EXPECT_NEAR(Total(record).channel(2), 0.488603f, 1e-5f) << c.z << ' ' << asShape;
        }

    DirectScene t;
    t.listener->radius = 0.1f;
    t.addSource();
    const Total atTheCentre(t.trace());
    EXPECT_NEAR(atTheCentre.energies[0], pointEnergy(0), 1e-4f);
    // A source at the listener's centre has no direction, so the channels that carry one are
    // exactly 0 and not merely small.
    for (size_t k : {1, 2, 3}) EXPECT_EQ(atTheCentre.channel(k), 0);
}

TEST(DirectPathTracer, ASphereSoundsTheSameHoweverItIsTurnedOrScaled) {
    for (const auto& [degrees, scale] : {std::pair(0, 1.0f), {30, 1}, {45, 1}, {200, 4}}) {
        DirectScene t;
        t.listener->radius = 0.1f;
        // Dividing the radius by the scale keeps the sphere at 0.5 m: 0.125 · 4 in the last case.
        // Turning it must not change which points the few rays pick.
        t.addSource({0, 0, 10}, 0.5f / scale)->transform.basis = turnedAboutY(degrees, scale);
        const DirectIR& record = t.trace();
        // One ray of 9.4 m and seven of 9.692 m.
        EXPECT_THAT(Total(record).energies, Each(FloatNear(0.4505f, 1e-4f))) << degrees;
        EXPECT_FALSE(record.directionValid);
    }
}

TEST(DirectPathTracer, ASmallSphereHasOneLevelFromAllSidesHoweverItIsStretched) {
    for (const Vector4 scale : {Vector4(1, 1, 1), Vector4(1, 2, 1), Vector4(1, 5, 0.2f)}) {
        DirectScene t;
        AudioSource* source = t.addSource({}, 0.01f);
        source->transform.basis = {{scale.x(), 0, 0}, {0, scale.y(), 0}, {0, 0, scale.z()}};
        for (float metres = 20; metres < 2000; metres *= 3)
            for (float degrees = 0; degrees < 360; degrees += 15) {
                // The factors 0.8 and 0.6 keep the distance at the given metres, since 0.8² + 0.6²
                // = 1, and lift the source about 37° above the listener.
                const Vector4 flat = turnedAboutY(degrees, metres).z;
                source->transform.translation = {flat.x() * 0.8f, metres * 0.6f, flat.z() * 0.8f};
                // The mean of the cosine over a half sphere that is seen from afar is 2/3.
                EXPECT_NEAR(Total(t.trace()).energies[0] / pointEnergy(metres), 4 / 3.0f, 0.01f)
                    << metres << " m, " << degrees;
            }
    }
}

TEST(DirectPathTracer, AStretchedSphereIsNeverSilentUnlessItIsHidden) {
    DirectScene t;
    AudioSource* source = t.addSource({}, 0.1f);
    // The half axes become 10 cm, 50 cm and 2 cm, so seen edge-on the shape is a sliver that
    // random rays easily miss.
    source->transform.basis = {{1, 0, 0}, {0, 5, 0}, {0, 0, 0.2f}};
    for (const float metres : {2.0f, 2.7f, 4.0f}) // 15, 8 and no random rays, which may all miss
        for (float elevation = -80; elevation < 90; elevation += 10)
            for (float degrees = 0; degrees < 360; degrees += 30) {
                // The sine in x serves as the height and the cosine in z as the way along the
                // ground, which the next step turns about y.
                const Vector4 raised = turnedAboutY(elevation, metres).z;
                source->transform.translation =
                    turnedAboutY(degrees).transform({0, raised.x(), raised.z()});
                ASSERT_GT(Total(t.trace()).energies[0], 0) << degrees << " " << elevation;
            }
    // Being heard from every angle must not go so far as to let sound through an opaque wall.
    source->transform.translation = {0, 0, 10};
    t.addWall(5, 0);
    EXPECT_EQ(t.trace().binCount, 0u);
}

TEST(DirectPathTracer, AFootstepIsHeardFromAllSides) {
    for (const float transmission : {0.0f, 0.05f})
        for (const float height : {-0.04f, -0.001f, 0.0f, 0.001f, 0.04f}) {
            // The sphere of 5 cm always cuts through the floor; at −0.04 m only its top centimetre
            // is above. From 30 m away the listener, 1.7 m up, sees it at about 3°.
            DirectScene t;
            t.listener->transform.translation = {0, 1.7f, 0};
            t.addMesh(meshes::quad({-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}),
                      meshes::material(t.context, 1, 0, transmission));
            AudioSource* step = t.addSource({}, 0.05f);
            for (const float metres : {1.0f, 5.0f, 30.0f}) {
                float weakest = INFINITY, loudest = 0;
                for (float degrees = 0; degrees < 360; degrees += 15) {
                    step->transform.translation =
                        turnedAboutY(degrees, metres).z + Vector4(0, height, 0);
                    const float energy = Total(t.trace()).energies[0];
                    weakest = std::min(weakest, energy);
                    loudest = std::max(loudest, energy);
                }
                // The comparison is strict, so a step that is silent all round fails too.
                EXPECT_GT(weakest, loudest / 4) << height << " m high, " << metres << " m away";
            }
        }
}

TEST(DirectPathTracer, AWallOverHalfASphereTakesHalfItsSound) {
    DirectScene t;
    t.setProperty(qevAudioContextProperty_DirectRayCount, 100000);
    t.addSource({0, 0, 4}, 1);
    const float open = Total(t.trace()).energies[0];
    // Moved by 10, the wall spans x from 0 to 20 and hides the half of the sphere on that side.
    t.addWall(2, 0)->transform.translation = {10, 0, 0};
    const Total half(t.trace());
    EXPECT_NEAR(half.energies[0] / open, 0.5f, 0.03f); // 3125 rays
    // A half disc's centroid, weighted by the cosine, is 3/8 of its radius towards −x.
    EXPECT_NEAR(half.channel(3), 0.4886f * 0.375f * 0.25f, 0.003f);
}

// The spheres touch at 0.1 + 0.1 = 0.2 m. Closer than that the energy stays at 42, while channel 2
// shrinks with the distance: 0.4886 · 0.945 · 0.1 / 0.2 = 0.231 at 0.1 m. Lengths are divided by
// the unit, so both scales describe the same scene.
TEST(DirectPathTracer, ASphereKeepsItsLevelAndLosesItsDirectionAsTheListenerEnters) {
    const struct {
        float metres, energy, channel2;
    } cases[] = {
        {0.201f, 44.8f, 0.462f}, {0.199f, 42.0f, 0.459f}, {0.1f, 42.0f, 0.231f}, {0, 42, 0}};
    for (const float unit : {1.0f, 0.001f})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << c.metres << " m in units of " << unit);
            DirectScene t;
            t.scene->unitScale = unit;
            t.listener->radius = 0.1f / unit;
            t.addSource({0, 0, c.metres / unit}, 0.1f / unit);
            // Spheres that overlap are heard in full: this opaque wall must neither weaken them
            // nor change their path flags.
            if (c.metres < 0.2f) t.addWall(0.11f / unit, 0);

            const DirectIR& record = t.trace();
            const Total total(record);
            EXPECT_THAT(total.energies, Each(FloatNear(c.energy, 0.06f)));
            EXPECT_NEAR(total.channel(0), 0.282095f, 1e-5f);
            // The mean cosine over the cone is 0.945; as few as 61 rays find it to 1 %.
            EXPECT_NEAR(total.channel(2), c.channel2, 0.01f * c.channel2);
            EXPECT_EQ(record.pathFlags, DirectIR::unobstructed);
            if (c.metres > 0) continue;
            for (size_t k = 1; k < 16; ++k) EXPECT_EQ(total.channel(k), 0);
        }
}

TEST(DirectPathTracer, ShapesSendAndTakeByTheCosineAndByTheirGain) {
    // Spheres of 1 cm at 10 m. Over a sphere the mean of the cosine towards the other is 1/4.
    const struct {
        bool sourceShape, listenerShape;
        float energy;
    } cases[] = {{false, false, 400 / (4 * pi)},
                 {true, false, 4 * 400 / (4 * pi)},
                 {false, true, 9 * 400 / 16.0f},
                 {true, true, 4 * 9 * 400 / 16.0f}};
    // A gain counts only for a side that has a shape, and by its square: 2² for the source and 3²
    // for the listener. The factor 101 is 1 + 10² and takes the distance out again.
    for (const auto& c : cases) {
        DirectScene t;
        t.setProperty(qevAudioContextProperty_DirectRayCount, 5000);
        AudioSource* source = t.addSource({0, 10, 0});
        source->gain = 2;
        t.listener->gain = 3;
        if (c.sourceShape) source->geometry = meshes::sphere(t.context, {}, 0.01f);
        if (c.listenerShape) t.listener->geometry = meshes::sphere(t.context, {}, 0.01f);

        const Total total(t.trace());
        EXPECT_NEAR(total.energies[0] * 101 / c.energy, 1, 0.04f) << c.energy;
        // Channels 1 and 3 have the opposite sign of y and x, so a source straight above gives
        // −0.4886.
        EXPECT_NEAR(total.channel(1), -0.4886f, 1e-3f);
        EXPECT_EQ(Total(t.trace()).harmonics, total.harmonics) << "the next update";
    }
}

TEST(DirectPathTracer, ASurfaceThatFacesAwayIsSilentButTellsItsDistance) {
    DirectScene t;
    // The corners run counterclockwise as seen from +z, so the front of the square points away
    // from the listener.
    t.addSource()->geometry =
        meshes::mesh(t.context, meshes::quad({-1, -1, 3}, {1, -1, 3}, {1, 1, 3}, {-1, 1, 3}));
    const DirectIR& record = t.trace();
    EXPECT_EQ(record.binCount, 0u);
    EXPECT_NEAR(record.minDistance, 3, 0.01f);
}

TEST(DirectPathTracer, APairHoldsTheMeanOfItsMembersAndEachOwnRecordAllOfOne) {
    DirectScene t;
    GeometricAudioSource* sources[] = {t.addSource(twoMetresAway), t.addSource(twoMetresAway)};
    // The speed of 2 · 3.43 = 6.86 m/s away from the listener is 0.02 of 343 m/s. The other source
    // stands still, so the pair's mean is 0.01.
    sources[0]->velocity = twoMetresAway * 3.43f;
    for (const uint32_t ownRecords : {0, 1, 2}) {
        // The flags stay set from round to round: none, then the first source, then both. The
        // pair's record must not change when members also get their own.
        if (ownRecords) sources[ownRecords - 1]->flags |= qevAudioSourceFlag_SourceDirectIR;
        const DirectIR& pair = t.trace();
        EXPECT_THAT(Total(pair).energies, Each(FloatNear(6.3662f, 1e-4f)));
        EXPECT_NEAR(Total(pair).channel(2), 0.390882f, 1e-6f);
        EXPECT_NEAR(pair.dopplerRatio, 0.01f, 1e-7f);
        EXPECT_FALSE(pair.directionValid);

        for (uint32_t i = 0; i < ownRecords; ++i) {
            const DirectIR* own = sources[i]->directIRs.find(t.listener->id);
            ASSERT_NE(own, nullptr);
            EXPECT_THAT(Total(*own).energies, Each(FloatNear(6.3662f, 1e-4f)));
            EXPECT_NEAR(Total(*own).channel(2), 0.390882f, 1e-6f);
            EXPECT_NEAR(own->dopplerRatio, i == 0 ? 0.02f : 0, 1e-7f);
        }
    }
}

TEST(DirectPathTracer, AMemberAroundTheListenerLeavesTheOthersTheirDirection) {
    DirectScene t;
    t.addSource(twoMetresAway);
    t.addSource({}, 3);
    t.update();
    // The two in one cluster, the point first.
    PropagationScene& copy = t.syncCopy();
    // Joins the two by hand: the pair takes over the second source, and the cluster and the
    // listener get matching counts. The tracer is then called directly, as another update could
    // rebuild the copy.
    copy.clusterMembers.clear();
    for (uint32_t place : {0, 1}) copy.clusterMembers.addNew(place);
    copy.pairs[0]->sources.addNew(copy.pairs[1]->sources[0]);
    copy.clusters[0].memberCount = 2;
    copy.listeners[0].pairCount = 1;
    static_cast<GeometricAudioContext*>(t.context)->traceDirectPaths(t.internal());

    const Total total(copy.pairs[0]->directIR);
    EXPECT_GT(total.energies[0], 10);
    // Energy times channel undoes the normalisation. The sphere around the listener adds nothing
    // to it, which leaves the point's half share of 6.3662 times its own 0.390882.
    EXPECT_NEAR(total.energies[0] * total.channel(2), 6.3662f / 2 * 0.390882f, 1e-4f);
}

TEST(DirectPathTracer, ADirectivityWeightsTheEnergyAndNeverMakesItNegative) {
    HRTF set = lobedDirectivity();
    const struct {
        Vector4 towardsTheOther; ///< in the frame of the one with the directivity
        float gain;
    } cases[] = {{{1, 0, 0}, 1}, {{0, 1, 0}, 0.25f}, {{-1, 0, 0}, 0}};
    // Both roles share the same cases. The scale of 2 turns the unit vectors into 2 m, and the
    // turn by 70° shows that the directivity is looked up in its owner's frame.
    for (const bool ofListener : {false, true})
        for (const auto& c : cases) {
            DirectScene t(8);
            AudioTransducer *directional = t.addSource(), *other = t.listener;
            if (ofListener) std::swap(directional, other);
            directional->directivity = &set;
            directional->transform.basis = turnedAboutY(70, 2);
            other->transform.translation = directional->transform.transform(c.towardsTheOther);

            const Total total(t.trace(), 8);
            const float energy = c.gain * pointEnergy(2);
            EXPECT_THAT(total.energies, Each(FloatNear(energy, energy * 1e-4f)));
            // Without energy there is nothing to normalise by, and channel 0 must be 0 rather than
            // NaN.
            EXPECT_NEAR(total.channel(0), c.gain > 0 ? 0.282095f : 0, 1e-6f);
        }
}

TEST(DirectPathTracer, TheDopplerShiftFollowsTheSpeedAtWhichTheTwoPart) {
    // The ratio is the speed of parting over 343 m/s: 34.3 gives 0.1, and a listener who
    // approaches at that speed gives −0.1. The 50 m/s sideways do not count, and speeds that are
    // not finite give 0.
    const struct {
        Vector4 source, listener; ///< m/s
        float ratio;
    } cases[] = {{{0, 0, 34.3f}, {}, 0.1f},
                 {{50, 0, 0}, {0, 0, 34.3f}, -0.1f},
                 {{0, 0, INFINITY}, {}, 0},
                 {{}, {NAN, 0, 0}, 0}};
    for (const bool isHidden : {false, true})
        for (const auto& c : cases) {
            DirectScene t;
            // With units of 1 cm the source is 2 m away and the wall 1 m, so the speeds are
            // multiplied by 100 as well.
            t.scene->unitScale = 0.01f;
            if (isHidden) t.addWall(100, 0);
            t.addSource({0, 0, 200})->velocity = c.source * 100.0f;
            t.listener->velocity = c.listener * 100.0f;
            EXPECT_NEAR(t.trace().dopplerRatio, c.ratio, 1e-6f);
            EXPECT_EQ(t.trace().pathFlags == 0, isHidden);
        }
}

/// What stands still next door must not sound as if it drove off with a car.
TEST(DirectPathTracer, HiddenSourcesHaveTheDopplerShiftThatTheyShare) {
    // With the car at 0.1, the pair takes the part common to both: 0.05 beside a source at half
    // the speed, and 0 beside one that stands still or moves the other way.
    for (const auto& [speed, ratio] :
         {std::pair{34.3f, 0.1f}, {17.15f, 0.05f}, {0.0f, 0.0f}, {-17.15f, 0.0f}}) {
        DirectScene t;
        t.addWall(1, 0);
        t.addMesh(meshes::box({-9, -9, -9}, {9, 9, 9})); // sources only share a room
        auto *car = t.addSource({0, 0, 2}), *other = t.addSource({0, 0, 2});
        t.trace(); // they become a pair while they stand still
        car->velocity = {0, 0, 34.3f};
        other->velocity = {0, 0, speed};
        EXPECT_NEAR(t.trace().dopplerRatio, ratio, 1e-6f);
    }
}

} // namespace
} // namespace qeva
