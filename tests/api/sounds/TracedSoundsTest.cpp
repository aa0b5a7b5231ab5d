/*
 * Plays sounds through a TracedWorld, block by block, and compares the energy at the two ears with
 * what walls, rooms and settings should leave of it. A test builds geometry, places a sound, may
 * trace, and then renders a block of fixed noise, which yields the direct sound; mixing in
 * afterwards yields the room's reverberation. Most expectations are ratios between two such runs,
 * so that they depend on the geometry rather than on the noise. Other tests exchange the engine's
 * allocation functions or count allocations, to see what the audio thread takes and frees while
 * sounds start, play and end.
 */
#include <malloc.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <numbers>
#include <thread>

#include "TracedWorld.h"
#include "engine/AudioContext.h"
#include "platform/AllocationCount.h"
#include "platform/CountingAllocator.h"
#include "platform/TemporaryFile.h"
#include "render/Signals.h"

namespace {

using signals::energy;
using testing::AllOf;
using testing::Each;
using testing::FloatNear;
using testing::Ge;
using testing::Le;
using testing::Pointwise;

// Samples in a block, 10.7 ms at 48 kHz. The tests turn durations into block counts with it: 32
// blocks are a third of a second.
constexpr int frames = 512;

// Takes a ratio of energies, hence 10 and not 20. A gain of 4 in amplitude has to be passed as 4 *
// 4, which gives 12 dB.
double decibels(double energyRatio) { return 10 * std::log10(energyRatio); }

/// Noise from 200 to 3000 Hz: sines 5.86 Hz apart with random phases. It repeats after 16 blocks.
const float* noise(int block = 0) {
    constexpr int length = 16 * frames;
    // Built on the first call and kept, so the returned pointers stay valid for the whole run.
    static const std::vector<float> samples = [] {
        // One period of a sine over the whole length serves for all frequencies: a sine of
        // frequency number bin reads the table in steps of bin, and so ends each pass exactly
        // where it began.
        std::vector<float> sine(length), sum(length);
        for (int i = 0; i < length; ++i)
            sine[i] = float(std::sin(2 * std::numbers::pi * i / length));
        QXS_RNGContext random;
        // The fixed seed gives the same phases in each run, and thus the same measured levels.
        qevAudioShared_RandSeed(&random, 1);
        // 200 * 8192 / 48000 is 34 and 3000 * 8192 / 48000 is 512, so 479 sines are added.
        for (int bin = 200 * length / 48000; bin <= 3000 * length / 48000; ++bin) {
            const int phase = int(qevAudioShared_Randf(&random) * length);
            // The largest index before the modulo is about 512 * 8191 + 8192, or 4.2 million,
            // which an int holds.
            for (int i = 0; i < length; ++i) sum[i] += 0.01f * sine[(phase + bin * i) % length];
        }
        return sum;
    }();
    // The modulo comes first: block 17 gives 1 * 512, the second block of the period. The block
    // number must not be negative.
    return &samples[block % 16 * frames];
}

/// The energy of a sound's block at both ears.
double direct(TracedWorld& world, int sound, const float* input) {
    // A null input is passed on as it is; it stands for a block in which the sound has nothing to
    // play.
    world.render(sound, input);
    return energy(world.left) + energy(world.right);
}

/// The same of the mix-in alone.
double sharedReverb(TracedWorld& world) {
    // The ears still hold the block that was rendered last. Without clearing them, its direct
    // sound could be counted as reverberation.
    std::ranges::fill(world.left, 0.0f);
    std::ranges::fill(world.right, 0.0f);
    world.mixIn();
    return energy(world.left) + energy(world.right);
}

// Occlusion

TEST(TracedSounds, AreOccludedByWallsWhateverTheirSettings) {
    using World = TracedWorld;
    const struct {
        const char* name;
        void (*set)(qevAudioContext_*);
    } settings[] = {
        {"mode None", [](auto*) {}},
        {"mode Distance", [](auto* c) { qevAudio_SetAudioSourceAttenuationMode(c, 0, 2, 1); }},
        {"no send", [](auto* c) { qevAudio_SetAudioReverbSendLevel(c, 0, 0); }},
        {"no reflections", [](auto* c) { qevAudio_SetAudioSourceFlags(c, 0, 0x100); }},
        {"no features", [](auto* c) { qevAudio_Enable(c, qevAudioEnable_LateReverberation, 0); }},
    };
    // Transmission is a part of the energy. The ray is shorter than the voice's distance by the
    // listener's radius, which adds 2 %.
    const struct {
        // The gain is one of amplitude. Transmission 0.25 leaves √0.25 = 0.5 of it, and the 2 %
        // make that 0.51. The plain wall must give exact silence, hence its tolerance of 0.
        const char* name;
        void (*build)(World&);
        float gain, tolerance;
    } geometries[] = {
        {"thin wall", [](World& w) { w.add(w.wall(), w.material(0.5f, 0.25f)); }, 0.51f, 0.02f},
        {"wall", [](World& w) { w.add(w.wall()); }, 0, 0},
        {"wall aside", [](World& w) { w.moveSideways(w.add(w.wall()), 3); }, 1, 1e-6f},
        {"model 2", [](World& w) { qevAudio_SetReflectionModel(w.context, 2); }, 1, 1e-6f},
    };
    for (const auto& setting : settings) {
        // Each run gets a world of its own, so neither gains nor filters carry over from one
        // geometry to the next. Late reverberation is enabled before the setting is applied,
        // because one of the settings turns it off again.
        const auto play = [&](void (*build)(World&)) {
            World world(1);
            world.useFewRays();
            world.enable(qevAudioEnable_LateReverberation);
            setting.set(world.context);
            build(world);
            qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -4);
            std::vector<double> blocks;
            for (int block = 0; block < 8; ++block)
                blocks.push_back(direct(world, 0, noise(block)));
            return blocks;
        };
        // The reference has the same setting but no geometry. What the setting itself does to the
        // level therefore cancels out in the ratio.
        const std::vector<double> open = play([](World&) {});
        for (const auto& [name, build, gain, tolerance] : geometries) {
            const std::vector<double> heard = play(build);
            // The first block is checked like the rest: a wall has to act at once, not after a
            // fade.
            for (size_t block = 0; block < open.size(); ++block)
                ASSERT_NEAR(std::sqrt(heard[block] / open[block]), gain, tolerance)
                    << setting.name << ", " << name << ", block " << block;
        }
    }
}

