/*
 * Loads the plugin, gives it triangles as a script would, and measures what the mixer's sources
 * and bus then play. In a frame the sources play before the bus, because the bus sends out the
 * room that they excite. The first source to play also runs the frame's update, so several tests
 * keep a silent one for that. Blocking updates of the room model are called between blocks, so
 * that the results don't hang on a background thread's timing. What is measured is energy: zero
 * means silence, and ratios are compared in place of samples.
 */
#include <gmock/gmock.h>

#include "api/Meshes.h"
#include "module/GameMixer.h"
#include "plugin/ScriptEntryPoints.h"
#include "plugin/XAQ_Global.h"
#include "render/Signals.h"

// A script gives the mixer's effects their geometry, in the engine's axes: the mixer's z negated.

namespace {

using signals::energy;
using testing::Each;

class ModuleGeometry : public testing::Test {
protected:
    static constexpr int kFrames = 512;

    // The body runs before the members are destroyed, so the module is still loaded for this call.
    ~ModuleGeometry() override { FROM(module, XAQ_DeleteSpatializerContext)(); }

    qevAudioContext_* context() const {
        void* context = nullptr;
        FROM(module, qevAudio_GetPluginContext)(&context, 0);
        return static_cast<qevAudioContext_*>(context);
    }

    // Failures are reported without ending the test, since ASSERT can't be used in a function that
    // returns a value. A test that wants the geometry gone earlier than the context destroys the
    // handle itself.
    qevAudioAudioGeometry* add(const meshes::Faces& faces, qevAudioMaterial material = nullptr) {
        qevAudioAudioGeometry* geometry = nullptr;
        EXPECT_EQ(FROM(module, qevAudio_CreateAudioGeometry)(context(), &geometry), 0);
        EXPECT_EQ(meshes::uploadWith(&FROM(module, qevAudio_AudioGeometryUploadMeshArrays),
                                     geometry, faces, material),
                  0);
        return geometry;
    }

    /// Between the listener and a source where the mixer puts it at first.
    static meshes::Faces wall() {
        // The source starts at z = 2 in the mixer, which is -2 here, so its straight way to a
        // listener at the origin meets this wall in the middle.
        return meshes::quad({-1, -1, -1}, {1, -1, -1}, {1, 1, -1}, {-1, 1, -1});
    }

    // One sample of 1 and then zeros, so the block's energy is 1 at any length. It needs at least
    // one frame.
    static std::vector<float> click(int frames = kFrames) {
        std::vector<float> block(frames);
        block[0] = 1;
        return block;
    }

