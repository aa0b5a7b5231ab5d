/*
 * Checks which sources share a pair with a listener, when pairs part, start anew, change their
 * mode and die, and what the lists built from them contain. A test places walls, sources and
 * listeners, runs updates and looks at the pair that a source's entry names. Many limits differ
 * for joining and parting, so the outcome of a step can depend on the steps before it. update()
 * runs a full update, while refreshLightly() leaves decisions such as destroying pairs to the next
 * full one. The tests with a HeardScene also play noise and compare energies.
 */
#include <gmock/gmock.h>

#include <numbers>
#include <random>
#include <set>

#include "Contribute.h"
#include "engine/HeardScene.h"
#include "platform/AllocationCount.h"

namespace qeva {
namespace {

using math::Vector4;
using testing::Each;
using testing::ElementsAre;
using Mode = PropagationPair::Mode;

/// From −z towards +x.
Vector4 atAngle(float degrees, float metres = 5) {
    const float angle = degrees * std::numbers::pi_v<float> / 180;
    return {metres * std::sin(angle), 0, -metres * std::cos(angle)};
}

// Entries and pairs are looked up afresh at each call. A full update may destroy a pair, so a
// reference to one should only be kept where the test expects it to live on.
struct PairScene : TestScene {
    /// Nothing reflected is traced, so that records hold only what a test hands in.
    explicit PairScene(const qevAudioSceneConfiguration* rays = nullptr)
        : TestScene(repeatable(), rays) {
        setFlag(qevAudioContextFlag_IndirectPaths, false);
    }