TEST(TracedSounds, FollowAWallThatMovesOrGoes) {
    TracedWorld world;
    world.add(meshes::quad({0, 9, 0}, {1, 9, 0}, {1, 9, 1}, {0, 9, 1})); // keeps it tracing
    qevAudioAudioGeometry* const wall = world.add(world.wall());
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -4);
    const auto settled = [&] {
        // 200 blocks, about two seconds, let gains and filters come to rest. The same block of
        // noise is repeated, so two settled states can be compared for exact equality.
        for (int block = 0; block < 200; ++block) world.render(0, noise());
        return direct(world, 0, noise());
    };
    EXPECT_EQ(settled(), 0);
    world.moveSideways(wall, 3);
    const double open = settled();
    EXPECT_GT(open, 0);
    // Replaces the mesh behind the same handle. With no faces the geometry still exists but hides
    // nothing.
    const auto upload = [&](const meshes::Faces& faces) {
        return meshes::uploadWith(qevAudio_AudioGeometryUploadMeshArrays, wall, faces, nullptr);
    };
    world.moveSideways(wall, 0);
    EXPECT_EQ(settled(), 0);
    EXPECT_EQ(upload({}), qevAudioSuccess) << "dug away";
    // Equality with the earlier level shows that nothing of the wall remains, not even a slightly
    // lower gain.
    EXPECT_EQ(settled(), open);
    EXPECT_EQ(upload(world.wall()), qevAudioSuccess);
    EXPECT_EQ(settled(), 0);
    ASSERT_EQ(qevAudio_DestroyAudioGeometry(wall), qevAudioSuccess);
    EXPECT_EQ(settled(), open);
}

// The wall lies between z = -1 and z = -4, so a sound at -1 is heard and one at -4 must be exactly
// silent. Rendering sound 0 again marks the next block for the others; those that were not
// rendered in between have missed one.
TEST(TracedSounds, AreOccludedFromTheirFirstBlockHoweverManyStartAtOnce) {
    TracedWorld world(7);
    world.add(world.wall());
    const auto playAt = [&](int sound, float z) {
        qevAudio_SetAudioSourcePos(world.context, sound, 0, 0, z);
        return direct(world, sound, noise());
    };
    for (int sound = 0; sound < 7; ++sound) EXPECT_GT(playAt(sound, -1), 0);

    // After a frame without input, or a reset, they start anew. Sound 0 plays on.
    playAt(0, -1);
    // Sound 1 does play in this block, unlike 2 to 5. It starts anew because of the reset below
    // instead.
    playAt(1, -1);
    playAt(0, -1);
    qevAudio_ResetAudioSource(world.context, 1);
    // A sound that kept the open gain from its place at -1, or faded from it, would give more than
    // 0 here.
    for (int sound = 1; sound <= 5; ++sound) EXPECT_EQ(playAt(sound, -4), 0) << sound;

    // Nor is any taken for the voice's earlier, occluded sound.
    playAt(0, -1);
    playAt(0, -1);
    for (int sound = 1; sound <= 4; ++sound) playAt(sound, -4);
    // Sounds 1 to 4 have already started in this block, so sound 5 is the fifth to do so and still
    // needs a result of its own.
    qevAudio_ResetAudioSource(world.context, 5);
    EXPECT_GT(playAt(5, -1), 0);

    // Silence is as good as a frame without input.
    playAt(6, -1);
    // The temporary vector lives until the call has returned, which is long enough for its data.
    direct(world, 6, std::vector<float>(frames).data());
    playAt(0, -1);
    playAt(0, -1);
    EXPECT_EQ(playAt(6, -4), 0);
}

/// Among thousands of geometries, a second look in a block takes a millisecond. Sounds that pulse
/// while they move would take several in each.
TEST(TracedSounds, LookForWallsAgainWhenTheyStartAfterAJumpOnly) {
    // The last step moves the sound and takes the wall away at once. From -4 to -4.2 the sound
    // keeps its old result and stays silent; from -4 to -5 it looks again and is heard.
    for (const float metres : {0.2f, 1.0f}) {
        TracedWorld world;
        qevAudioAudioGeometry* const wall = world.add(world.wall());
        const auto playAt = [&](float z, const float* input) {
            direct(world, 0, noise()); // the block's first look
            // Only at z = -4 does the wall stand in the way. At any other place it is moved 3
            // aside, so that being heard tells that a new look was taken.
            world.moveSideways(wall, z == -4 ? 0 : 3);
            qevAudio_SetAudioSourcePos(world.context, 1, 0, 0, z);
            return direct(world, 1, input);
        };
        playAt(-4, noise());
        playAt(-4, std::vector<float>(frames).data());
        EXPECT_EQ(playAt(-4 - metres, noise()) > 0, metres == 1) << metres;
    }
}

