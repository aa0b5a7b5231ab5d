/*
 * Checks how an update turns the application's sources, listeners and objects into the records
 * that the propagation reads. Tests set up a scene, update it and compare records in the caller's
 * copy and the background's. Between updates the scene keeps an entry for each active transducer,
 * which carries state such as a listener's efficiency from one update to the next. HRTFs and
 * directivities are converted once and then shared by the records that name the same set, until
 * the set, the sample rate or the last user goes.
 */
#include <gmock/gmock.h>

#include "engine/TestScene.h"
#include "hrtf/DefaultHRTF.h"
#include "hrtf/HarmonicSets.h"

namespace {

using namespace qeva;
using math::Vector4;

// The fourth lane is compared as well. The tolerance is absolute, which suits coordinates of a few
// units.
void expectNear(Vector4 actual, Vector4 expected) {
    for (size_t lane = 0; lane < 4; ++lane)
        EXPECT_NEAR(actual[lane], expected[lane], 1e-5f) << "lane " << lane;
}

// There are (order + 1)² harmonics with one plane each, so order 2 gives nine planes. Copying the
// numbers out lets two forms be compared by content, where their addresses would tell nothing.
std::vector<float> valuesOf(const SHHRTF& form) {
    const size_t harmonics = (form.order() + 1) * (form.order() + 1);
    return {form.coefficients(), form.coefficients() + harmonics * form.planeSize()};
}

// The listener keeps the address of the set and not a copy, so tests declare the set before the
// scene and it outlives it.
GeometricAudioListener* addBinauralListener(TestScene& t, HRTF* hrtf) {
    GeometricAudioListener* listener = t.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    listener->hrtf = hrtf;
    return listener;
}

TEST(SceneConverter, GivesASourceItsFrameAndItsBox) {
    TestScene t;
    GeometricAudioSource* source = t.addSource({1, 2, 3}, 0.5f);
    // The local point (1, 1, 1) goes to (2, 3, -2) by the basis and to (3, 5, 1) with the
    // translation. The inverse has to lead back.
    source->transform.basis = {{0, 0, -2}, {1, 3, 0}, {1, 0, 0}}; // turned, scaled and sheared
    source->centre = {1, 0, 0};
    source->gain = 0.5f;
    source->indirectProbability = 1.5f;
    t.update();

    const PropagationSource& record = t.asyncCopy().sources[0];
    expectNear(record.inverseTransform.transform({3, 5, 1}), {1, 1, 1});
    EXPECT_EQ(record.object, source);
    // The weight is the gain squared, 0.5² = 0.25, and the probability of 1.5 is cut to 1.
    EXPECT_EQ(record.weightScale, 0.25f);
    EXPECT_EQ(record.indirectProbability, 1);
    // The centre lands at (1, 2, 1). The half sizes are 0.5 times the sums of the basis's absolute
    // values along each axis: 0.5 · (1 + 1) = 1, 0.5 · 3 = 1.5 and 0.5 · 2 = 1. The box thus
    // bounds the sheared cube around the sphere.
    const SceneSourceData& entry = *t.internal().sourceEntries.find(record.id);
    expectNear(entry.worldBox.min, {0, 0.5f, 0});
    expectNear(entry.worldBox.max, {2, 3.5f, 2});

    source->flags &= ~qevAudioSourceFlag_IndirectPaths;
    t.update();
    EXPECT_EQ(t.asyncCopy().sources[0].indirectProbability, 0);
}

TEST(SceneConverter, LowersTheThresholdOfALouderListener) {
    TestScene t;
    t.addListener();
    t.addListener()->level = 60;
    t.update();
    const float pascals[] = {1.0645e-4f, 4.6817e-6f, 1.8419e-6f, 1.3358e-4f};
    for (uint32_t i : {0, 1}) {
        const PropagationListener& listener = t.asyncCopy().listeners[i];
        // The output gain at level 60 is 1000, or 10 to the power of 60 ÷ 20, against 100 at the
        // default level. Ten times the gain makes a sound audible at a tenth of the pressure.
        const float gain = i ? 10 : 1;
        EXPECT_FLOAT_EQ(listener.outputGain, 100 * gain);
        // The thresholds are millionths, so the ratio to the expected value is tested. An absolute
        // tolerance of 1e-4 would accept nearly anything.
        for (size_t band = 0; band < 4; ++band)
            EXPECT_NEAR(listener.threshold[band] * gain / pascals[band], 1, 1e-4f) << band;
        // Four bands are in use, and the lanes after them hold zero.
        EXPECT_EQ(listener.threshold[4], 0);
    }
}

TEST(SceneConverter, PutsAShapeInThePlaceOfTheSphere) {
    TestScene t;
    const qevAudioGeometry ball = meshes::sphere(t.context, {0, 1, 0}, 2);
    const qevAudioGeometry box = meshes::mesh(t.context, meshes::box({0, 0, 0}, {1, 2, 3}));
    const qevAudioGeometry disabled = meshes::sphere(t.context, {}, 2);
    disabled->flags = 0;
    const struct {
        qevAudioGeometry geometry;
        bool usesShape;
        float area; // 0 for no shape
        Vector4 top;
    } cases[] = {
        {ball, true, 50.265484f, {12, 3, 2}},
        {box, true, 22, {11, 2, 3}},
        {ball, false, 0, {15, 5, 5}},
        {disabled, true, 0, {15, 5, 5}},
        {meshes::emptyMesh(t.context), true, 0, {15, 5, 5}},
        {meshes::mesh(t.context, {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {0, 1, 2}}),
         true,
         0,
         {15, 5, 5}},
    };
    // Each source is a sphere of radius 5 at x = 10, with its top corner at (15, 5, 5). A usable
    // geometry replaces that sphere: the ball's area is 4π · 2² ≈ 50.27 and the box's is 2 · (2 +
    // 3 + 6) = 22. A geometry that is disabled, empty or without area leaves the sphere in force.
    for (const auto& each : cases) {
        GeometricAudioSource* source = t.addSource({10, 0, 0}, 5);
        source->gain = 0.5f;
        source->geometry = each.geometry;
        if (!each.usesShape) source->flags &= ~qevAudioSourceFlag_Shape;
    }
    t.update();

    for (uint32_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        const PropagationSource& record = t.asyncCopy().sources[i];
        expectNear(t.internal().sourceEntries.current()[i]->worldBox.max, cases[i].top);
        ASSERT_EQ(record.shape.has_value(), cases[i].area > 0);
        // The squared gain is applied in one place only. With a shape it moves into the shape's
        // weight, and the record's own becomes 1.
        EXPECT_EQ(record.weightScale, record.shape ? 1 : 0.25f);
        if (!record.shape) continue;
        EXPECT_FLOAT_EQ(record.shape->area, cases[i].area);
        EXPECT_EQ(record.shape->weightScale, 0.25f);
    }

    // The box had 12 triangles and the quad has two. The light refresh shows the new mesh to the
    // caller, while the background keeps the old one until a full update.
    meshes::upload(box, meshes::quad({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}));
    t.refreshLightly();
    EXPECT_EQ(t.syncCopy().sources[1].shape->mesh->triangleMesh.getTriangleCount(), 2u);
    EXPECT_EQ(t.asyncCopy().sources[1].shape->mesh->triangleMesh.getTriangleCount(), 12u);
}

TEST(SceneConverter, LeavesOutWhatIsDisabledFlatFarOrListedAgain) {
    TestScene t;
    const qevAudioGeometry ball = meshes::sphere(t.context, {}, 2);
    const math::AffineTransform places[] = {
        {},
        {},                                                    // disabled below
        {{{1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {}},               // no inverse
        {{{3e38f, 0, 0}, {0, 1e-19f, 0}, {0, 0, 1e-19f}}, {}}, // an inverse, but no box
    };
    // The third basis has a last column that is the sum of the other two, so its determinant is
    // zero. The fourth has a determinant of about 3, but 3e38 times the radius of 2 is more than a
    // float can hold.
    for (const math::AffineTransform& place : places) {
        t.addSource({}, 2)->transform = place;
        t.addListener({}, 2)->transform = place;
        t.addObject(ball)->transform = place;
    }
    t.scene->sources[1]->flags = t.scene->listeners[1]->flags = t.scene->objects[1]->flags = 0;
    // Listing a transducer twice must count as listed twice but active once.
    qevAudio_SceneAddSource(t.scene, t.scene->sources[0]);
    qevAudio_SceneAddListener(t.scene, t.scene->listeners[0]);
    t.addObject(meshes::emptyMesh(t.context));
    t.addMesh({{{0, 0, 0}, {1, 0, 0}, {NAN, 0, 0}}, {0, 1, 2}}); // no triangle is left
    t.addObject(nullptr);

    qevAudioSceneResult result;
    qevAudio_CreateSceneResult(&result);
    qevAudio_SceneResultSetFlags(result, qevAudioSceneResultFlag_Statistics);
    qevAudio_SceneSetResult(t.scene, result);
    t.update();
    float counts[6]; // listed and active: listeners, sources, objects
    for (uint32_t i = 0; i < 6; ++i) qevAudio_SceneResultGetPropertyf(result, i, &counts[i]);
    // Four places and one repetition make five listeners and five sources. The objects are four
    // places and three without a usable surface. One of each kind remains active.
    EXPECT_THAT(counts, testing::ElementsAre(5, 1, 5, 1, 7, 1));
    EXPECT_EQ(t.internal().sourceEntries.size(), 1u);
    qevAudio_DestroyScene(t.scene);
    qevAudio_DestroySceneResult(result);
}

TEST(SceneConverter, KeepsTheLastUnitScaleThatHasAReciprocal) {
    TestScene t;
    // A scale of 0 has no reciprocal, and that of 1e-39 overflows a float. Both leave the previous
    // scale in force, which is 1 at the start and 0.01 after the second step.
    const float steps[][2] = {{0, 1}, {0.01f, 100}, {0, 100}, {1e-39f, 100}, {2, 0.5f}};
    for (const auto& [scale, inverse] : steps) {
        qevAudio_SceneSetPropertyf(t.scene, qevAudioSceneProperty_UnitScale, scale);
        t.update();
        EXPECT_FLOAT_EQ(t.asyncCopy().inverseUnitScale, inverse) << scale;
        EXPECT_FLOAT_EQ(t.asyncCopy().unitScale, 1 / inverse) << scale;
    }
}

TEST(SceneConverter, KeepsAnEntryInPlaceUntilAFullUpdateMissesItsTransducer) {
    TestScene t;
    const SceneEntries<SceneListenerData>& entries = t.internal().listenerEntries;
    GeometricAudioListener* first = t.addListener();
    // The id is copied now, because the listener is destroyed before the last lookups.
    const uint32_t id = first->id;
    t.update();
    SceneListenerData* entry = entries.find(id);
    entry->efficiency = 0.5f;

    // Enough new entries to make a growing list move its elements. The pointer from before must
    // stay valid, with the efficiency that was written through it.
    for (int i = 0; i < 100; ++i) t.addListener();
    t.refreshLightly();
    EXPECT_EQ(entries.findCurrent(id), entry);
    EXPECT_EQ(t.syncCopy().listeners[0].efficiency, 0.5f);

    qevAudio_SceneClearListeners(t.scene);
    qevAudio_DestroyListener(first);
    // Without the reused address the next checks would prove little. The newcomer must be told
    // from the old listener by its id and start with an efficiency of 1.
    ASSERT_EQ(t.addListener(), first) << "the same address";
    t.refreshLightly();
    EXPECT_EQ(t.syncCopy().listeners[0].efficiency, 1);
    // After a light refresh the old entry is still stored but no longer counts as current. The
    // full update then removes it.
    EXPECT_EQ(entries.find(id), entry);
    EXPECT_EQ(entries.findCurrent(id), nullptr);
    t.update();
    EXPECT_EQ(entries.find(id), nullptr);
    EXPECT_EQ(entries.size(), 1u);
}

TEST(SceneConverter, SharesAnHRTFUntilItsSetOrTheRateChanges) {
    // The set comes before the scene, so that it is destroyed after it.
    HRTF set = randomHarmonicSet(1, HRTF::Domain::Time);
    TestScene t(TestScene::repeatable(8, 1, 2));
    addBinauralListener(t, &set);
    addBinauralListener(t, &set);
    const auto updatedRecord = [&] {
        t.update();
        EXPECT_EQ(t.asyncCopy().listeners[0].hrtf, t.asyncCopy().listeners[1].hrtf);
        return t.asyncCopy().listeners[0].hrtf;
    };
    const Shared<const InternalHRTF> first = updatedRecord();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->broadbandSH.length(), 128u);
    EXPECT_EQ(first->multibandSH.length(), 1024u);
    EXPECT_EQ(first->multibandSH.bandCount(), 8u);
    EXPECT_EQ(first->multibandSH.order(), 2u);
    // Nothing has changed, so the update must hand out the very same form and not an equal one.
    EXPECT_EQ(updatedRecord(), first);

    // The set gets new contents at its old address, so the address alone cannot decide whether a
    // form is still good.
    ASSERT_TRUE(HRTF::readInternalHRTF(defaultHRTFData, sizeof(defaultHRTFData), set));
    const Shared<const InternalHRTF> second = updatedRecord();
    EXPECT_NE(valuesOf(second->broadbandSH), valuesOf(first->broadbandSH));
    qevAudio_SetSampleRate(t.context, 48000);
    // A weak pointer, since a shared one would keep the form alive and hide when the scene lets go
    // of it.
    const Weak<const InternalHRTF> third = updatedRecord();
    EXPECT_NE(valuesOf(third.lock()->broadbandSH), valuesOf(second->broadbandSH));

    while (!t.scene->listeners.isEmpty()) qevAudio_DestroyListener(t.scene->listeners.removeLast());
    t.refreshLightly();
    EXPECT_FALSE(third.expired()) << "the background's copy has it";
    t.update();
    EXPECT_TRUE(third.expired());

    addBinauralListener(t, nullptr);
    // Without a valid sample rate not even the built-in set can be converted, and the binaural
    // listener goes without.
    t.context->setSampleRate(0);
    t.update();
    EXPECT_EQ(t.asyncCopy().listeners[0].hrtf, nullptr);
}

TEST(SceneConverter, TakesTheBuiltInHRTFForASetWithoutTwoEars) {
    HRTF empty, oneEar(1, 32, 44100, HRTF::Representation::SphericalHarmonics, HRTF::Domain::Time);
    // The filter gets a signal, so that the missing second ear is what rules this set out.
    std::fill_n(oneEar.editShell(oneEar.addShell(1, 1)).filter(0, 0), 32, 0.1f);
    TestScene t;
    for (HRTF* set : {static_cast<HRTF*>(nullptr), &empty, &oneEar}) addBinauralListener(t, set);
    // The layout decides first: this listener names a set too but is not binaural, so it gets
    // neither that set nor the built-in one.
    t.addListener()->hrtf = &empty;
    t.update();

    const auto& listeners = t.asyncCopy().listeners;
    for (uint32_t i : {1, 2}) {
        ASSERT_EQ(listeners[i].hrtf->broadbandSH.channelCount(), 2u);
        EXPECT_EQ(valuesOf(listeners[i].hrtf->broadbandSH),
                  valuesOf(listeners[0].hrtf->broadbandSH));
        EXPECT_EQ(valuesOf(listeners[i].hrtf->multibandSH),
                  valuesOf(listeners[0].hrtf->multibandSH));
    }
    EXPECT_EQ(listeners[3].hrtf, nullptr) << "not binaural";
}

TEST(SceneConverter, SharesADirectivityAndGivesNoneForASetThatFails) {
    HRTF set = randomHarmonicSet(1, HRTF::Domain::Magnitude), empty;
    TestScene t;
    GeometricAudioSource* source = t.addSource();
    source->directivity = t.addListener()->directivity = &set;
    t.addSource()->directivity = &empty;
    t.update();
    // Weak, so that the last line can tell when the form's final owner is gone.
    const Weak<const InternalDTF> shared = t.asyncCopy().sources[0].dtf;
    ASSERT_FALSE(shared.expired());
    EXPECT_EQ(shared.lock()->bandCount(), 4u);
    EXPECT_EQ(t.asyncCopy().listeners[0].dtf, shared.lock());
    EXPECT_EQ(t.syncCopy().sources[1].dtf, nullptr);
    EXPECT_EQ(t.asyncCopy().sources[1].dtf, nullptr);

    // The three ways to stop using a directivity: no set, the source's flag and the listener's
    // flag.
    t.scene->listeners[0]->directivity = nullptr;
    source->flags &= ~qevAudioSourceFlag_Directivity;
    GeometricAudioListener* switchedOff = t.addListener();
    switchedOff->directivity = &set;
    switchedOff->flags &= ~qevAudioListenerFlag_Directivity;
    t.update();
    EXPECT_EQ(t.asyncCopy().sources[0].dtf, nullptr);
    EXPECT_EQ(t.asyncCopy().listeners[1].dtf, nullptr);
    // The source still names the set, so it holds on to the form although its flag is off.
    // Switching the flag back on then costs no conversion.
    EXPECT_FALSE(shared.expired()) << "it would have to be built again";
    qevAudio_SceneRemoveSource(t.scene, source);
    qevAudio_DestroySource(source);
    // The other listener names the set too, but its flag was off from the start and it took no
    // hold. Removing the source frees the form at once, without an update.
    EXPECT_TRUE(shared.expired());
}

// Two slots ask twice for the same key. The first build fails and any later one would succeed, so
// a null result in all four updates shows that the failure was stored for the key and not just for
// one slot.
TEST(HRTFCache, RemembersAFailure) {
    HRTFCache<int> cache;
    HRTFCache<int>::Slot slots[2];
    int builds = 0;
    for (int round = 0; round < 2; ++round)
        for (auto& slot : slots)
            EXPECT_EQ(cache.update(slot, {1, 0}, [&](int&) { return ++builds > 1; }), nullptr);
    EXPECT_EQ(builds, 1);
}

} // namespace