    qevAudioObject addCube(float side, Vector4 centre = {}) {
        const float half = side / 2;
        return addObject(
            meshes::mesh(context, meshes::box({-half, -half, -half}, {half, half, half})), centre);
    }
    SceneSourceData& entryOf(const GeometricAudioSource* source) {
        return *internal().sourceEntries.find(source->id);
    }
    /// With the first listener that it met.
    PropagationPair& pairOf(const GeometricAudioSource* source) {
        return *entryOf(source).pairs[0].pair;
    }
    // Counts the pairs of both halves, so after a light refresh also those that only the
    // background still uses.
    uint32_t livePairs() { return internal().pairs.all().size(); }
    void updateTimes(int count) {
        while (count--) update();
    }
};

struct Pairs : testing::Test, PairScene {};

// --- Room boxes ---

TEST_F(Pairs, RoomBoxesFindTheWallsAndFollowSlowlyUnlessTheSourceJumps) {
    const qevAudioObject cube = addCube(10);
    addCube(30);
    GeometricAudioSource* source = addSource();
    GeometricAudioSource* outdoors = addSource({0, 1e4f, 0});
    update();
    // The reference is used through all the updates below, which change the box in place.
    const math::Range<Vector4>& box = entryOf(source).room.box;
    for (size_t axis = 0; axis < 3; ++axis) {
        EXPECT_NEAR(box.min[axis], -5, 1e-4f);
        EXPECT_NEAR(box.max[axis], 5, 1e-4f);
    }
    EXPECT_EQ(distance(entryOf(outdoors).room.box.min, {0, 1e4f, 0}), 0);
    EXPECT_EQ(distance(entryOf(outdoors).room.box.max, {0, 1e4f, 0}), 0);

    // Rays in next to no time renew the points, not the box. Half of 5 s leaves a tenth of it.
    cube->transform.translation = {100, 0, 0};
    for (int i = 0; i < 20; ++i) update(1e-9f);
    EXPECT_NEAR(box.max.x(), 5, 1e-4f);
    // The walls are now those of the larger cube, at ±15. A hundredth of a difference is left
    // after 5 s, so after 2.5 s it is √0.01 = 0.1: 15 − 0.1 × (15 − 5) = 14.
    update(2.5f);
    EXPECT_NEAR(box.min.x(), -14, 1e-3f);
    EXPECT_NEAR(box.max.x(), 14, 1e-3f);

    // No time at all counts as one interval of 0.05 s, but not in a light refresh.
    refreshLightly(0);
    EXPECT_NEAR(box.max.x(), 14, 1e-3f);
    update(0);
    // 0.05 s are a hundredth of 5 s, so 0.01^0.01 = 0.955 of the missing metre is left, and the
    // side is at about 14.045.
    EXPECT_NEAR(box.max.x(), 15 - std::pow(0.01f, 0.01f), 1e-3f);

    // After a jump it is about another room, but a light refresh may be wrong about that.
    source->transform.translation = {100, 0, 0};
    refreshLightly();
    EXPECT_LT(box.max.x(), 16);
    // The source is now in the smaller cube, which went to x = 100 before. Since it jumped, its
    // box takes the sides of that room at once, although there is no time to follow slowly.
    update(1e-9f);
    EXPECT_NEAR(box.min.x(), 95, 1e-3f);
    EXPECT_NEAR(box.max.x(), 105, 1e-3f);
}

/// As that of a door's sound does, or that of a footstep on a sheet.
TEST_F(Pairs, ASphereThatReachesThroughAWallIsInTheRoomWhereItIsHeard) {
    addMesh(meshes::box({-5, -2, -5}, {5, 2, 5}));
    addMesh(meshes::quad({-5, -2, 0}, {5, -2, 0}, {5, 2, 0}, {-5, 2, 0}));
    // It hides the source from a listener in the corner.
    addMesh(meshes::quad({-2, -2, 0}, {-2, 2, 0}, {-2, 2, 3}, {-2, -2, 3}));
    GeometricAudioListener* listener = addListener();
    // The second is in a closed mesh of its own.
    addCube(0.3f, {2, 0, 2});
    // The first sphere pokes through the wall at z = 0 and is audible in either room. The cube
    // around the second reaches 0.15 along each axis and 0.26 at its corners, so the sphere's
    // surface lies outside it.
    const std::pair<GeometricAudioSource*, bool> sources[] = {
        {addSource({0, 0, 0.003f}, 0.3f), true}, {addSource({2, 0, 2}, 0.3f), false}};
    const Vector4 corner(-4, 0, 1);
    for (const Vector4 place : {corner, Vector4(1, 0, 3), Vector4(1, 0, -3), corner}) {
        listener->transform.translation = place;
        updateTimes(1000); // out of sight it takes 50 on average
        for (const auto& [source, isInWall] : sources) {
            SCOPED_TRACE(testing::Message() << place.x() << ", " << place.z() << ", " << isInWall);
            const math::Range<Vector4>& box = entryOf(source).room.box;
            // Only the sphere in the wall may follow the listener into the other room. The rooms
            // have their centres at z = ±2.5, and the tolerance accepts 0.75 to 3.75 on the right
            // side, so a box around both rooms fails.
            const bool isAhead = isInWall && place.z() < 0;
            const float centre = (box.min.z() + box.max.z()) / 2;
            EXPECT_NEAR(centre, isAhead ? -2.25f : 2.25f, 1.5f); // that of both rooms is 0
        }
    }
}

TEST_F(Pairs, ASphereInALoneWallStaysOnOneSideThoughBothAreInSight) {
    addMesh(meshes::box({-2, -2, -0.1f}, {2, 2, 0.1f}));
    const GeometricAudioSource* source = addSource({}, 0.3f);
    addListener()->transform.translation = {10, 0, 0};
    int changes = 0;
    bool wasAhead = false;
    for (int i = 0; i < 1000; ++i) {
        update();
        const math::Range<Vector4>& box = entryOf(source).room.box;
        ASSERT_GT(std::abs(box.min.z() + box.max.z()), 0.18f); // that of both sides is around 0
        const bool isAhead = box.max.z() < 0;
        // exchange() stores the new side and returns the last one. The value at the start is
        // arbitrary, so the first update may already count as a change.
        changes += isAhead != std::exchange(wasAhead, isAhead);
    }
    EXPECT_LT(changes, 30);
}

// --- Clusters ---

TEST_F(Pairs, ASourceThatFitsTwoClustersStaysInOne) {
    addCube(20);
    addListener();
    // Neighbours are 8° apart and may share a cluster, but all three span 16° and may not. The
    // middle one fits with either side, and has to keep to its choice for twenty updates.
    GeometricAudioSource* sources[] = {addSource(atAngle(0)), addSource(atAngle(8)),
                                       addSource(atAngle(16))};
    const auto membership = [&] {
        return std::array{&pairOf(sources[0]), &pairOf(sources[1]), &pairOf(sources[2])};
    };
    updateTimes(3);
    const auto settled = membership();
    for (int i = 4; i <= 23; ++i) {
        update();
        ASSERT_EQ(livePairs(), 2u);
        ASSERT_EQ(membership(), settled) << "update " << i;
    }

    // A source with an output of its own leaves its cluster for a pair of its own, which is marked
    // as partitioned by force. Without the flag it must find a cluster again, and the mark must
    // go.
    sources[1]->flags |= qevAudioSourceFlag_OwnOutput;
    update();
    EXPECT_EQ(livePairs(), 3u);
    EXPECT_TRUE(pairOf(sources[1]).isForcedPartitioned);
    EXPECT_FALSE(pairOf(sources[0]).isForcedPartitioned);

    sources[1]->flags &= ~qevAudioSourceFlag_OwnOutput;
    update();
    EXPECT_EQ(livePairs(), 2u);
    EXPECT_FALSE(pairOf(sources[1]).isForcedPartitioned);
}

TEST_F(Pairs, SourcesJoinAndPartAtDifferentAngles) {
    addCube(20);
    addListener();
    addSource(atAngle(0));
    GeometricAudioSource* moving = addSource();
    // The limits of 10° and 12°, or 40° and 48°, hold for the box around both. It subtends 8.4° at
    // 9°, 10.1° at 11°, 12.6° at 14°, 38.7° at 50°, 42.2° at 55° and 53.4° at 70°.
    const struct {
        bool directPaths;
        float degrees;
        uint32_t pairs;
    } steps[] = {{true, 11, 2},  {true, 9, 1},   {true, 11.5f, 1}, {true, 14, 2}, {true, 11, 2},
                 {false, 55, 2}, {false, 50, 1}, {false, 55, 1},   {false, 70, 2}};
    // 11.5° gives one pair but 11° two, because the sources had already joined before the one and
    // not before the other. In the same way 55° comes once before they join and once after.
    for (const auto& step : steps) {
        setFlag(qevAudioContextFlag_DirectPaths, step.directPaths);
        moving->transform.translation = atAngle(step.degrees);
        update();
        EXPECT_EQ(livePairs(), step.pairs) << step.degrees;
    }
}

TEST_F(Pairs, SourcesJoinAndPartAtDifferentOverlapsOfTheirRooms) {
    addListener();
    GeometricAudioSource *first = addSource(atAngle(0)), *second = addSource(atAngle(1));
    update();
    // Updates that take next to no time leave the boxes as they are set.
    entryOf(first).room.box = {{0, 0, 0}, {1, 1, 1}};
    for (const auto& [width, pairs] : {std::pair{0.4f, 2u}, {0.6f, 1}, {0.11f, 1}, {0.09f, 2}}) {
        // The second box lies inside the first, so its width is the share that they have in
        // common. 0.4 is too little for joining and 0.6 is enough, while 0.11 still holds them
        // together and 0.09 doesn't.
        entryOf(second).room.box = {{0, 0, 0}, {width, 1, 1}};
        update(1e-9f);
        EXPECT_EQ(livePairs(), pairs) << width;
    }
}

TEST_F(Pairs, ANewcomerIsMeasuredAgainstThoseThatHaveJustJoined) {
    addCube(20);
    addListener();
    // The source at 16° is near enough to the one at 8°, but by its turn the one at 0° has joined
    // that, and with both it would span 16°. Measured against the first member alone, it would be
    // let in.
    for (const float degrees : {8, 0, 16}) addSource(atAngle(degrees));
    update();
    EXPECT_EQ(livePairs(), 2u);
}

TEST_F(Pairs, SourcesJoinAndPartAtDifferentLevels) {
    addCube(40);
    addListener();
    addSource(atAngle(0, 5));
    GeometricAudioSource* moving = addSource(atAngle(0, 7.8f));
    // Direct energies go by 1 + d²: here the second has 0.42, 0.60, 0.42, 0.29 and 0.42 of the
    // first. It joins from 1 ÷ 1.8 of that on, and leaves below half of the mean of both.
    for (const auto& [metres, pairs] :
         {std::pair{7.8f, 2u}, {6.5f, 1}, {7.8f, 1}, {9.5f, 2}, {7.8f, 2}}) {
        moving->transform.translation = atAngle(0, metres);
        // At 7.8 m the second has 26 ÷ 61.84 = 0.42 of the first's energy. That is less than the
        // 0.56 needed for joining, but more than half of the mean, 0.355, so it stays if it is
        // already a member.
        updateTimes(2); // the first traces it
        EXPECT_EQ(livePairs(), pairs) << metres;
    }
}

/// A game that takes velocities from its positions finds 0 in frames without a step of its physics.
TEST_F(Pairs, TakeNoneThatMovesUnlikeThemButKeepTheirMembers) {
    addCube(20);
    addListener();
    addSource(atAngle(0));
    GeometricAudioSource* car = addSource(atAngle(2));
    // At 10 m/s the car isn't taken in. Once it has joined at rest, it stays when it has that
    // speed again, so the order of these steps matters.
    for (const auto& [speed, pairs] : {std::pair{10.0f, 2u}, {0.0f, 1u}, {10.0f, 1u}}) {
        car->velocity = {0, 0, speed};
        update();
        EXPECT_EQ(livePairs(), pairs) << speed;
    }
}

/// A car that left could not join again, and its room would dip.
TEST_F(Pairs, DontPartOverTheWidthOfAMemberThatIsGone) {
    addCube(20);
    addListener();
    addSource(atAngle(0));
    GeometricAudioSource *car = addSource(atAngle(4)), *shot = addSource(atAngle(-4.5f));
    update();
    car->velocity = {10, 0, 0};
    shot->flags &= ~qevAudioSourceFlag_Enabled;
    // With the shot, the members would span 13.5°, beyond the limit of 12° for parting. Without it
    // the two that are left span 9°, so the car has to stay.
    car->transform.translation = atAngle(9);
    update();
    EXPECT_EQ(livePairs(), 1u);
}

TEST_F(Pairs, TakeWhateverMovesWhereNoDirectSoundIsDelayed) {
    addCube(20);
    addListener();
    GeometricAudioSource *still = addSource(atAngle(0)), *car = addSource(atAngle(2));
    car->velocity = {0, 0, 10};
    for (const auto flag : {qevAudioSourceFlag_PropagationDelay, qevAudioSourceFlag_DirectPaths}) {
        for (GeometricAudioSource* source : {still, car}) source->flags &= ~flag;
        updateTimes(2);
        EXPECT_EQ(livePairs(), 1u) << flag;
        // The flag comes back while they share a pair, and a pair keeps its members. So the car
        // has to go 90° away to part them, and must then stay out when it returns.
        for (GeometricAudioSource* source : {still, car}) source->flags |= flag;
        car->transform.translation = atAngle(90); // and they part
        update();
        car->transform.translation = atAngle(2);
        updateTimes(2);
        EXPECT_EQ(livePairs(), 2u);
    }
}

/// 10 m apart in depth. From 69 m on, all have the longest delay.
TEST_F(Pairs, JoinUnlessAMemberWouldSkip) {
    addCube(300);
    addListener();
    GeometricAudioSource *first = addSource(), *second = addSource();
    for (const auto& [metres, pairs] : {std::pair{50.0f, 2u}, {80.0f, 1u}}) {
        first->transform.translation = atAngle(0, metres);
        second->transform.translation = atAngle(20, metres + 10);
        // At 20° from each other they are certain to have separate pairs, so the next step tests
        // joining and not staying together.
        update();
        EXPECT_EQ(livePairs(), 2u);
        second->transform.translation = atAngle(2, metres + 10);
        updateTimes(2);
        EXPECT_EQ(livePairs(), pairs) << metres;
    }
}

TEST_F(Pairs, AreOnlyForSourcesWithTheSameKindsOfSound) {
    addCube(10);
    addListener();
    GeometricAudioSource* source = addSource({0, 0, -3});
    addSource({0.05f, 0, -3});
    update();
    EXPECT_EQ(livePairs(), 1u);

    // Each switches over when it is called, and back when it is called again.
    using Switch = void (*)(AudioSource&);
    const std::pair<const char*, Switch> settings[] = {
        {"DirectPaths", [](AudioSource& s) { s.flags ^= qevAudioSourceFlag_DirectPaths; }},
        {"IndirectPaths", [](AudioSource& s) { s.flags ^= qevAudioSourceFlag_IndirectPaths; }},
        {"PropagationDelay",
         [](AudioSource& s) { s.flags ^= qevAudioSourceFlag_PropagationDelay; }},
        {"Gain", [](AudioSource& s) { s.gain = 1 - s.gain; }},
        {"IndirectProbability",
         [](AudioSource& s) { s.indirectProbability = 1 - s.indirectProbability; }},
    };
    // Each flip undoes itself, so the second round gives the source its old settings back and the
    // next entry begins with a single pair again.
    for (const auto& [name, flip] : settings)
        for (const uint32_t pairs : {2, 1}) {
            flip(*source);
            updateTimes(2); // the first may have to trace its direct sound
            EXPECT_EQ(livePairs(), pairs) << name;
        }
}

TEST_F(Pairs, NeverLendAHiddenSourceTheDirectPathOfItsNeighbour) {
    // The wall's edge passes the second source, which a listener at the origin sees at −0.1 m, or
    // from −0.15 to −0.05 m.
    for (const float radius : {0.0f, 0.05f})
        for (const float edge : {-0.2f, -0.14f, -0.12f, -0.09f, -0.08f, -0.06f, -0.04f, 0.0f}) {
            SCOPED_TRACE(testing::Message() << "radius " << radius << ", edge at " << edge);
            PairScene t;
            t.addCube(10);
            // The wall stands halfway to the sources, so its edge is at half the x at which it
            // appears at their depth.
            t.addMesh(
                meshes::quad({-1, -1, -2}, {edge / 2, -1, -2}, {edge / 2, 1, -2}, {-1, 1, -2}));
            t.addListener();
            t.addSource({0.1f, 0, -4}, radius);
            GeometricAudioSource* covered = t.addSource({-0.1f, 0, -4}, radius);
            for (uint32_t updates = 1; updates <= 5; ++updates) {
                t.update();
                const PropagationPair& pair = t.pairOf(covered);
                ASSERT_EQ(pair.updateCount, updates);
                // A pair that several sources share must have direct sound in its record. A source
                // for which none was found has to be alone.
                ASSERT_TRUE(pair.directIR.binCount > 0 || pair.sources.size() == 1);
            }
            // With the edge within a radius of the centre the source is seen in part, and either
            // result will do. Otherwise an edge to the left of −0.1 m leaves it in view and lets
            // it share, and one to the right hides it.
            if (std::abs(edge + 0.1f) > radius) {
                EXPECT_EQ(t.livePairs(), edge < -0.1f ? 1u : 2u);
            }
        }
}

TEST_F(Pairs, LastNextDoorToTheListenersRoomWhileTheyAreHidden) {
    const qevAudioObject wall =
        addMesh(meshes::quad({-9, -9, -2}, {9, -9, -2}, {9, 9, -2}, {-9, 9, -2}));
    addListener();
    GeometricAudioSource* sources[] = {addSource(atAngle(-30)), addSource(atAngle(30))};
    update();
    // The boxes are set by hand, and the updates that follow take next to no time, so they leave
    // them as they are. The sources' room ends about where the listener's begins, at z = −2, give
    // or take 0.4 m.
    internal().listenerEntries.current()[0]->room.box = {{-5, 0, -2}, {5, 3, 8}};
    const auto updateWithWallAt = [&](float z) {
        for (GeometricAudioSource* source : sources)
            entryOf(source).room.box = {{-5, 0, -12}, {5, 3, z}};
        update(1e-9f);
    };
    // The rooms begin apart. Then the wall between them wavers, since few rays find it.
    updateWithWallAt(-2.4f);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-2.4f, -1.6f);
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(livePairs(), 1u) << i;
        updateWithWallAt(place(random));
    }
    // One plain update, one with the rooms apart and a hundred with the wavering wall make 102, so
    // the pair was never started anew.
    EXPECT_EQ(pairOf(sources[0]).updateCount, 102u);