/// Physics and navigation leave feet a little above the ground, or below.
TEST(TracedSounds, AreHeardWhenTheyLieALittleBelowTheGround) {
    for (const float unit : {1.0f, 0.01f}) {
        constexpr int steps = 7; // in one block, more than the update sees
        const auto quietestFrom = [&](float metresAboveGround, float radius = 0) {
            TracedWorld world(steps);
            qevAudio_SetUnitScale(world.context, unit);
            // Lengths are given in metres and divided by the unit: at a unit of 0.01, the ground
            // lies at -170 and the sound 400 away. Both units must give the same behaviour.
            const float s = 20 / unit, ground = -1.7f / unit;
            // The carpet is 5 mm higher than the ground. A sound at height 0 is thus already under
            // one surface, and one at -0.01 is under two.
            for (const float y : {ground, ground + 0.005f / unit}) // a carpet lies on it
                world.add(meshes::quad({-s, y, -s}, {s, y, -s}, {s, y, s}, {-s, y, s}));
            double quietest = INFINITY;
            // Keeping the minimum means that a single silent step among the seven makes the whole
            // result 0.
            for (int step = 0; step < steps; ++step) {
                qevAudio_SetAudioSourceRadius(world.context, step, radius / unit);
                qevAudio_SetAudioSourcePos(world.context, step, 0,
                                           ground + metresAboveGround / unit, -4 / unit);
                quietest = std::min(quietest, direct(world, step, noise()));
            }
            return quietest;
        };
        const double above = quietestFrom(0.2f);
        EXPECT_GT(above, 0);
        // Half the energy is 3 dB less than at 20 cm above the ground. A sound that stayed hidden
        // under either surface would fall far below that.
        for (const float metres : {0.01f, 0.0f, -0.01f, -0.04f})
            for (const float radius : {0.0f, 0.05f})
                EXPECT_GT(quietestFrom(metres, radius), 0.5 * above)
                    << metres << ", radius " << radius << ", unit " << unit;
        // The tolerance ends somewhere between 4 and 10 cm. A sound farther down counts as being
        // under the floor and must stay inaudible, or storeys would leak into each other.
        EXPECT_EQ(quietestFrom(-0.1f), 0);
    }
}

/// As lamps under the ceiling, and the hum of a door that hangs a little above its sound.
TEST(TracedSounds, StayWhereTheyAreWhenTheListenerSeesThem) {
    TracedWorld world(2);
    world.add(meshes::quad({-9, 2, -9}, {9, 2, -9}, {9, 2, 9}, {-9, 2, 9}));
    // Sound 0 is 6 cm under the ceiling and sound 1 is 4 cm under it, a depth from which steps are
    // still raised through a floor. Raised through this ceiling, sound 1 would be silenced, and
    // the ratio would be near 0 instead of 1.
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 1.94f, -4);
    qevAudio_SetAudioSourcePos(world.context, 1, 0, 1.96f, -4);
    EXPECT_NEAR(direct(world, 1, noise()) / direct(world, 0, noise()), 1, 0.02);
}

/// A lamp under a ceiling that lets sound through. Lifted onto that, it would have passed half of
/// it.
TEST(TracedSounds, StayUnderAFloorOnWhichTheListenerStands) {
    TracedWorld world(2);
    // The slab's underside is at y = -2, so the sounds are 6 and 4 cm below it. With transmission
    // 0.1, both reach the listener above through the whole slab.
    world.add(meshes::box({-9, -2, -9}, {9, -1.7f, 9}), world.material(0.1f, 0.1f));
    qevAudio_SetAudioSourcePos(world.context, 0, 0, -2.06f, -4);
    qevAudio_SetAudioSourcePos(world.context, 1, 0, -2.04f, -4);
    EXPECT_NEAR(direct(world, 1, noise()) / direct(world, 0, noise()), 1, 0.05);
}

TEST(TracedSounds, KeepTheirRadiusHoweverLargeTheirObjectIs) {
    const auto heardWithScale = [](float scale) {
        TracedWorld world;
        world.add(world.wall());
        // Around x = 1.8, a radius of 1.2 covers x from 0.6 to 3.
        qevAudio_SetAudioSourceRadius(world.context, 0, 1.2f);
        // The wall's edge occludes about half of it.
        qevAudio_SetAudioSourceVectors(world.context, 0, 1.8f, 0, -4, 0, 0, -scale, 0, scale, 0);
        return direct(world, 0, noise());
    };
    // Also keeps the ratio below from dividing by 0.
    EXPECT_GT(heardWithScale(1), 0);
    // The scale is the length of the forward and up vectors. If it multiplied the radius, the
    // sphere would be 2.4 wide on each side at scale 2, and the wall would hide another part of
    // it.
    EXPECT_NEAR(heardWithScale(2) / heardWithScale(1), 1, 1e-4);
}

TEST(TracedSounds, WithARadiusAreOccludedByWallsBeforeTheirSurface) {
    // The sound is 10 m away, and the wall 0.5 m. It leaves √0.04 of the amplitude. A wall behind
    // the listener or inside the sphere hides nothing, nor does any from a listener who is inside.
    const struct {
        // Radius 8 puts the surface 2 m from the listener. The wall at -0.5 is before it and
        // leaves √0.04 = 0.2, within 0.16 to 0.24; the one at -3 is 1 m inside the sphere. With
        // radius 12 the listener is inside, and the wall may change nothing.
        float radius, wallZ;
        float least, most;
    } cases[] = {{8, -0.5f, 0.16f, 0.24f},
                 {8, 0.5f, 0.87f, 1.0001f},
                 {8, -3, 0.87f, 1.0001f},
                 {12, -0.5f, 0.9999f, 1.0001f}};
    for (const float unit : {1.0f, 0.01f})
        for (const auto& [radius, wallZ, least, most] : cases) {
            const auto heard = [&](bool withWall) {
                TracedWorld world(1);
                // The trace below comes after wall, radius and position have been set, so it sees
                // the finished scene, and no other one sees half of it.
                world.traceOnlyByHand();
                qevAudio_SetUnitScale(world.context, unit);
                const float s = 20 / unit, z = wallZ / unit;
                if (withWall)
                    world.add(meshes::quad({-s, -s, z}, {s, -s, z}, {s, s, z}, {-s, s, z}),
                              world.material(0.5f, 0.04f));
                qevAudio_SetAudioSourceRadius(world.context, 0, radius / unit);
                qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -10 / unit);
                world.trace();
                return direct(world, 0, noise());
            };
            EXPECT_THAT(std::sqrt(heard(true) / heard(false)), AllOf(Ge(least), Le(most)))
                << "radius " << radius << ", wall at " << wallZ << ", unit " << unit;
        }
}

