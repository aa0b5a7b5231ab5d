/*
 * Checks what a context promises about the objects it hands out: fresh IDs, refusal of what is
 * destroyed or belongs to another context, deletion of geometry, and scene settings that change
 * only with an update. One more test holds the listener's threshold in quiet to known values.
 * Objects are created through the base interface, and a cast gives access to the engine's own
 * state behind it.
 */
#include "engine/GeometricAudioContext.h"

#include <gmock/gmock.h>

namespace {

using qeva::AudioGeometry;
using qeva::GeometricAudioContext;

template <typename Geometric, typename Object>
Geometric& inside(Object* object) {
    // The cast is unchecked, so the object has to come from a GeometricAudioContext and be of the
    // matching kind.
    return static_cast<Geometric&>(*object);
}

TEST(GeometricAudioContext, NeverGivesAnIDTwice) {
    GeometricAudioContext context;
    qeva::AudioSource* source = context.createSource(nullptr);
    const auto& kept = inside<qeva::GeometricAudioSource>(source);
    EXPECT_EQ(kept.id, 1u);
    EXPECT_TRUE(context.resetSource(source));
    EXPECT_EQ(kept.id, 2u);
    EXPECT_TRUE(context.destroySource(source));
    // The reference taken above is read again below, which works only because the new source takes
    // the old one's place.
    EXPECT_EQ(context.createSource(nullptr), source) << "the same place";
    EXPECT_EQ(kept.id, 3u);

    qeva::AudioListener* listener = context.createListener(nullptr);
    context.destroyListener(listener);
    EXPECT_EQ(context.createListener(nullptr), listener);
    // Listeners are counted on their own: the second gets 2, although three source IDs have been
    // given.
    EXPECT_EQ(inside<qeva::GeometricAudioListener>(listener).id, 2u);
}

TEST(GeometricAudioContext, DestroysOnlyItsLivingObjects) {
    GeometricAudioContext ours, theirs;
    for (GeometricAudioContext* context : {&ours, &theirs}) {
        qeva::AudioScene* scene = context->createScene(nullptr);
        qeva::AudioSource* source = context->createSource(nullptr);
        qeva::AudioListener* listener = context->createListener(nullptr);
        qeva::AudioObject* object = context->createObject(nullptr);
        qeva::AudioMaterial* material = context->createMaterial();
        // The first pass destroys our objects, so in the second the same pointers are dead and
        // have to be refused. Those of the other context are refused in both.
        for (bool alive : {true, false}) {
            const bool expected = alive && context == &ours;
            EXPECT_EQ(ours.destroyScene(scene), expected);
            EXPECT_EQ(ours.resetSource(source), expected);
            EXPECT_EQ(ours.destroySource(source), expected);
            EXPECT_EQ(ours.destroyListener(listener), expected);
            EXPECT_EQ(ours.destroyObject(object), expected);
            EXPECT_EQ(ours.destroyMaterial(material), expected);
        }
    }
    EXPECT_EQ(ours.getSceneCount() + ours.getSourceCount() + ours.getListenerCount() +
                  ours.getObjectCount() + ours.getMaterialCount(),
              0u);
    EXPECT_EQ(theirs.getSceneCount(), 1u);
    EXPECT_FALSE(ours.destroySource(nullptr));
}

TEST(GeometricAudioContext, DeletesGeometryAfterTheUpdatesBeforeIt) {
    GeometricAudioContext context, other;
    AudioGeometry* mesh = context.createGeometry(AudioGeometry::Type::Mesh);
    AudioGeometry* sphere = context.createGeometry(AudioGeometry::Type::Sphere);
    EXPECT_EQ(context.createGeometry(AudioGeometry::Type(2)), nullptr);
    EXPECT_EQ(context.getGeometryCount(), 2u);

    EXPECT_FALSE(other.destroyGeometry(mesh));
    EXPECT_TRUE(context.destroyGeometry(mesh));
    EXPECT_FALSE(context.destroyGeometry(mesh));
    // Deletion may wait for updates, so the count is read only after they are finished.
    context.finishUpdate(nullptr);
    EXPECT_EQ(context.getGeometryCount(), 1u);
    EXPECT_TRUE(context.destroyGeometry(sphere));
    context.finishUpdate(nullptr);
    EXPECT_EQ(context.getGeometryCount(), 0u);
}

TEST(GeometricAudioContext, GivesEachSceneTheSettingsOfItsLastUpdate) {
    GeometricAudioContext context, other;
    qeva::AudioScene* updated = context.createScene(nullptr);
    qeva::AudioScene* idle = context.createScene(nullptr);
    EXPECT_TRUE(context.update(0.1f, nullptr));
    // Set between the two updates: 9 reaches only the scene updated afterwards, while the idle one
    // keeps 500.
    context.setProperty(qevAudioContextProperty_DirectRayCount, 9);
    EXPECT_TRUE(context.update(0.1f, updated));
    EXPECT_FALSE(other.update(0.1f, updated));
    EXPECT_EQ(inside<qeva::GeometricAudioScene>(updated).internal->settings.directRayCount, 9u);
    EXPECT_EQ(inside<qeva::GeometricAudioScene>(idle).internal->settings.directRayCount, 500u);
}

TEST(AudioListener, HearsBestAboutThreeKilohertz) {
    // Worked out by hand from the published formula.
    const qeva::AudioSpectrum threshold = qeva::AudioListener::getThresholdInQuiet();
    ASSERT_EQ(threshold.size(), 32u);
    EXPECT_NEAR(threshold[0].frequency, 22.3, 0.05);
    EXPECT_NEAR(threshold[0].value, 76.3, 0.1);
    EXPECT_NEAR(threshold[31].frequency, 17950, 10);
    EXPECT_NEAR(threshold[31].value, 104.3, 0.2);
    EXPECT_NEAR(threshold.getMin(), -4.9, 0.1);
    // The value at 3190 Hz comes within 0.02 of the minimum, which places the most sensitive
    // region there.
    EXPECT_NEAR(threshold.interpolate(3190), threshold.getMin(), 0.02);
}

} // namespace