    // In view, each is heard from where it is.
    wall->transform.translation = {0, 100, 0};
    for (const auto& [z, pairs] : {std::pair{-2.4f, 1u}, {-1.9f, 2}}) {
        // At z = −1.9 the rooms overlap by 0.1 m, and with the wall gone the sources count as
        // being in the listener's room, where 60° is too much for one pair. At −2.4 they are still
        // next door and stay together.
        for (int i = 0; i < 3; ++i) updateWithWallAt(z);
        EXPECT_EQ(livePairs(), pairs) << z;
    }
}

TEST_F(Pairs, ClustersGoByRooms) {
    const struct {
        const char* name;
        Vector4 first, second;
        uint32_t pairs;
    } cases[] = {
        {"in one direction, but in two rooms", {0, 0, -3}, {0, 0, -12}, 2},
        {"far apart in a room that the listener isn't near", {-3, 0, -12}, {3, 0, -12}, 1},
        {"far apart in the listener's room", {-3, 0, -2}, {3, 0, -2}, 2},
        {"on either side of the listener", {-1, 0, 0}, {1, 0, 0}, 2},
        {"ahead of the listener and behind", {0, 0, -4}, {0, 0, 1}, 2},
        {"the same, on a line that passes the listener", {0.05f, 0, -4}, {0.05f, 0, 1}, 2},
        {"ahead, and in the listener's head", {0, 0, -4}, {0, 0, 0}, 2},
        {"one behind the other", {0.05f, 0, -4}, {0.05f, 0, -2}, 1},
        {"one far behind the other", {0.05f, 0, -4}, {0.05f, 0, -1}, 2},
        {"close together in the open", {0, 1e4f, 0}, {0.1f, 1e4f, 0}, 2},
        {"at one place in the open", {0, 1e4f, 0}, {0, 1e4f, 0}, 1},
    };
    for (const auto& each : cases) {
        // Each case has a scene of its own, or the laxer limits for staying together would carry
        // over from one to the next. The cubes reach from z = −5 to 5 and from −17 to −7, with 2 m
        // between them.
        PairScene rooms;
        rooms.addCube(10);
        rooms.addCube(10, {0, 0, -12});
        rooms.addListener();
        // Without direct sound all are alike.
        for (const Vector4 place : {each.first, each.second})
            rooms.addSource(place)->flags &= ~qevAudioSourceFlag_DirectPaths;
        rooms.updateTimes(2);
        EXPECT_EQ(rooms.livePairs(), each.pairs) << each.name;
    }
}

TEST_F(Pairs, PartWhenOneMemberComesMuchNearer) {
    addCube(10);
    addListener();
    addSource({0, 0, -4});
    GeometricAudioSource* moving = addSource({0, 0, -2});
    setFlag(qevAudioContextFlag_DirectPaths, false);
    // Between the two limits all stays as it is.
    for (const auto& [z, pairs] :
         {std::pair{-2.0f, 1u}, {-1.0f, 1}, {-0.5f, 2}, {-1.0f, 2}, {-2.0f, 1}}) {
        // The distances to the listener have the ratios 2, 4, 8, 4 and 2. At 4 the sources stay as
        // they are, which is together the first time and apart the second.
        moving->transform.translation = {0, 0, z};
        updateTimes(2);
        EXPECT_EQ(livePairs(), pairs) << z;
    }
}

TEST_F(Pairs, LoseOnlyTheMemberThatTheListenerWalksUpTo) {
    // Each place in the cluster is tried, since the member that leaves may also be the first, and
    // the others must keep the pair even then.
    for (size_t near = 0; near < 4; ++near) {
        PairScene t;
        t.addCube(40);
        GeometricAudioListener* listener = t.addListener({0, 0, 6});
        t.setFlag(qevAudioContextFlag_DirectPaths, false);
        std::vector<const GeometricAudioSource*> sources;
        for (size_t i = 0; i < 4; ++i)
            sources.push_back(t.addSource({0.1f * float(i), 0, i == near ? 0.0f : -5.0f}));
        t.update();
        ASSERT_EQ(t.livePairs(), 1u);
        const PropagationPair* shared = &t.pairOf(sources[0]);
        // The listener goes from 6 m to 1 m before the near source, while the others go from 11 m
        // to 6 m. The ratio of the distances rises from 1.8 to 6.
        for (float z = 5.5f; z > 0.5f; z -= 0.5f) {
            listener->transform.translation = {0, 0, z};
            t.update();
        }
        for (size_t i = 0; i < 4; ++i)
            EXPECT_EQ(&t.pairOf(sources[i]) == shared, i != near) << i << ", " << near;
    }
}

TEST_F(Pairs, ASourceOnlyJoinsWhereItRingsAsBefore) {
    const struct {
        float first, second; ///< reflected energy
        uint32_t pairs;
    } cases[] = {{1, 1.7f, 1}, {1, 2, 2}, {2, 1, 2}, {0, 2, 1}, {2, 0, 1}};
    for (const auto& each : cases) {
        PairScene t;
        t.addCube(20);
        t.addListener();
        const GeometricAudioSource* first = t.addSource(atAngle(0));
        GeometricAudioSource* second = t.addSource(atAngle(30));
        t.update();
        ASSERT_EQ(t.livePairs(), 2u);
        // The energies are put in by hand, as no reflections are traced here. A ratio of 1.7 still
        // lets the second join and one of 2 doesn't, whichever is the louder. An energy of 0 is no
        // obstacle.
        t.pairOf(first).reflectedEnergy = each.first;
        t.pairOf(second).reflectedEnergy = each.second;
        second->transform.translation = atAngle(1);
        t.update();
        EXPECT_EQ(t.livePairs(), each.pairs) << each.first << ", " << each.second;
    }
}

/// A short sound would be over before it has faded in elsewhere.
TEST_F(Pairs, ASourceStaysUntilItsPairIsTracedWhereItIs) {
    addCube(60);
    GeometricAudioListener* listener = addListener();
    const GeometricAudioSource* first = addSource(atAngle(0));
    updateTimes(2);
    GeometricAudioSource* second = addSource(atAngle(30));
    for (const bool afterJump : {false, true}) {
        if (afterJump) {
            second->transform.translation = atAngle(30);
            updateTimes(3);
            listener->transform.translation = {0, 0, 12};
        }
        update();
        ASSERT_NE(&pairOf(second), &pairOf(first));
        second->transform.translation = atAngle(1);
        refreshLightly(); // beside the background half that traces it
        // At 1° the source fits the first one's pair, but a light refresh doesn't move it over.
        // The full update does, whether or not the listener has jumped before.
        EXPECT_NE(&pairOf(second), &pairOf(first)) << afterJump;
        update();
        EXPECT_EQ(&pairOf(second), &pairOf(first)) << afterJump;
    }
}

/// Next door, neither distances nor directions matter.
TEST_F(Pairs, PartAfterAJumpUnlessTheyWouldJoin) {
    addCube(40);
    addCube(10, {100, 0, 0});
    GeometricAudioListener* listener = addListener({100, 0, 0});
    setFlag(qevAudioContextFlag_DirectPaths, false);
    // 6, 12 and 28 m from where the listener respawns.
    const GeometricAudioSource *near = addSource({0, 0, 10}), *far = addSource({0.5f, 0, -12});
    GeometricAudioSource* middle = addSource({0, 0, 4});
    // The listener is 100 m away in the other cube, so the three share a pair in spite of their
    // places.
    update();
    ASSERT_EQ(livePairs(), 1u);
    listener->transform.translation = {0, 0, 16};
    update();
    EXPECT_EQ(livePairs(), 2u);
    EXPECT_NE(&pairOf(far), &pairOf(near));
    // 6 m and 12 m are alike enough for one pair, but 6 m and 28 m aren't. The middle source has
    // to end up with the nearer one.
    EXPECT_EQ(&pairOf(middle), &pairOf(near));

    // This takes the middle source from 12 m to 28 m, the distance that already kept the far one
    // out of this pair.
    middle->transform.translation = {0, 0, -12};
    update();
    EXPECT_NE(&pairOf(middle), &pairOf(near));
}