TEST(TracedSounds, AreOccludedAsAWallsMaterialWasWhenItWasDestroyed) {
    const auto heard = [](bool withWall) {
        TracedWorld world(1);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -4);
        if (withWall) {
            const qevAudioMaterial material = world.material(0.5f);
            // The first trace takes the wall in with its material as it was made. What follows has
            // to reach the wall without another upload.
            world.add(world.wall(), material);
            world.trace();
            // No update sees this edit before the material goes.
            qevAudio_AudioMaterialSetFrequency(material, qevAudioMaterialProperty_Transmission,
                                               1000, 0.25f);
            EXPECT_EQ(qevAudio_DestroyAudioMaterial(material), qevAudioSuccess);
            // The new material lets everything through. A wall that looked its handle up again
            // would take on this one, and the ratio would be near 1 rather than √0.25 * 1.02 =
            // 0.51.
            EXPECT_EQ(world.material(1, 1), material) << "it takes the other's place";
            world.trace();
        }
        return direct(world, 0, noise());
    };
    EXPECT_NEAR(std::sqrt(heard(true) / heard(false)), 0.51, 0.02);
}

// The room

/// The energy of the traced room at each ear, while sound 0 plays for a third of a second.
std::array<double, 2> roomAtTheEars(TracedWorld& world) {
    // Tracing by hand makes the result independent of when the background would have been ready.
    // The caller must have placed geometry and sound 0 before.
    world.enable(qevAudioEnable_LateReverberation);
    world.traceOnlyByHand();
    world.trace(3);
    std::array<double, 2> ears{};
    for (int block = 0; block < 32; ++block) {
        world.render(0, noise(block));
        // Called for what it leaves in the ears, which are summed separately here. Its own result
        // adds both up.
        sharedReverb(world);
        ears[0] += energy(world.left);
        ears[1] += energy(world.right);
    }
    return ears;
}

TEST(TracedRooms, AreAsLoudAsTheWetLevelSaysWhateverBoxWasSetBefore) {
    const auto level = [](meshes::Point boxSize, float wetLevel) {
        TracedWorld world(1);
        const auto [width, height, depth] = boxSize;
        const qevAudioBoxRoomParameters box{sizeof box, 0.5f, 0.5f,  0.5f,   0.5f,
                                            0.5f,       0.5f, width, height, depth};
        // An empty size has width 0 and leaves the default box in place.
        if (width > 0) {
            EXPECT_EQ(qevAudio_SetSimpleBoxRoomParameters(world.context, &box), qevAudioSuccess);
        }
        qevAudio_SetSharedReverbWetLevel(world.context, wetLevel);
        world.add(world.room());
        qevAudio_SetAudioSourcePos(world.context, 0, 2, 0, 0);
        const auto [left, right] = roomAtTheEars(world);
        return decibels(left + right);
    };
    const double withoutABox = level({}, 1);
    EXPECT_NEAR(withoutABox, 10.4, 1.5); // measured with the send that the default box gets
    EXPECT_NEAR(level({200, 200, 200}, 1), withoutABox, 1.5);
    EXPECT_NEAR(level({35, 40, 55}, 1), withoutABox, 1.5); // the mixer's
    // The wet level scales the amplitude, so 4 must add 12.04 dB. Both runs are otherwise
    // identical, which allows for the narrow tolerance.
    EXPECT_NEAR(level({}, 4), withoutABox + decibels(4 * 4), 0.01);
}

/// A step would be heard as a click. Where the tone is 0 it would go unnoticed, but the tone's 200
/// Hz don't fit into blocks.
TEST(TracedRooms, GlideToAnotherWetLevel) {
    TracedWorld world(1);
    world.add(world.room());
    qevAudio_SetAudioSourcePos(world.context, 0, 2, 0, 0);
    world.enable(qevAudioEnable_LateReverberation);
    world.traceOnlyByHand();
    world.trace(3);
    const std::vector<float> tone = signals::sine(100 * frames, 200);
    // The flag for a changing level is the index: element 0 belongs to blocks 0 to 89, element 1
    // to the last ten.
    float steepest[2]{}, previous = 0; // from one sample to the next, at a constant level and after
    for (int block = 0; block < 100; ++block) {
        const bool changes = block >= 90;
        // The level is 4 up to block 90. After that, odd blocks get 1 and even ones 4, so it
        // changes with each block.
        qevAudio_SetSharedReverbWetLevel(world.context, changes && block % 2 ? 1 : 4);
        world.render(0, &tone[block * frames]);
        sharedReverb(world);
        for (const float sample : world.left) {
            // The previous sample is kept across blocks, because a jump would lie right at their
            // border.
            steepest[changes] = std::max(steepest[changes], std::abs(sample - previous));
            previous = sample;
        }
    }
    EXPECT_GT(steepest[0], 0);
    // At 48 kHz, a 200 Hz tone changes by at most 0.026 of its amplitude per sample. A jump from
    // level 4 to 1 near its crest would be 0.75 of it, some 29 times as much.
    EXPECT_LT(steepest[1], 1.5f * steepest[0]);
}

/// Or a level that was set for the box would be heard as a burst of the one before.
TEST(TracedRooms, ComeBackAtTheWetLevelOfTheMoment) {
    const auto firstBlock = [](float levelBefore) {
        TracedWorld world(1);
        world.enable(qevAudioEnable_LateReverberation);
        world.traceOnlyByHand();
        qevAudioAudioGeometry* const before = world.add(world.room());
        qevAudio_SetSharedReverbWetLevel(world.context, levelBefore);
        // One mix-in at the old level, so that the mixer has really used it before the room goes.
        sharedReverb(world);
        qevAudio_DestroyAudioGeometry(before);

        // The level changes while there is no room to glide in. The next room must start at 1 and
        // not approach it from the old level.
        qevAudio_SetSharedReverbWetLevel(world.context, 1);
        world.add(world.room());
        qevAudio_SetAudioSourcePos(world.context, 0, 2, 0, 0);
        world.trace(3);
        world.render(0, noise());
        return sharedReverb(world);
    };
    EXPECT_GT(firstBlock(1), 0);
    // Starting from level 10 would add up to 20 dB to the first block.
    EXPECT_NEAR(decibels(firstBlock(10) / firstBlock(1)), 0, 0.1);
}