    const Module module;
};

TEST_F(ModuleGeometry, LetsEveryClickRingUnlessAWallOccludesIt) {
    Bus bus(module, kFrames);
    Source other(module, kFrames); // it comes first, and so runs the update of each frame
    other.place(-2, 0, -1);
    const std::vector<float> silence(kFrames);
    // Adds up what the bus plays while the source feeds it nothing, so that is left over from
    // earlier sounds.
    const auto playOn = [&](int blocks) {
        double room = 0;
        for (int block = 0; block < blocks; ++block) {
            other.play(silence);
            room += energy(bus.play(silence));
        }
        return room;
    };
    playOn(1);
    qevAudioAudioGeometry* box = add(meshes::box({-4, -1.5f, -2.5f}, {4, 1.5f, 2.5f}));

    for (int round = 0; round < 20; ++round) {
        // The last click ends here.
        FROM(module, XAQ_SetReflectionModel)(qevAudioReflectionModel_StaticBox);
        FROM(module, XAQ_SetReflectionModel)(qevAudioReflectionModel_Automatic);
        playOn(1);
        // The first block after the switch isn't checked. The second has to be exactly silent, or
        // the last round's click would count in this one.
        ASSERT_EQ(playOn(1), 0);

        other.play(silence);
        // The temporary source is released at the end of this statement, before the bus plays. Its
        // click has to reach the room all the same.
        const double direct = energy(Source(module, kFrames).play(click()));
        bus.play(silence);
        playOn(3);
        FROM(module, qevAudio_UpdateRoomModelBlocking)(context());
        playOn(2);
        // About 0.004, with as many rays as the machine has time for.
        EXPECT_GT(playOn(10) / direct, 0.001) << "click " << round;
    }

    FROM(module, qevAudio_DestroyAudioGeometry)(box);
    add(wall());
    // Runs the frame's update after the box has gone and the wall has come, before the click is
    // played.
    other.play(silence);
    EXPECT_THAT(Source(module, kFrames).play(click()), Each(0));
}

/// A level that is left takes its mixer with it, and the next one brings it back.
TEST_F(ModuleGeometry, IsSilentWhenItsBusComesBack) {
    for (const int reverberation :
         {qevAudioEnable_EarlyReflections, qevAudioEnable_GenericReverberation}) {
        SCOPED_TRACE(reverberation);
        Source source(module, kFrames);
        add(meshes::box({-4, -1.5f, -2.5f}, {4, 1.5f, 2.5f}));
        FROM(module, qevAudio_Enable)(context(), reverberation, 1);
        const std::vector<float> silence(kFrames);
        // Returns the energy of four blocks of the bus. The room model is brought up to date after
        // the first, when the sound has already been played.
        const auto roomAfter = [&](const std::vector<float>& sound, Bus& bus) {
            source.play(sound);
            double room = energy(bus.play(silence));
            FROM(module, qevAudio_UpdateRoomModelBlocking)(context());
            for (int block = 0; block < 3; ++block) {
                source.play(silence);
                room += energy(bus.play(silence));
            }
            return room;
        };
        {
            Bus bus(module, kFrames);
            roomAfter(silence, bus);
            EXPECT_GT(roomAfter(click(), bus), 0);
        }
        Bus bus(module, kFrames);
        // The first bus went while the click could still ring. The new one must not play its rest,
        // though a new click has to ring again.
        EXPECT_EQ(roomAfter(silence, bus), 0);
        EXPECT_GT(roomAfter(click(), bus), 0);
    }
}

TEST_F(ModuleGeometry, RingsOnAfterAScriptsStream) {
    Bus bus(module, kFrames);
    Source other(module, kFrames); // it comes first, and so runs the update of each frame
    other.spatializer.placement.listenerMatrix[12] = -20; // the listener is at x = 20
    other.place(21, 0, 1);
    add(meshes::box({16, -1.5f, -2.5f}, {24, 1.5f, 2.5f})); // the origin is outside

    const std::vector<float> silence(kFrames);
    other.play(silence);
    XAQSpatializerInstance* voice = nullptr;
    std::vector<float> stereo(2 * kFrames);
    FROM(module, DYX_CreateFreeFieldStream)(48000, kFrames, &voice);
    FROM(module, DYX_ProcessFreeFieldStreamInterleaved)
    (voice, click().data(), stereo.data(), 19, 0, 1);
    bus.play(silence);
    // The voice is gone before the room is measured, so the bus has to get its sound from what the
    // stream's single block left behind.
    FROM(module, DYX_DestroyFreeFieldStream)(voice);

    double room = 0;
    for (int block = 0; block < 10; ++block) {
        other.play(silence);
        if (block == 3) FROM(module, qevAudio_UpdateRoomModelBlocking)(context());
        room += energy(bus.play(silence));
    }
    EXPECT_GT(room, 0);
}

/// Up to its Min Distance, Unity lets a source keep its full level. Of what that makes it louder,
/// the room follows a third.
TEST_F(ModuleGeometry, HearsLoudSoundsALittleLouder) {
    Bus bus(module, kFrames);
    Source(module, kFrames).play(click()); // makes the context
    add(meshes::box({-4, -1.5f, -5}, {4, 1.5f, 5}));
    const std::vector<float> noise = signals::noise(kFrames), silence(kFrames);
    // At 4 m, a Min Distance of 4 gives a host level of 1, and one of 1 gives 0.25. The first 30
    // blocks let the room settle, and the other 30 are measured.
    const auto roomOf = [&](float minDistance) {
        Source source(module, kFrames);
        source.place(0, 0, 4);
        source.hostAttenuation = minDistance / 4;
        double room = 0;
        for (int block = 0; block < 60; ++block) {
            if (block % 5 == 0)
                FROM(module, qevAudio_UpdateRoomModelBlockingNonRealTime)(context(), 0.05f);
            source.play(noise);
            const double reflected = energy(bus.play(silence));
            if (block >= 30) room += reflected;
        }
        return 10 * std::log10(room);
    };
    // From 0.25 to 1 is 12 dB, and a third of that is 4 dB.
    EXPECT_NEAR(roomOf(4), roomOf(1) + 4, 1);
}

TEST_F(ModuleGeometry, StaysWhenTheHostChangesItsBlockLength) {
    // Asked for before there is any source. The pointer is kept to show later that the same
    // context has lived on.
    qevAudioContext_* const before = context();
    qevAudioMaterial material;
    ASSERT_EQ(FROM(module, qevAudio_CreateAudioMaterial)(before, &material), 0);
    Source first(module, kFrames);
    Source second(module, 128); // a material is enough
    qevAudioAudioGeometry* const geometry = add(wall(), material);
    EXPECT_THAT(second.play(click(128)), Each(0));

    Source third(module, 256);
    ASSERT_EQ(context(), before);
    EXPECT_THAT(third.play(click(256)), Each(0));

    // The translation is in elements 12 to 14, so the wall moves from x = -1 … 1 to 2 … 4 and
    // leaves the way to the source free.
    const float aside[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 3, 0, 0, 0};
    EXPECT_EQ(FROM(module, qevAudio_AudioGeometrySetTransform)(geometry, aside), 0);
    EXPECT_EQ(FROM(module, qevAudio_AudioMaterialSetFrequency)(material, 0, 1000, 0.5f), 0);
    EXPECT_GT(energy(Source(module, 256).play(click(256))), 0);
    // The geometry goes before the material it was uploaded with.
    EXPECT_EQ(FROM(module, qevAudio_DestroyAudioGeometry)(geometry), 0);
    EXPECT_EQ(FROM(module, qevAudio_DestroyAudioMaterial)(material), 0);
}

} // namespace