TEST_F(Pairs, AMemberThatGoesToAnotherRoomLeavesEvenInTheSameDirection) {
    addCube(10);
    addCube(10, {0, 0, -12});
    addListener();
    addSource({0, 0, -3});
    GeometricAudioSource* moving = addSource({0, 0, -3});
    setFlag(qevAudioContextFlag_DirectPaths, false);
    update();
    ASSERT_EQ(livePairs(), 1u);
    // It is still straight ahead, and direct sound is off, so what parts them is the change of
    // room.
    moving->transform.translation = {0, 0, -12};
    update();
    EXPECT_EQ(livePairs(), 2u);
}

TEST(HeardPairs, LetASourceThatGoesThroughAWallTakeItsReverberationAlong) {
    // A letter for each source: it stays, walks about the room, or goes through the wall.
    for (const std::string_view plan : {"gs", "sg", "ws", "ssgg", "gsgsgs"}) {
        SCOPED_TRACE(plan);
        HeardScene t;
        t.setProperty(qevAudioContextProperty_ListenerRayCount, 20);
        t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 20);
        t.addMesh(meshes::box({0, 0, 0}, {8, 3, 5}));
        t.addMesh(meshes::quad({4, 0, 0}, {4, 3, 0}, {4, 3, 5}, {4, 0, 5}));
        const qevAudioListener listener = t.addListener({0.5f, 1.5f, 2.5f});
        std::vector<qevAudioSource> sources;
        for (size_t i = 0; i < plan.size(); ++i)
            sources.push_back(t.addSource({3.7f, 1.5f, 2.5f + 0.05f * float(i)}));
        // The source that is heard is the first that moves. If its pair kept the room's
        // reverberation behind the wall, the listener would go on hearing it.
        const qevAudioSource talker = sources[plan.find_first_not_of('s')];
        const signals::Samples speech = signals::noise(2400);
        const auto heardAfter = [&](int updates) {
            double energy = 0;
            while (updates--) {
                t.update();
                // Noise is played in each update to keep the reverberation going, but only the
                // energy of the last one is returned.
                energy = signals::energy(HeardScene::play(talker, listener, speech)[0]);
            }
            return energy;
        };

        const double inTheRoom = heardAfter(10);
        ASSERT_EQ(t.asyncCopy().pairs.size(), 1u);
        for (size_t i = 0; i < plan.size(); ++i)
            if (plan[i] != 's') sources[i]->transform.translation[0] = plan[i] == 'w' ? 3.1f : 4.3f;
        const double later = heardAfter(140);
        if (plan == "ws") {
            ASSERT_EQ(t.asyncCopy().pairs.size(), 1u);
            // 10 + 140: walking about the room must not have started the pair anew.
            EXPECT_EQ(t.asyncCopy().pairs[0]->updateCount, 150u);
        } else {
            EXPECT_EQ(t.asyncCopy().pairs.size(), 2u);
            // Behind the wall the source has to be at least 30 dB quieter than it was in the room.
            EXPECT_LT(later, 0.001 * inTheRoom);
        }
    }
}

TEST_F(Pairs, OfSourcesAtOnePlaceInTheOpenLast) {
    addListener();
    // The sum of so many equal floats, divided by their number, is another float.
    for (int i = 0; i < 7; ++i) addSource({1.1f, 1.7f, -7.3f});
    const auto expectOnePairAfter = [&](uint32_t updates) {
        ASSERT_EQ(livePairs(), 1u);
        EXPECT_EQ(asyncCopy().pairs[0]->updateCount, updates);
    };
    updateTimes(10);
    expectOnePairAfter(10);

    // Nor do the others part when the first jumps away.
    const PropagationPair& pair = *asyncCopy().pairs[0];
    // Gives the first member a room elsewhere, as a jump would. The six others must keep the pair,
    // whose count goes on from 10 to 11.
    pair.sources[0].data->room.box = {{30.7f, 0.3f, 9.1f}, {30.7f, 0.3f, 9.1f}};
    update(0);
    EXPECT_EQ(pair.sources.size(), 6u);
    EXPECT_EQ(pair.updateCount, 11u);
}

/// At 400 m/s, each update takes them as far as a jump.
TEST_F(Pairs, OfJetsInFormationStayTogether) {
    addObject(meshes::mesh(context, meshes::quad({-2e4f, 0, -2e4f}, {2e4f, 0, -2e4f},
                                                 {2e4f, 0, 2e4f}, {-2e4f, 0, 2e4f})));
    addListener({0, 2, 0});
    std::vector<GeometricAudioSource*> jets;
    for (int i = 0; i < 4; ++i)
        jets.push_back(addSource({float(i % 2) * 12, 100 + 3 * float(i), float(i / 2) * 12 - 600}));
    int changes = 0;
    // These start as null, so the first update counts four changes. The limit leaves at most seven
    // for the 59 updates after it, in which the jets pass over the listener.
    std::vector<const PropagationPair*> before(4);
    for (int i = 0; i < 60; ++i) {
        for (GeometricAudioSource* jet : jets) jet->transform.translation += Vector4(0, 0, 20);
        update();
        for (int jet = 0; jet < 4; ++jet) {
            const PropagationPair* pair = &pairOf(jets[jet]);
            changes += std::exchange(before[jet], pair) != pair;
        }
    }
    EXPECT_LT(changes, 12);
}

TEST_F(Pairs, PartWhenTheListenerWalksBetweenTheirMembers) {
    addCube(20);
    GeometricAudioListener* listener = addListener({0, 0, 8});
    addSource({-0.5f, 0, 0});
    addSource({0.5f, 0, 0});
    update();
    ASSERT_EQ(livePairs(), 1u);
    // From 8 m away the sources are about 7° apart, and from between them 180°.
    listener->transform.translation = {0, 0, 0};
    update();
    EXPECT_EQ(livePairs(), 2u);
}

/// Its room box still lies where the lift was.
TEST_F(Pairs, ANewSoundInAMovingLiftHasItsOwnDirection) {
    const qevAudioObject lift = addMesh(meshes::box({-1, -1, -1}, {1, 1, 1}));
    GeometricAudioListener* const listener = addListener();
    update();
    for (const auto& body : {&lift->transform, &listener->transform}) body->translation = {0, 4, 0};
    addSource({-0.8f, 4, 0});
    addSource({0.8f, 4, 0});
    update();
    // The sources are 0.8 m to the left and to the right of the listener, and one pair would give
    // both the same direction.
    EXPECT_EQ(livePairs(), 2u);
}

TEST_F(Pairs, FallApartWhenClusteringIsSwitchedOff) {
    addCube(20);
    addListener();
    for (int i = 0; i < 3; ++i) addSource(atAngle(float(i)));
    update();
    ASSERT_EQ(livePairs(), 1u);
    setFlag(qevAudioContextFlag_SourceClustering, false);
    update();
    EXPECT_EQ(livePairs(), 3u);
    // One of them keeps the pair, and with it the reverberation.
    EXPECT_EQ(asyncCopy().pairs[0]->updateCount, 2u);
    setFlag(qevAudioContextFlag_SourceClustering, true);
    update();
    EXPECT_EQ(livePairs(), 1u);
}

// --- Jumps ---

TEST(Jumps, StartPairsAnew) {
    // Where each is when 0.05 s have passed, or 0.5 s. All begin at the origin.
    const struct {
        const char* what;
        float object, listener, source, seconds;
        bool isJump;
    } cases[] = {{"the listener respawns", 0, 40, 0, 0.05f, true},
                 {"a source jumps", 0, 0, 40, 0.05f, true},
                 {"both jump together", 0, 40, 40, 0.05f, true},
                 {"a jump in an update without time", 0, 40, 0, 0, true},
                 {"the game shifts its origin", 1000, 1000, 1000, 0.05f, false},
                 {"the listener jumps as that shifts", 1000, 1040, 1000, 0.05f, true},
                 {"the first object jumps alone", 40, 0, 0, 0.05f, false},
                 {"a train passes", 0, 0, 3, 0.05f, false},
                 {"the same, after a hitch", 0, 0, 30, 0.5f, false}};
    for (const uint32_t updatesBefore : {1, 3})
        for (const auto& [what, object, listener, source, seconds, isJump] : cases) {
            PairScene s;
            const qevAudioObject first = s.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}));
            GeometricAudioListener* const ears = s.addListener();
            GeometricAudioSource* const talker = s.addSource();
            s.updateTimes(updatesBefore);
            // The first object stands for the world. When it moves along with the others, only
            // what is left relative to it counts: 1040 against 1000 is a jump of 40 m. When it
            // moves alone, nothing has jumped.
            first->transform.translation = {object, 0, 0};
            ears->transform.translation = {listener, 0, 0};
            talker->transform.translation = {source, 0, 0};
            s.update(seconds);
            // A count of 1 means that the pair began anew in the last update. The train is at 60
            // m/s in both of its cases, 3 m in 0.05 s and 30 m in 0.5 s, so a hitch alone must not
            // look like a jump.
            EXPECT_EQ(s.pairOf(talker).updateCount, isJump ? 1 : updatesBefore + 1) << what;
        }
}