TEST(TracedRooms, AreLouderAtTheEarThatIsTurnedToAWall) {
    // The right-hand side is forward × up. For wall axis 1, forward -z and up -x give +y, where
    // the wall stands; turning to +z on axis 0 brings the wall at +x to the left ear.
    const struct {
        int wallAxis; ///< It stands 2 m along that one.
        meshes::Point forward, up;
        bool isOnTheRight;
    } cases[] = {{0, {0, 0, -1}, {0, 1, 0}, true},
                 {0, {0, 0, 1}, {0, 1, 0}, false},
                 {1, {0, 0, -1}, {-1, 0, 0}, true},
                 {2, {1, 0, 0}, {0, 1, 0}, true}};
    for (const auto& [wallAxis, forward, up, isOnTheRight] : cases) {
        TracedWorld world(1);
        meshes::Faces wall = meshes::quad({2, -9, -9}, {2, 9, -9}, {2, 9, 9}, {2, -9, 9});
        // The quad is made at x = 2. Swapping coordinates puts it at 2 on the wanted axis; for
        // axis 0 nothing changes.
        for (meshes::Point& corner : wall.vertices) std::swap(corner[0], corner[wallAxis]);
        world.add(wall);
        const auto [x, y, z] = forward;
        qevAudio_SetListenerVectors(world.context, 0, 0, 0, x, y, z, up[0], up[1], up[2]);
        // One metre straight ahead, so that the sound itself favours neither ear.
        qevAudio_SetAudioSourcePos(world.context, 0, x, y, z);
        const auto [left, right] = roomAtTheEars(world);
        // 3 dB is twice the energy.
        EXPECT_GT(decibels(isOnTheRight ? right / left : left / right), 3) << wallAxis;
    }
}

// A room of 8 × 3 × 5 m with the listener at z = 1, facing sound 0 two metres ahead. The
// constructor's body runs after the members are initialised, so the room already exists by then.
class TracedRoom : public testing::Test {
protected:
    TracedRoom() {
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_SetListenerVectors(world.context, 0, 0, 1, 0, 0, -1, 0, 1, 0);
        qevAudio_SetAudioSourceAttenuationMode(world.context, 0, qevAudioSoundAttenuation_Distance,
                                               1);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
    }

    // Sums over the blocks of one call, kept apart so that the reverberation can be set against
    // the direct sound.
    struct Energies {
        double direct = 0, reverb = 0;
    };
    /// Of sound 0.
    Energies play(int blocks, bool withInput = true) {
        Energies sum;
        for (int i = 0; i < blocks; ++i) {
            // The direct part is rendered first and the mix-in follows, as one block of the game
            // would. The noise moves on only when it is played, so it continues without a seam in
            // the next call.
            sum.direct += direct(world, 0, withInput ? noise(block_++) : nullptr);
            sum.reverb += sharedReverb(world);
        }
        return sum;
    }

    // Must stay before the box, whose initialiser already adds geometry to it.
    TracedWorld world;
    qevAudioAudioGeometry* box = world.add(world.room());

private:
    // The next block of noise, counted over all calls of a test.
    int block_ = 0;
};

TEST_F(TracedRoom, RingsAsItsWallsSay) {
    world.trace(30);
    // Brings the reverberation to its steady level before it is measured. The 64 blocks of the
    // measurement are four whole periods of the noise.
    play(64);
    const Energies steady = play(64);
    EXPECT_NEAR(decibels(steady.reverb / steady.direct), -8.5, 3);

    // Eyring's formula gives 1.16 s for 120 m³ and 158 m² that absorb 0.1.
    play(5, false);
    const double early = play(16, false).reverb;
    play(32, false);
    // The two windows of 16 blocks start 16 + 32 = 48 blocks apart, which is 0.512 s at 48 kHz.
    const double late = play(16, false).reverb, seconds = 48.0 * frames / world.rate;
    // Extends the measured decay to 60 dB: a drop of 25.6 dB in 0.512 s gives 1.2 s.
    EXPECT_NEAR(60 * seconds / decibels(early / late), 1.2, 0.24);
}

TEST_F(TracedRoom, RingsWithStepsALittleBelowItsFloor) {
    world.traceOnlyByHand();
    const auto heardFrom = [&](float height) {
        qevAudio_ResetAudioSource(world.context, 0);
        // The floor is at y = -1.5, so a height of -0.04 places the sound at -1.54, outside the
        // room's walls.
        qevAudio_SetAudioSourcePos(world.context, 0, 0, height - 1.5f, -1);
        world.trace(10);
        play(64);
        // One period of the noise. With the 64 blocks before, a call uses 80, or five periods, so
        // that each height hears the same noise.
        return play(16).reverb;
    };
    const double above = heardFrom(0.03f);
    for (const float height : {-0.01f, -0.04f})
        EXPECT_NEAR(decibels(heardFrom(height) / above), 0, 1.5) << height;
}

TEST_F(TracedRoom, ForgetsItsSoundWhileItIsNotHeard) {
    world.useFewRays();
    const auto setModel = [&](int model) { qevAudio_SetReflectionModel(world.context, model); };
    const auto setFeature = [&](bool on) { qevAudio_Enable(world.context, 3, on); };
    // Three ways to lose the room and get it back. Nothing is mixed in between, so the old sound
    // has to be dropped by the change itself and cannot simply ring out.
    const struct {
        const char* name;
        std::function<void()> stop, resume;
    } pauses[] = {
        {"geometry", [&] { qevAudio_DestroyAudioGeometry(box); },
         [&] { box = world.add(world.room()); }},
        {"model", [&] { setModel(qevAudioReflectionModel_StaticBox); },
         [&] { setModel(qevAudioReflectionModel_Automatic); }},
        {"features",
         [&] {
             setFeature(false);
             world.render(0, noise());
         },
         [&] { setFeature(true); }},
    };
    for (const auto& [name, stop, resume] : pauses) {
        play(1);
        world.trace(3);
        ASSERT_GT(play(20).reverb, 0) << name;
        // Its input may still wait for the next mix-in, which must not play it after the pause.
        world.render(0, noise()); // a block that nobody reads
        stop();
        resume();
        sharedReverb(world); // what the ears' filters hold
        // Exact silence: any input or ringing that survived the pause would show as more than 0.
        EXPECT_EQ(play(20, false).reverb, 0) << name;
    }
}

/// The send undoes the attenuation with distance: it is 200 times as high for the far sound.
TEST_F(TracedRoom, HearsASoundAtItsOwnLevelAfterTheVoiceHasPlayedAFarOne) {
    world.traceOnlyByHand();
    qevAudio_SetAudioSourceAttenuationMode(world.context, 0, qevAudioSoundAttenuation_None, 1);
    const auto startNear = [&] {
        qevAudio_ResetAudioSource(world.context, 0);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
        world.trace(3);
        return play(8).reverb;
    };
    const double usual = startNear();
    ASSERT_GT(usual, 0);
    // 3.2 s without input let the first sound ring out, or it would add to the second measurement.
    play(300, false);

    const std::vector<float> silence(frames);
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -200);
    // Silent blocks give the voice the far sound's send without adding anything audible to the
    // room.
    for (int block = 0; block < 4; ++block) world.render(0, silence.data());
    // A send still 200 times too high would add 46 dB in amplitude terms, far beyond the 6 dB
    // allowed.
    EXPECT_NEAR(decibels(startNear() / usual), 0, 6);
}

TEST_F(TracedRoom, KeepsAShortSoundsSourceForAFifthOfASecond) {
    world.useFewRays();
    // Reads the flags of the traced source itself, since its state can't be told from the output:
    // the room rings on after the source has been disabled.
    const auto isEnabled = [&] {
        uint32_t flags = 0;
        qevAudio_SourceGetFlags(world.context->playback->sounds[0]->traced.handle, &flags);
        return bool(flags & qevAudioSourceFlag_Enabled);
    };
    play(1);
    // 18 blocks are 0.19 s, just short of the fifth of a second. The two further ones below make
    // it 0.21 s.
    play(18, false); // soon its voice is silent, and only the mix-in updates the scene
    EXPECT_TRUE(isEnabled());
    world.trace();
    play(2, false);
    EXPECT_FALSE(isEnabled());
    EXPECT_GT(play(10, false).reverb, 0) << "it rings on";
}

TEST_F(TracedRoom, NeedsNoPairsForSoundsThatItDoesNotHear) {
    world.useFewRays();
    qevAudio_SetAudioSourcePos(world.context, 1, 0, 0, -1);
    qevAudio_SetAudioSourceFlags(world.context, 1, qevAudioSoundFlag_NoReflections);
    for (int block = 0; block < 3; ++block) {
        // Both sounds play in each block before the mix-in, so both could have asked for a pair.
        // Only sound 0's is expected.
        world.render(1, noise(block));
        play(1);
    }
    const auto& scene = static_cast<const qeva::GeometricAudioScene&>(*world.context->traced.scene);
    EXPECT_EQ(scene.internal->syncCopy.pairs.size(), 1u);
}

TEST_F(TracedRoom, AllocatesNothingWhileTheSameSoundsPlay) {
    world.useFewRays();
    const auto playBlock = [&](int block) {
        // Sounds and room move a little in each block, so that updates have real work and can't
        // skip it.
        const float sway = 0.2f * std::sin(0.1f * float(block));
        const float places[][2] = {{0, -2}, {3, 1}, {-3, 1}}; // too far apart to share a pair
        for (int sound = 0; sound < 3; ++sound) {
            const auto [x, z] = places[sound];
            qevAudio_SetAudioSourcePos(world.context, sound, x, sway, z);
            world.render(sound, noise(block));
        }
        world.moveSideways(box, sway);
        world.mixIn();
        // Full updates, and light refreshes while the background is busy.
        if (block % 4 == 0) qevAudio_SceneFinishUpdate(world.context->traced.scene);
    };
    // The first 20 blocks may allocate, for new pairs and growing lists. The count begins after
    // them.
    for (int block = 0; block < 20; ++block) playBlock(block);
    const AllocationCount count;
    for (int block = 20; block < 220; ++block) playBlock(block);
    EXPECT_EQ(count.sinceStart(), 0u);
}