TEST_F(Pairs, StartAnewTwiceWhenTheListenerRespawnsByWayOfAnotherPlace) {
    GeometricAudioListener* const listener = addListener();
    GeometricAudioSource* const source = addSource();
    // In the first round the pair is new anyway. The two steps of 40 m after it are equal and
    // might pass for steady travel, but each has to start the pair anew.
    for (const float x : {-40, 0, 40}) {
        listener->transform.translation = {x, 0, 0};
        update();
        EXPECT_EQ(pairOf(source).updateCount, 1u) << x;
    }
}

/// The cabin of a jet, at 400 m/s. Updates come unevenly, physics moves it 50 times a second, and
/// the game shifts its origin and is paused.
TEST_F(Pairs, LastWhileTheyFly) {
    const qevAudioObject ground = addCube(10);
    GeometricAudioListener* const listener = addListener();
    GeometricAudioSource* const engine = addSource();
    double time = 0, flown = 0, origin = 0;
    for (int i = 0; i < 40; ++i) {
        const float seconds = std::array{0.05f, 0.08f, 0.03f, 0.4f}[i % 4];
        time += seconds;
        // Physics moves the jet 8 m every 0.02 s, so the distance isn't proportional to the time
        // of an update. After 0.05 s it has made two steps, or 16 m, and after 0.13 s six, or 48
        // m.
        flown = 8 * std::floor(50 * time);
        if (i % 10 == 9) origin = flown;
        ground->transform.translation = {float(-origin), -100, 0};
        for (auto* body : {&listener->transform, &engine->transform})
            body->translation = {float(flown - origin), 0, 0};
        update(seconds);
        if (i == 20) update(0);
    }
    // They jump when the flight begins, and once more before it is known to be one.
    EXPECT_GE(pairOf(engine).updateCount, 39u);
    // The listener alone jumps, and across the direction of flight. That has to be noticed even at
    // this speed.
    listener->transform.translation += Vector4(0, 40, 0);
    update();
    EXPECT_EQ(pairOf(engine).updateCount, 1u);
}

TEST_F(Pairs, LastWhenTheOriginShiftsWhileNoTimePasses) {
    setProperty(qevAudioContextProperty_UpdateInterval, 0);
    const qevAudioObject ground = addCube(10);
    GeometricAudioListener* const listener = addListener();
    GeometricAudioSource* const source = addSource();
    for (int i = 0; i < 3; ++i) {
        source->transform.translation += Vector4(1, 0, 0, 0);
        update(0);
    }
    // Everything moves by the same 40 m, which is a shift of the origin and not a jump. As none of
    // these updates takes any time, there is no speed to judge by.
    for (auto* transform : {&ground->transform, &listener->transform, &source->transform})
        transform->translation += Vector4(40, 0, 0, 0);
    update(0);
    EXPECT_EQ(pairOf(source).updateCount, 4u);
}

TEST_F(Pairs, AreAtRestWhileSourceAndListenerTravelTogether) {
    GeometricAudioListener* listener = addListener();
    GeometricAudioSource* source = addSource({0, 0, -2});
    // Metres in each update of 0.05 s.
    const struct {
        float listener, source;
        bool isAtRest;
    } steps[] = {{0, 0, true}, {0, 0.01f, true}, {2, 2, true}, {0.05f, 0, false}, {0, 0, true}};
    update();
    for (const auto& step : steps) {
        listener->transform.translation += Vector4(step.listener, 0, 0, 0);
        source->transform.translation += Vector4(step.source, 0, 0, 0);
        update();
        // Listener and source move relative to each other at 0, 0.2, 0, 1 and 0 m/s. Of these only
        // 1 m/s counts as motion and puts motionShare back to 1.
        EXPECT_EQ(pairOf(source).earlyIR.motionShare < 1, step.isAtRest);
    }
    // 0.0001 of what came before is left after 3 s, or a little less in a young pair.
    updateTimes(59);
    // The last step above was already one at rest, so it and the 59 updates make 60 × 0.05 = 3 s.
    EXPECT_NEAR(pairOf(source).earlyIR.motionShare, 1e-4f, 1e-5f);
}

/// What fades out would have the last place's response.
TEST_F(Pairs, ChangeTheirModeAnUpdateAfterAJumpUnlessTheyJumpOnAndOn) {
    addListener();
    GeometricAudioSource* const source = addSource();
    updateTimes(2);
    const auto modeAfterJumpTo = [&](float metres) {
        source->transform.translation = {metres, 0, 0};
        update();
        return pairOf(source).mode;
    };
    source->flags &= ~qevAudioSourceFlag_Convolution;
    source->flags |= qevAudioSourceFlag_Parametric;
    EXPECT_EQ(modeAfterJumpTo(40), Mode::partitioned);
    // The source stays where it is this time, so nothing jumps, and the change of mode that was
    // put off takes place.
    EXPECT_EQ(modeAfterJumpTo(40), Mode::binned);

    update();
    source->flags |= qevAudioSourceFlag_Convolution;
    EXPECT_EQ(modeAfterJumpTo(0), Mode::binned);
    // This is the second jump in a row. The change waits for one but not for another, or a source
    // that jumps in each update would keep its old mode for good.
    EXPECT_EQ(modeAfterJumpTo(40), Mode::partitioned);
}

/// A pool of shots would otherwise take the reverberation of what plays beside them away.
TEST_F(Pairs, KeepTheirReverberationWhenASourceJumpsInAmongThem) {
    addCube(40);
    addListener();
    GeometricAudioSource *music = addSource(atAngle(0)), *shot = addSource(atAngle(90));
    updateTimes(3);
    shot->transform.translation = atAngle(1);
    update();
    // The shot gives up its own pair for that of the music, which counts on without a break: 3 +
    // 1.
    EXPECT_EQ(&pairOf(shot), &pairOf(music));
    EXPECT_EQ(pairOf(music).updateCount, 4u);
}

/// Two closed rooms. In each, one source plays on the right, and a silent one is on the left.
struct Respawn : HeardScene {
    Respawn() {
        for (const auto& [x, absorption] : {std::pair{0.0f, 0.1f}, {40.0f, 0.5f}})
            addMesh(meshes::box({x - 4, -1.6f, -5}, {x + 4, 1.4f, 5}),
                    meshes::material(context, absorption));
        for (const float x : {-2.5f, 37.5f}) addSource({x, 0, -1});
    }

    void jumpTo(float x) {
        // The companion goes along at the same offset, so the listener has it in the same
        // direction and distance before and after.
        listener->transform.translation = {x, 0, 0};
        companion->transform.translation = {x + 0.5f, -1, 0};
    }
    /// Of the last 50 ms, at each ear.
    std::array<double, 2> hear(qevAudioSource source, int updates) {
        // Holds the sound of the last update alone and stays empty without one, so updates must be
        // at least 1.
        std::vector<signals::Samples> ears;
        while (updates--) {
            update();
            ears = play(source, listener, noise);
        }
        return {signals::energy(ears[0]), signals::energy(ears[1])};
    }

    const signals::Samples noise = signals::noise(2400);
    GeometricAudioListener* const listener = addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    GeometricAudioSource* const inTheOldRoom = addSource({2.5f, 0, -1});
    GeometricAudioSource* const inTheNewRoom = addSource({42.5f, 0, -1});
    GeometricAudioSource* const companion = addSource({0.5f, -1, 0});
};

TEST(HeardPairs, AreThoseOfTheNewRoomSoonAfterAJump) {
    Respawn leaving;
    const double before = leaving.hear(leaving.inTheOldRoom, 10)[1];
    leaving.jumpTo(40);
    leaving.refreshLightly(0.016f); // a game's frame, while the last update is still running
    // Six updates, or 0.3 s, after the jump the source of the old room has to be 60 dB down.
    EXPECT_LT(leaving.hear(leaving.inTheOldRoom, 6)[1], 1e-6 * before);

    // The five pairs in the listener's room are convolved, and the others are not. Each jump comes
    // while those of the last one still fade over.
    Respawn convolved;
    convolved.setFlag(qevAudioContextFlag_PartitionedIR, true);
    // Adds two more sources to each room. With the listener in the old one that makes five there:
    // these two, those at ±2.5 and the companion.
    for (const float x : {-2, 38})
        for (const float z : {-4, 4}) convolved.addSource({x, 0, z});
    // Goes to the new room and back, and plays the source of the room that is being left each
    // time.
    for (const auto& [place, leftBehind] :
         {std::pair{40.0f, convolved.inTheOldRoom}, {0.0f, convolved.inTheNewRoom}}) {
        const double there = convolved.hear(leftBehind, 3)[1];
        convolved.jumpTo(place);
        EXPECT_LT(convolved.hear(leftBehind, 6)[1], 1e-6 * there) << place;
    }

    Respawn arriving;
    arriving.hear(arriving.inTheNewRoom, 10);
    arriving.jumpTo(40);
    const auto [left, right] = arriving.hear(arriving.inTheNewRoom, 6);
    EXPECT_GT(right, 3.2 * left); // 5 dB

    // A word, and what is left of it after 0.1 s.
    double tails[2];
    for (const bool jumps : {false, true}) {
        Respawn s;
        // Without a jump, the listener is in the new room from the start, and the call of jumpTo()
        // below changes nothing. All else is the same for both scenes, so their tails can be
        // compared.
        if (!jumps) s.jumpTo(40);
        s.hear(s.inTheNewRoom, 10);
        s.jumpTo(40);
        s.hear(s.companion, 6);
        // Nothing is played for two updates, or 0.1 s. The third then has only what is left of the
        // companion's sound.
        s.hear(nullptr, 2);
        tails[jumps] = s.hear(nullptr, 1)[0];
    }
    EXPECT_NEAR(10 * std::log10(tails[1] / tails[0]), 0, 3);
}