/// The first touch of new memory would hold up the audio thread.
TEST(TracedSounds, StartWithoutTakingLargeBlocksOfMemory) {
    // One per thread, so that what the background thread allocates doesn't count here. Being
    // static, it needs no capture, and the lambda can serve as a plain function pointer.
    static thread_local size_t largest;
    const auto before = std::exchange(qeva::Allocator::allocator, [](size_t bytes) {
        largest = std::max(largest, bytes);
        return std::malloc(bytes);
    });
    enum class Room { On, Off, TurnedOff, NextLevels };
    // The checks in this loop are EXPECTs: an ASSERT would leave the test with the allocator still
    // exchanged.
    for (const Room room : {Room::On, Room::Off, Room::TurnedOff, Room::NextLevels}) {
        TracedWorld world(8);
        world.useFewRays();
        qevAudio_SetReflectionModel(world.context, qevAudioReflectionModel_Propagation);
        if (room != Room::Off) world.enable(qevAudioEnable_LateReverberation);
        qevAudioAudioGeometry* const level = world.add(world.room());
        if (room != Room::Off) world.mixIn(); // a silent block, which leaves time to prepare
        if (room == Room::NextLevels) {
            qevAudio_DestroyAudioGeometry(level);
            world.mixIn();
            // Waits for the background, so that the next room comes when the first one's end has
            // been dealt with.
            world.engine()->finishUpdate(nullptr);
            world.add(world.room()); // and no block is played while it loads
        }
        world.engine()->finishUpdate(nullptr);
        if (room == Room::TurnedOff)
            qevAudio_Enable(world.context, qevAudioEnable_LateReverberation, false);

        // Setting up may take large blocks. From here on, just the starting sounds count.
        largest = 0;
        for (int sound = 0; sound < 8; ++sound) {
            // Eight steps of 0.8 stay below a full circle, so the sounds stand at eight different
            // places, 2 m from the centre.
            const float angle = 0.8f * float(sound);
            qevAudio_SetAudioSourcePos(world.context, sound, 2 * std::cos(angle), 0,
                                       2 * std::sin(angle));
        }
        for (int sound = 0; sound < 8; ++sound) world.render(sound, noise());
        // Shows that the allocator is in use at all; otherwise the limit below would hold without
        // proving anything.
        EXPECT_GT(largest, 0u);
        EXPECT_LT(largest, 100'000u) << int(room);
    }
    qeva::Allocator::allocator = before;
}

/// To free that memory takes as long as to touch it.
TEST(TracedSounds, EndTheirRoomWithoutFreeingLargeBlocksOfMemory) {
    static thread_local size_t largest;
    const auto before = std::exchange(qeva::Allocator::deallocator, [](void* block) {
        // The size isn't passed to the deallocator, so the heap is asked for it. It may be
        // slightly larger than what was requested, and is 0 for null.
        largest = std::max(largest, malloc_usable_size(block));
        std::free(block);
    });
    for (const bool isSwitchedOff : {true, false}) {
        TracedWorld world(8);
        world.useFewRays();
        world.enable(qevAudioEnable_LateReverberation);
        qevAudioAudioGeometry* room = world.add(world.room());
        // Two blocks with finished updates, so that the sound's part of the room exists before it
        // is ended.
        for (int block = 0; block < 2; ++block) {
            world.render(0, noise());
            world.mixIn();
            world.engine()->finishUpdate(nullptr);
        }

        largest = 0;
        if (isSwitchedOff)
            qevAudio_Enable(world.context, qevAudioEnable_LateReverberation, 0);
        else
            qevAudio_DestroyAudioGeometry(room);
        // The end may take effect in the call above or in the next block, so both fall under the
        // limit. The world itself goes after the check.
        world.render(0, noise());
        EXPECT_LT(largest, 100'000u) << isSwitchedOff;
    }
    qeva::Allocator::deallocator = before;
}

TEST(TracedSounds, RingOutWithoutFreeingLargeBlocksOfMemory) {
    // Counts on all threads, while the one below counts on the test's thread. Together they tell
    // that the memory was freed, and that another thread did it.
    static std::atomic<int> largeBlocks;
    static thread_local int largeBlocksHere;
    const auto before = std::exchange(qeva::Allocator::deallocator, [](void* block) {
        const bool isLarge = malloc_usable_size(block) > 100'000;
        largeBlocks += isLarge;
        largeBlocksHere += isLarge;
        std::free(block);
    });
    {
        // In a scope of its own, so that it is gone before the old deallocator returns.
        TracedWorld world(2);
        world.useFewRays();
        world.enable(qevAudioEnable_LateReverberation);
        // Walls that absorb 0.9 let a shot ring out quickly.
        world.add(world.room(), world.material(0.9f));
        qevAudio_SetAudioSourcePos(world.context, 0, 3, 0, 1); // too far to share a pair
        const auto play = [&](int sound) {
            world.render(sound, noise());
            world.mixIn();
            world.engine()->finishUpdate(nullptr);
        };
        play(0);
        for (int shot = 0; shot < 3; ++shot) {
            qevAudio_SetAudioSourcePos(world.context, 1, -3, 0, -1);
            play(1);
            // The shot is one block of sound 1. After it sound 0 plays on alone, until the shot's
            // memory is freed.
            largeBlocks = largeBlocksHere = 0;
            const AllocationCount count;
            // Ends with the first large block freed, or after 500 blocks, some 5 s, in which case
            // the check below fails.
            for (int block = 0; block < 500 && largeBlocks == 0; ++block) play(0);
            EXPECT_GT(largeBlocks, 0) << "it has rung out";
            EXPECT_EQ(largeBlocksHere, 0);
            // By the second shot, all lists have grown.
            EXPECT_EQ(shot > 0 ? count.sinceStart() : 0, 0u);
        }
    }
    qeva::Allocator::deallocator = before;
}

TEST(TracedSounds, KeepNoMemoryReadyWithoutGeometry) {
    // Comes before the world and so outlives it: the world's memory is taken and freed under the
    // same allocator.
    const CountingAllocator allocator;
    TracedWorld world(8);
    world.useFewRays();
    world.enable(qevAudioEnable_LateReverberation);
    const auto heldAfterABlock = [&] {
        world.mixIn();
        // Memory is prepared and given back in the background. Without waiting, the count would
        // depend on timing.
        world.engine()->finishUpdate(nullptr);
        return CountingAllocator::liveBytes;
    };
    const size_t without = heldAfterABlock();
    qevAudioAudioGeometry* room = world.add(world.room());
    // With geometry, memory for the coming sounds is held ready, more than 5 MB for eight voices.
    // Once the geometry is gone, less than 1 MB of it may remain.
    EXPECT_GT(heldAfterABlock(), without + 5'000'000);
    qevAudio_DestroyAudioGeometry(room);
    EXPECT_LT(heldAfterABlock(), without + 1'000'000);
}

/// A game that leaves a level while it loads would wait for them.
TEST(TracedSounds, MakeNoPairsReadyForAContextThatGoes) {
    static std::atomic<size_t> taken;
    const auto before = std::exchange(qeva::Allocator::allocator, [](size_t bytes) {
        // Slows large allocations down, so that the context is destroyed while the background is
        // still preparing pairs.
        if (bytes > 100'000) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        taken += bytes;
        return std::malloc(bytes);
    });
    {
        TracedWorld world(8);
        world.enable(qevAudioEnable_LateReverberation);
        world.add(world.room());
        // Counts from here to the end of the destructor, which the closing brace runs.
        taken = 0;
    }
    EXPECT_LT(taken, 3'000'000u); // eight take 7 MB
    qeva::Allocator::allocator = before;
}

TEST(TracedSounds, HoldNoMoreMemoryAfterAThousandThanAfterAHundred) {
    const CountingAllocator allocator;
    TracedWorld world(8);
    world.useFewRays();
    world.enable(qevAudioEnable_LateReverberation);
    world.add(world.room(), world.material(0.8f));

    // Goes on from one call to the next: the second call plays sounds 100 to 999.
    int played = 0;
    const auto heldAfter = [&](int sounds) {
        // Four start in a frame, on the voices that have rested longest.
        for (; played < sounds; ++played) {
            // Steps of 2.4 radians spread the sounds around the listener, so that places keep
            // changing.
            const float angle = 2.4f * float(played);
            qevAudio_ResetAudioSource(world.context, played % 8);
            qevAudio_SetAudioSourcePos(world.context, played % 8, 2 * std::cos(angle), 0,
                                       2 * std::sin(angle));
            world.render(played % 8, noise());
            // The fourth sound of a frame completes it: sounds 0 to 3 use voices 0 to 3, and the
            // next four use voices 4 to 7 while those rest. Both limits, 100 and 1000, are
            // multiples of 4, so no frame stays half done.
            if (played % 4 < 3) continue;
            world.mixIn();
            world.trace();
        }
        // 1000 blocks are 10.7 s.
        for (int block = 0; block < 1000; ++block) world.mixIn(); // no pair rings beyond 10 s
        world.trace(2);
        world.engine()->finishUpdate(nullptr);
        return double(CountingAllocator::liveBytes);
    };
    const double afterAHundred = heldAfter(100);
    const double afterAThousand = heldAfter(1000);
    EXPECT_NEAR(afterAThousand / afterAHundred, 1, 0.1);
}

// The dynamic box

TEST(DynamicRooms, FollowTheGeometryAndItsMaterialsUntilTheyGo) {
    TracedWorld world;
    qevAudio_SetReflectionModel(world.context, qevAudioReflectionModel_DynamicBox);
    const qevAudioMaterial material = world.material(0.25f);
    qevAudioAudioGeometry* const box = world.add(world.room(), material);

    float size[3], reflectances[6];
    qevAudioVector3f_ centre;
    // The box is estimated step by step from traced rays, so it takes many updates to settle on
    // the size. The same holds for the changed material below.
    world.trace(160);
    qevAudio_GetRoomDimensions(world.context, size, reflectances, &centre);
    EXPECT_THAT(size, Pointwise(FloatNear(0.1f), {8, 3, 5}));

    qevAudio_AudioMaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000, 0.6f);
    world.trace(160);
    qevAudioAdvancedBoxRoomParameters room;
    qevAudio_GetAdvancedBoxRoomParameters(world.context, &room);
    // What isn't absorbed is reflected: 1 - 0.6 = 0.4.
    EXPECT_THAT(room.reflectLeft, Each(FloatNear(0.4f, 0.01f)));

    qevAudio_DestroyAudioGeometry(box);
    // 60 steps of 0.05 s, or 3 s, for the hits on the destroyed room to disappear.
    for (int i = 0; i < 60; ++i) qevAudio_UpdateRoomModelInternalNonRealtime(world.context, 0.05f);
    qevAudioVector3f_ points[512], normals[512];
    qevAudio_GetRaycastHits(world.context, points, normals, 512);
    // A normal of length 0 marks an entry without a hit. One that is left over ends the test,
    // rather than up to 512 failures being listed.
    for (const auto& [x, y, z] : normals) ASSERT_EQ(x * x + y * y + z * z, 0);
}

// Handles

TEST(AudioGeometries, AreSavedAndLoadedWithTheirMaterials) {
    const TemporaryFile file;
    const auto heard = [](TracedWorld& world) {
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -4);
        return direct(world, 0, noise());
    };
    TracedWorld first, second;
    qevAudioAudioGeometry* const saved = first.add(first.wall(), first.material(0.5f, 0.25f));
    ASSERT_EQ(qevAudio_AudioGeometryWriteMeshFile(saved, file.path()), qevAudioSuccess);
    // Starts as a room with another material, so that loading has to replace both mesh and
    // material.
    qevAudioAudioGeometry* const loaded = second.add(second.room());
    ASSERT_EQ(qevAudio_AudioGeometryReadMeshFile(loaded, file.path()), qevAudioSuccess);
    const double expected = heard(first);
    EXPECT_GT(expected, 0);
    // Two fresh worlds with the same noise must agree exactly; a material lost in the file would
    // change the level.
    EXPECT_EQ(heard(second), expected);

    // Overwrites the file with the OBJ form, which the reader must refuse with an error.
    ASSERT_EQ(qevAudio_AudioGeometryWriteMeshFileObj(saved, file.path()), qevAudioSuccess);
    EXPECT_EQ(qevAudio_AudioGeometryReadMeshFile(loaded, file.path()),
              qevAudioError_OperationFailed);

    float transform[16];
    second.moveSideways(loaded, 3);
    ASSERT_EQ(qevAudio_AudioGeometryGetTransform(loaded, transform), qevAudioSuccess);
    // Element 12 is the shift along x. The handle still has to work after the failed load.
    EXPECT_EQ(transform[12], 3);
}

TEST(AudioGeometries, LeaveNothingBehindWhenMemoryRunsOut) {
    TracedWorld world;
    qevAudioAudioGeometry* geometry = nullptr;
    qevAudioResult result;
    testing::internal::CaptureStdout();
    {
        // Lasts for this one call. Its scope ends before the checks, which need memory themselves.
        const MemoryShortage shortage(0);
        result = qevAudio_CreateAudioGeometry(world.context, &geometry);
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "qevAudio_CreateAudioGeometry: Error: out of memory!\n");
    EXPECT_EQ(result, qevAudioError_AllocationFailed);
    EXPECT_FALSE(geometry);
    // A failed creation must not leave the context tracing for a geometry that doesn't exist.
    EXPECT_FALSE(world.context->isTracing());
}

} // namespace