/// A hall with a screen in it, and direct sound alone. The listener is in the hall's middle, and
/// sees one of the two sources.
struct BesideAScreen : HeardScene {
    explicit BesideAScreen(bool isHiddenFirst = false) {
        setFlag(qevAudioContextFlag_IndirectPaths, false);
        addMesh(meshes::box({-10, -2, -10}, {10, 4, 10}));
        // Seen from the origin, the line to the hidden source crosses the depth of the screen at x
        // = 0.15, past the edge at 0.1. That to the other source crosses it at −0.15, clear of the
        // screen.
        addMesh(meshes::quad({0.1f, -2, -2}, {3, -2, -2}, {3, 4, -2}, {0.1f, 4, -2}));
        if (!isHiddenFirst) return;
        // Places and pointers are both exchanged, so each name still fits its source, but the
        // hidden one is now the one that was added first. Results must not depend on that order.
        std::swap(hidden->transform, inSight->transform);
        std::swap(hidden, inSight);
    }
    /// The energy after each of the next updates, while only one source sounds.
    std::vector<double> hear(qevAudioSource source, int updates) {
        std::vector<double> energies;
        while (updates--) {
            update();
            energies.push_back(signals::energy(play(source, listener, noise)[0]));
        }
        return energies;
    }
    uint32_t livePairs() { return internal().pairs.all().size(); }

    const signals::Samples noise = signals::noise(2400);
    GeometricAudioListener* const listener = addListener();
    GeometricAudioSource* inSight = addSource({-0.3f, 0, -4});
    GeometricAudioSource* hidden = addSource({0.3f, 0, -4});
};

TEST(HeardPairs, NeverLendAHiddenSourceTheDirectPathOfItsNeighbourAfterAJump) {
    const Vector4 outside{50, 0, 0}, whereBothAreInSight{0, 0, -9.5f};
    for (const bool isHiddenFirst : {false, true})
        for (const Vector4 from : {outside, whereBothAreInSight}) {
            BesideAScreen s(isHiddenFirst);
            s.listener->transform.translation = from;
            s.hear(s.hidden, 20);
            // The two have to share a pair before the listener returns, or there would be no
            // direct path to lend.
            ASSERT_EQ(s.livePairs(), 1u);
            s.listener->transform.translation = {};
            s.hear(s.hidden, 1); // what was in sight fades out
            EXPECT_THAT(s.hear(s.hidden, 3), Each(testing::Lt(1e-6)));
        }
}

TEST(HeardPairs, KeepTheLevelOfASourceInSightWhenAnotherJumps) {
    const Vector4 opposite{-0.3f, 0, 4}, beside{-0.4f, 0, -4}, behindTheScreen{0.3f, 0, -4},
        outside{50, 0, 0};
    for (const bool isHiddenFirst : {false, true})
        for (const auto& [from, to, pairs] :
             {std::tuple{opposite, behindTheScreen, 2u}, {beside, outside, 1u}}) {
            BesideAScreen s(isHiddenFirst);
            // In the first case the other source starts behind the listener and lands beside the
            // one in sight. In the second it leaves a pair that both share. Neither may change the
            // level by more than 5%.
            s.hidden->transform.translation = from;
            const double before = s.hear(s.inSight, 5).back();
            ASSERT_EQ(s.livePairs(), pairs);
            s.hidden->transform.translation = to;
            EXPECT_THAT(s.hear(s.inSight, 4), Each(testing::DoubleNear(before, 0.05 * before)));
        }
}

/// As players do in VR. The room is a hall that rings for many seconds.
TEST(HeardPairs, KeepTheReverberationOfAHallWhenTheListenerJumpsWithinIt) {
    HeardScene s;
    s.addMesh(meshes::box({-20, -2, -20}, {20, 12, 20}), meshes::material(s.context, 0.02f));
    auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    auto* source = s.addSource({10, 0, -10});
    source->flags &= ~qevAudioSourceFlag_DirectPaths;
    const signals::Samples noise = signals::noise(2400);
    const auto hear = [&] { // for half a second
        double energy = 0;
        for (int update = 0; update < 10; ++update) {
            s.update();
            for (const auto& ear : s.play(source, listener, noise)) energy += signals::energy(ear);
        }
        return energy;
    };
    // With the next call this gives the reverberation 10 × 0.5 = 5 s to build up.
    for (int i = 0; i < 9; ++i) hear();
    const double before = hear();
    listener->transform.translation = {8, 0, 0};
    // This measures the half second right after the jump, in which the level may differ by no more
    // than 1 dB. Direct sound is off, so all that is heard here is reverberation.
    EXPECT_NEAR(10 * std::log10(hear() / before), 0, 1);
}

/// In the open, reflections are all that is heard of a shot behind a shed.
TEST(HeardPairs, KeepAHiddenSourceAsLoudAmongSilentOnesAsAlone) {
    const auto hear = [](int silentSources) {
        HeardScene s;
        s.addMesh(meshes::box({-40, -3, -40}, {40, -1.6f, 40})); // the ground
        s.addMesh(meshes::box({-4, -1.6f, -12}, {4, 2, -9}));
        s.addMesh(meshes::box({-20, -1.6f, -25}, {-17, 3, -5}));
        s.addMesh(meshes::box({14, -1.6f, -30}, {22, 4, -5}));
        auto* listener = s.addListener();
        auto* shot = s.addSource({0, 0, -16});
        // Twenty sources at steps of 18° make a full circle of 5 m around the listener. They are
        // never played, and must not cost the shot any of its level.
        for (int i = 0; i < silentSources; ++i) s.addSource(atAngle(18 * float(i)));
        const signals::Samples noise = signals::noise(2400);
        double energy = 0;
        for (int update = 0; update < 20; ++update) {
            s.update();
            const double heard = signals::energy(s.play(shot, listener, noise)[0]);
            // The first ten updates only let the level settle.
            if (update >= 10) energy += heard;
        }
        return energy;
    };
    EXPECT_NEAR(10 * std::log10(hear(20) / hear(0)), 0, 3);
}

// --- Lives ---

TEST_F(Pairs, DieOnlyInFullUpdates) {
    addListener();
    GeometricAudioSource* source = addSource({0, 0, -1});
    update();
    const PropagationPair* first = &pairOf(source);

    source->flags &= ~qevAudioSourceFlag_Enabled;
    refreshLightly();
    EXPECT_TRUE(syncCopy().pairs.isEmpty());
    EXPECT_EQ(syncCopy().listeners[0].maxIRLength, 0);
    source->flags |= qevAudioSourceFlag_Enabled;
    refreshLightly();
    EXPECT_NE(&pairOf(source), first);
    // The pair from before still belongs to the background, so the source gets a new one beside
    // it, and both are counted.
    EXPECT_EQ(livePairs(), 2u);
    // The background still has its pair, with its member.
    EXPECT_EQ(asyncCopy().pairs[0], first);
    EXPECT_THAT(asyncCopy().members(asyncCopy().clusters[0]), ElementsAre(0));
    EXPECT_EQ(pairOf(source).updateCount, 0u);

    update();
    // The full update lets go of the old pair, and the new one gets its first count.
    EXPECT_EQ(livePairs(), 1u);
    EXPECT_EQ(pairOf(source).updateCount, 1u);
}

TEST_F(Pairs, AreMadeAnewAtAnotherSampleRate) {
    addListener();
    GeometricAudioSource* source = addSource({0, 0, -1});
    updateTimes(2);
    qevAudio_SetSampleRate(context, 48000);
    update();
    ASSERT_EQ(livePairs(), 1u);
    EXPECT_EQ(pairOf(source).partitionedIR.binsPerSecond, 48000);
    // 48000 ÷ 1024, as a bin of the histogram covers 1024 samples.
    EXPECT_EQ(pairOf(source).binnedIR.binsPerSecond, 46.875f);
    EXPECT_EQ(pairOf(source).updateCount, 1u);

    // Without a sample rate there are to be no pairs at all.
    qevAudio_SetSampleRate(context, 0);
    update();
    EXPECT_EQ(livePairs(), 0u);
}

// --- Ranks ---

struct TenSources : PairScene {
    explicit TenSources(float unitsPerMetre = 1, uint32_t layout = qevAudioChannelLayout_Binaural,
                        uint64_t channels = 2) {
        scene->unitScale = 1 / unitsPerMetre;
        addListener({}, 0, layout, channels);
        // They are added from the farthest to the nearest, so that the order of creation can't
        // pass for the ranking. at[0] is the source at 1 m.
        for (int metres = 10; metres >= 1; --metres)
            at[metres - 1] = addSource({0, 0, -float(metres) * unitsPerMetre});
    }
    /// Nearest first.
    std::string modes() {
        std::string text;
        // One digit for each source: 1 is a partitioned pair and 2 a binned one.
        for (const auto* source : at) text += std::to_string(uint32_t(pairOf(source).mode));
        return text;
    }
    std::string allowances() {
        std::string text;
        for (const auto* source : at)
            text += std::to_string(pairOf(source).earlyIR.maxSelectedCount);
        return text;
    }

    GeometricAudioSource* at[10];
};

TEST(PairRanks, FavourTheNearestSourcesInAnyUnit) {
    const struct {
        float unitsPerMetre;
        uint32_t layout, channels;
        const char* modes;
    } cases[] = {
        {1, qevAudioChannelLayout_Binaural, 2, "1111122222"},
        {100, qevAudioChannelLayout_SphericalHarmonics, 4, "1111122222"},
        {1, qevAudioChannelLayout_Surround51, 6, "2222222222"},
    };
    // In the second case the sources are 100 to 1000 units away, but unitScale makes that the same
    // 1 to 10 m, and so the ranks stay. In the third no pair is convolved, but the allowances of
    // reflections are the same.
    for (const auto& each : cases) {
        TenSources ten(each.unitsPerMetre, each.layout, each.channels);
        ten.update();
        EXPECT_EQ(ten.modes(), each.modes);
        EXPECT_EQ(ten.allowances(), "4444444422");
    }
}

TEST(PairRanks, FollowFlagsAndQuality) {
    constexpr uint32_t convolution = qevAudioContextFlag_PartitionedIR;
    constexpr uint32_t limit = qevAudioContextFlag_LimitPartitionedIR;
    constexpr uint32_t usual = AudioSource::defaults.flags;
    constexpr uint32_t parametric = usual & ~qevAudioSourceFlag_Convolution;
    const struct {
        uint32_t clearedFlags;
        float quality;
        uint32_t flagsOfSecond;
        const char *modes, *allowances;
    } cases[] = {
        {0, 0.5f, usual, "1122222222", "4444422222"},
        {0, 0.01f, usual, "2222222222", "2222222222"},
        {limit, 1, parametric, "1211111111", "4244444442"},
        {0, 1, parametric & ~qevAudioSourceFlag_Parametric, "1111122222", "4444444422"},
        {convolution, 1, usual | qevAudioSourceFlag_OwnOutput, "2122222222", "4444444422"},
        {0, 1, usual | qevAudioSourceFlag_OwnOutput, "1111112222", "4444444422"},
    };
    // Where the second source is only parametric, its pair is binned, and with neither kind it is
    // ranked as usual. With an output of its own it is convolved even if the context's flag is
    // off, and in addition to the five that the ranking allows, which makes six in the last case.
    for (const auto& each : cases) {
        TenSources ten(1, qevAudioChannelLayout_SphericalHarmonics, 4);
        ten.setFlag(each.clearedFlags, false);
        ten.at[1]->flags = each.flagsOfSecond;
        ten.asyncCopy().quality = each.quality;
        ten.update();
        EXPECT_EQ(ten.modes(), each.modes);
        EXPECT_EQ(ten.allowances(), each.allowances);
    }
}

// Four reflections for each pair take a third of the full quality.
TEST(PairRanks, KeepTheirReflectionsWhileTheQualityBreathes) {
    const struct {
        float quality;
        const char* allowances;
    } updates[] = {{0.4f, "4444222222"},  {0.3f, "4444222222"}, {0.45f, "4444222222"},
                   {0.1f, "3333222222"},  {0.3f, "3333222222"}, {0.35f, "4444222222"},
                   {0.01f, "2222222222"}, {2, "4444444444"}};
    TenSources ten;
    for (const auto& [quality, allowances] : updates) {
        // One scene goes through all of these, since the allowances depend on those before: 0.3
        // keeps four reflections after 0.4, but three after 0.1, and it takes 0.35 to bring the
        // fourth back.
        ten.asyncCopy().quality = quality;
        ten.update();
        EXPECT_EQ(ten.allowances(), allowances) << quality;
    }
}

TEST_F(Pairs, AreNotConvolvedWhenOneMemberIsOnlyParametric) {
    addCube(20);
    addListener();
    GeometricAudioSource* sources[] = {addSource(atAngle(0)), addSource(atAngle(1))};
    for (GeometricAudioSource* source : sources) {
        source->flags &= ~qevAudioSourceFlag_Convolution;
        update();
        ASSERT_EQ(livePairs(), 1u);
        EXPECT_EQ(pairOf(source).mode, Mode::binned);
        // Restored, so that in the next round the other source is the only one without
        // convolution.
        source->flags |= qevAudioSourceFlag_Convolution;
    }
}

TEST_F(Pairs, OfLoudspeakersUseUpNoPromotion) {
    addListener({}, 0, qevAudioChannelLayout_Stereo, 2);
    addListener({0, 0, 50});
    for (int metres = 1; metres <= 5; ++metres) addSource({0, 0, -float(metres)});
    const auto expectModes = [&] {
        ASSERT_EQ(syncCopy().pairs.size(), 10u);
        // The first five pairs are those of the stereo listener and by far the nearest, at 1 to 5
        // m. They must not take the places of the second listener's pairs, whose sources are 51 to
        // 55 m away.
        for (uint32_t i = 0; i < 10; ++i)
            EXPECT_EQ(syncCopy().pairs[i]->mode, i < 5 ? Mode::binned : Mode::partitioned);
    };
    refreshLightly(); // as they are made
    expectModes();
    update();
    expectModes();
}

TEST(PairRanks, WeighRoomThenDistanceThenWidth) {
    const math::Range<Vector4> room{{0, 0, 0}, {4, 4, 4}};
    const struct {
        math::Range<Vector4> bounds, room;
        float score;
    } cases[] = {
        {{{-1, -1, -1}, {1, 1, 1}}, room, 8.5f},
        // 30.4 m count as 30: 3 × (30 − 20 log 31) ÷ 30. The rooms only touch.
        {{{30.4f, 0, 0}, {30.4f, 0, 0}}, {{4, 0, 0}, {8, 4, 4}}, 0.017276f},
        // 2 atan(20 ÷ 40) is 0.59 of a right angle, and 0.3 of the room is shared: 5/8 and 2/8.
        {{{40, -20, 0}, {40, 20, 0}}, {{2.8f, 0, 0}, {6.8f, 4, 4}}, 1.5625f},
    };
    AlignedPoolAllocator pool;
    PropagationPair pair(pool, {});
    SceneListenerData listener;
    listener.room.box = room;
    // The expected scores fit 5 × room + 3 × distance + 0.5 × width, with shares from 0 to 1. The
    // first pair lies around the listener in the same room and gets 5 + 3 + 0.5. In the third, 40
    // m are too far to add anything, which leaves 5 × 2/8 + 0.5 × 5/8 = 1.5625.
    for (const auto& each : cases) {
        pair.bounds = each.bounds;
        pair.roomBox = each.room;
        EXPECT_NEAR(priorityScore(pair, listener, 1), each.score, 1e-5f);
    }
}

TEST_F(Pairs, KeepTheirReverberationWhenTheirModeChanges) {
    addListener();
    GeometricAudioSource* source = addSource({0, 0, -1});
    update();
    PropagationPair& pair = pairOf(source);
    contribute<4>(pair, 1024.0f, {0, 0, -1}, pair.baseDelay());
    ASSERT_EQ(pair.partitionedIR.partitions.size(), 1u);

    // The pair update alone: the background half would go on to smooth the records.
    const auto updatePairs = [&](bool full) {
        internal().pairs.update(
            {syncCopy(), internal().sourceEntries, internal().listenerEntries, 0.05f, full},
            asyncCopy(), internal().callerData.random);
    };
    syncCopy().sources[0].flags &= ~qevAudioSourceFlag_Convolution;
    // A light update must leave the mode alone, even though the source no longer asks for
    // convolution.
    updatePairs(false);
    EXPECT_EQ(pair.mode, Mode::partitioned);
    updatePairs(true);
    EXPECT_EQ(pair.mode, Mode::binned);
    EXPECT_EQ(internal().pairs.irPool().usedBytes(), 64u * 80u) << "the histogram alone";

    syncCopy().sources[0].flags |= qevAudioSourceFlag_Convolution;
    updatePairs(true);
    EXPECT_EQ(pair.mode, Mode::partitioned);
    ASSERT_EQ(pair.partitionedIR.partitions.size(), 2u);
    // The energy of 1024 in the one bin of the histogram is spread evenly over its 1024 samples,
    // which fill two partitions of 512.
    EXPECT_EQ(pair.partitionedIR.partitions[1].bins[0], 1.0f);
    EXPECT_FLOAT_EQ(pair.partitionedIR.partitions[1].weight, 1.0f / 3); // its third full update
}

// --- Lists ---

TEST_F(Pairs, HaveClustersThatSumUpTheirMembers) {
    addCube(20);
    setFlag(qevAudioContextFlag_PartitionedIR | qevAudioContextFlag_AdaptiveIRLength, false);
    addListener()->maxIRLength = 4;
    addSource(atAngle(180))->flags &= ~qevAudioSourceFlag_IndirectPaths;
    GeometricAudioSource *first = addSource(atAngle(0)), *second = addSource(atAngle(1));
    constexpr uint32_t common = qevAudioSourceFlag_Enabled | qevAudioSourceFlag_IndirectPaths;
    first->flags = common | qevAudioSourceFlag_Convolution;
    first->indirectProbability = 0.5f;
    first->soundPower = 1;
    first->maxIRLength = 3;
    second->flags = common | qevAudioSourceFlag_Parametric;
    second->soundPower = 2;
    second->maxIRLength = 2;
    update();

    const PropagationScene& copy = asyncCopy();
    ASSERT_EQ(copy.clusters.size(), 2u);
    // The only member has no indirect sound, so the probability is 0. The scale can't be its
    // reciprocal then, and is 1.
    EXPECT_EQ(copy.clusters[0].indirectProbability, 0);
    EXPECT_EQ(copy.clusters[0].weightScale, 1);
    const Cluster& cluster = copy.clusters[1];
    EXPECT_THAT(copy.members(cluster), ElementsAre(1, 2));
    EXPECT_EQ(cluster.flags, first->flags | second->flags);
    EXPECT_EQ(cluster.soundPower, 3);
    EXPECT_EQ(cluster.maxIRLength, 3);
    // The mean of 0.5 for the first member and 1 for the second. The scale is the reciprocal,
    // which makes up for the paths that are left out.
    EXPECT_EQ(cluster.indirectProbability, 0.75f);
    EXPECT_FLOAT_EQ(cluster.weightScale, 4 / 3.0f);
    EXPECT_EQ(copy.listeners[0].maxIRLength, 4);

    // After its first update a binned pair gets a tenth of the paths.
    update();
    EXPECT_FLOAT_EQ(copy.clusters[1].indirectProbability, 0.075f);
    EXPECT_FLOAT_EQ(copy.clusters[1].weightScale, 40 / 3.0f);
}

TEST_F(Pairs, LimitTheirPathsToWhatWasAudible) {
    addListener();
    GeometricAudioSource* source = addSource({0, 0, -1});
    update();
    pairOf(source).targetIRLength = 0.5f;
    refreshLightly(0.03f);
    // The light refresh doesn't take the new target over yet. That is left to the full update
    // below.
    EXPECT_EQ(pairOf(source).irLength, 10);
    update(0.02f);
    EXPECT_FLOAT_EQ(asyncCopy().clusters[0].maxIRLength, 0.55f);
    EXPECT_FLOAT_EQ(asyncCopy().listeners[0].maxIRLength, 0.55f);
}

TEST_F(Pairs, AllocateNothingInASteadyScene) {
    addCube(20);
    addListener();
    addListener();
    // The integer division puts three sources at each of 20 directions, 18° apart. With two
    // listeners that makes 40 pairs.
    for (int i = 0; i < 60; ++i) addSource(atAngle(float(i / 3) * 18));
    // Lets the containers grow to their size before anything is counted. After that the update of
    // the pairs is called by itself, full and light, so that allocations elsewhere don't matter.
    updateTimes(5);
    const AllocationCount allocations;
    for (const bool full : {true, false, true})
        internal().pairs.update(
            {syncCopy(), internal().sourceEntries, internal().listenerEntries, 0.05f, full},
            asyncCopy(), internal().callerData.random);
    EXPECT_EQ(allocations.sinceStart(), 0u);
    EXPECT_EQ(livePairs(), 40u);
}

// --- All together ---

/// Members and entries name each other, and the lists are those of the pairs.
void checkLinks(PairScene& t, const std::vector<uint32_t>& everSeenSources) {
    // Goes from each member of a pair to its source's entry, and from there back by the stored
    // indices, which must lead to the same member. A failed assertion only returns from this
    // function, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
    const Scene& scene = t.internal();
    size_t memberCount = 0, linkCount = 0;
    for (const PropagationPair& pair : scene.pairs.all())
        for (uint32_t i = 0; i < pair.sources.size(); ++i, ++memberCount) {
            const PairSource& member = pair.sources[i];
            ASSERT_NE(member.data, nullptr);
            ASSERT_EQ(member.data, scene.sourceEntries.findCurrent(member.sourceId));
            ASSERT_LT(member.sourcePairIndex, member.data->pairs.size());
            const SceneSourcePair& link = member.data->pairs[member.sourcePairIndex];
            ASSERT_EQ(link.pair, &pair);
            ASSERT_EQ(link.listenerId, pair.listenerId);
            ASSERT_EQ(link.memberIndex, i);
        }
    // Includes sources that have been destroyed, as their entries may remain for a while. If both
    // counts are equal, these entries hold no links besides those checked above.
    for (const uint32_t id : everSeenSources)
        if (const SceneSourceData* entry = scene.sourceEntries.find(id))
            linkCount += entry->pairs.size();
    ASSERT_EQ(linkCount, memberCount);
}

// Follows the background's lists, in which each listener has a run of pairs, and a cluster has the
// same index as its pair. The runs must follow one another without gaps up to the end of the list.
// Each listener has to meet every source once, or none while the sample rate is 0, and a source
// with an output of its own must be alone in its pair.
void checkEachSourceMeetsEachListenerOnce(PairScene& t) {
    const PropagationScene& copy = t.asyncCopy();
    ASSERT_EQ(copy.pairs.size(), t.livePairs());
    uint32_t index = 0;
    for (const PropagationListener& listener : copy.listeners) {
        ASSERT_EQ(listener.firstPair, index);
        std::vector<int> meetings(copy.sources.size());
        for (; index < listener.firstPair + listener.pairCount; ++index) {
            const PropagationPair& pair = *copy.pairs[index];
            ASSERT_EQ(pair.listenerId, listener.id);
            ASSERT_EQ(pair.format.sampleRate, copy.sampleRate);
            ASSERT_FALSE(pair.sources.isEmpty());
            for (const uint32_t member : copy.members(copy.clusters[index])) {
                ++meetings[member];
                const bool isForced = copy.sources[member].flags & qevAudioSourceFlag_OwnOutput;
                ASSERT_EQ(pair.isForcedPartitioned, isForced);
                ASSERT_TRUE(!isForced || pair.sources.size() == 1);
            }
        }
        ASSERT_THAT(meetings, Each(copy.sampleRate > 0 ? 1 : 0));
    }
    ASSERT_EQ(index, copy.pairs.size());
}

TEST_F(Pairs, StayConsistentWhateverTheApplicationDoes) {
    addCube(20);
    // The fixed seed makes a failure repeatable, and the checks below print the step at which it
    // came.
    std::mt19937 random(20);
    const auto below = [&](size_t count) { return uint32_t(random() % count); };
    const auto somewhere = [&] { return atAngle(float(below(40))); };
    std::vector<uint32_t> sourceIds;
    std::set<uint32_t> clusterSizes;
    const auto change = [&](auto& list, auto destroy, uint32_t ownFlag) {
        if (list.isEmpty()) return;
        const uint32_t index = below(list.size());
        auto* transducer = list[index];
        // Three of the six cases fall to the default, so half of the changes are moves. The second
        // case switches the own output in one of three draws, and does nothing to a listener,
        // whose ownFlag is 0.
        switch (below(6)) {
            case 0:
                transducer->flags ^= qevAudioSourceFlag_Enabled;
                break;
            case 1:
                transducer->flags ^= below(3) ? 0 : ownFlag;
                break;
            case 2:
                // The transducer leaves the list before it is destroyed, so that the scene never
                // holds a pointer to a dead one.
                list.removeAt(index);
                ASSERT_EQ(destroy(transducer), qevAudioSuccess);
                break;
            default:
                // Sources move on a circle of 5 m around the origin, and listeners on one of 1 m,
                // which is 0.2 × 5.
                transducer->transform.translation = somewhere() * (ownFlag ? 1.0f : -0.2f);
        }
    };

    // Of a hundred choices, 16 are light refreshes and 16 full updates. The others change
    // something, so several changes can pile up before the pairs see them.
    for (int step = 0; step < 2000; ++step) {
        const uint32_t choice = below(100);
        if (choice < 12) {
            if (scene->sources.size() < 16) sourceIds.push_back(addSource(somewhere())->id);
        } else if (choice < 16) {
            if (scene->listeners.size() < 4) addListener();
        } else if (choice < 46) {
            change(scene->sources, qevAudio_DestroySource, qevAudioSourceFlag_OwnOutput);
        } else if (choice < 54) {
            change(scene->listeners, qevAudio_DestroyListener, 0);
        } else if (choice < 57) {
            setFlag(qevAudioContextFlag_SourceClustering, below(4) != 0);
        } else if (choice < 59) {
            qevAudio_SetSampleRate(context, std::array{44100, 48000, 24000, 0}[below(4)]);
        } else if (choice < 68) {
            // Gives the records something to hold, so that later resets and deaths have blocks to
            // return. The key 0 goes into the histogram, and 1 and 2 become early reflections.
            for (PropagationPair* pair : asyncCopy().pairs)
                contribute<4>(*pair, 1.0f, {0, 0, -1}, 0.001f * float(below(100)), below(3));
        } else if (choice < 84) {
            const uint32_t before = livePairs();
            refreshLightly(0.01f);
            // A light refresh may add pairs, but none may die in it.
            ASSERT_GE(livePairs(), before);
            ASSERT_NO_FATAL_FAILURE(checkLinks(*this, sourceIds)) << step;
        } else {
            update();
            ASSERT_NO_FATAL_FAILURE(checkLinks(*this, sourceIds)) << step;
            ASSERT_NO_FATAL_FAILURE(checkEachSourceMeetsEachListenerOnce(*this)) << step;
            for (const PropagationPair* pair : asyncCopy().pairs)
                clusterSizes.insert(pair->sources.size());
        }
    }
    EXPECT_GE(clusterSizes.size(), 4u) << "the steps should have made clusters of many sizes";

    // Energy that only the pairs' deaths give back.
    qevAudio_SetSampleRate(context, 44100);
    // The random steps may have ended without any source or listener, so one of each is added to
    // be sure of a pair.
    addListener();
    addSource();
    update();
    for (PropagationPair* pair : asyncCopy().pairs) contribute<4>(*pair, 1.0f, {0, 0, -1}, 0.1f);
    ASSERT_GT(internal().pairs.irPool().usedBytes(), 0u);
    scene->sources.clear();
    scene->listeners.clear();
    // Nothing is left to pair, so this full update has to destroy all pairs and with them return
    // every block to the pool.
    update();
    EXPECT_EQ(livePairs(), 0u);
    EXPECT_EQ(internal().pairs.irPool().usedBytes(), 0u);
}

} // namespace
} // namespace qeva
