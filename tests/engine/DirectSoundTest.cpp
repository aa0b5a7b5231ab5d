/*
 * Checks the direct sound between sources and listeners: the gains, direction, delay and distance
 * that the query returns, the rays spent on them, and which flags and updates refresh them. The
 * fixture places one source 2 m from one listener, switches indirect paths off and has the source
 * keep records of its own. A check changes the source or listener, updates the scene or traces the
 * source alone, then asks for the answer or looks into the pair.
 */
#include <gmock/gmock.h>

#include "engine/TestScene.h"
#include "platform/AllocationCount.h"

namespace qeva {
namespace {

using testing::Each;
using testing::FloatNear;
using testing::Pointwise;

/// What the application gets, at 4 bands and order 3; it begins as −1 throughout.
struct Answer {
    Answer(qevAudioSource source, qevAudioListener listener, uint64_t gainCapacity = 4,
           uint64_t coefficientCapacity = 64) {
        // The query writes into this object's vectors, so a copy's pointers would still lead to
        // the original. The 64 coefficients are (3 + 1)² = 16 for each of 4 bands.
        ir = {gains.data(), gainCapacity, coefficients.data(), coefficientCapacity, -1, -1, -1};
        result = qevAudio_SourceGetDirectIR(source, listener, &ir);
    }

    void expectAll(float value) const {
        EXPECT_THAT(gains, Each(value));
        EXPECT_THAT(coefficients, Each(value));
        EXPECT_THAT((std::array{ir.delay, ir.delayRate, ir.distance}), Each(value));
    }

    std::vector<float> gains = std::vector(4, -1.0f), coefficients = std::vector(64, -1.0f);
    qevAudioSourceDirectIR ir;
    qevAudioResult result;
};

struct DirectSound : testing::Test, TestScene {
    DirectSound() {
        setFlag(qevAudioContextFlag_IndirectPaths, false);
        source->flags |= qevAudioSourceFlag_SourceDirectIR;
    }

    PropagationPair& pair() { return *syncCopy().pairs[0]; }

    GeometricAudioListener* listener = addListener();
    GeometricAudioSource* source = addSource({0, 0, -2});
};

TEST_F(DirectSound, TheQueryGivesGainsDirectionDelayAndDopplerShift) {
    // Away from the listener at 10 m/s: the delay of 2 ÷ 344 s grows by 10 ÷ 344 = 0.02907 s each
    // second.
    source->velocity = {0, 0, -10};
    update();

    // √(413 ÷ 4π ÷ 5 × 3.16 µW) × 100, and 344 m/s
    const Answer answer(source, listener);
    ASSERT_EQ(answer.result, qevAudioSuccess);
    EXPECT_NEAR(answer.gains[0], 0.4556f, 1e-4f);
    EXPECT_NEAR(answer.ir.delay, 5.814e-3f, 1e-6f);
    EXPECT_NEAR(answer.ir.delayRate, 0.02907f, 1e-5f);
    EXPECT_EQ(answer.ir.distance, 2);
    for (size_t band = 0; band < 4; ++band) {
        const float air = std::exp(syncCopy().medium<4>().attenuation[band]);
        EXPECT_NEAR(answer.gains[band], 0.4556f * air, 2e-4f);
        // Indices 8 to 11 hold the third spherical harmonic in its four bands. It follows the z
        // axis, and for a source in the direction of negative z it is −√(3 ÷ 4π) = −0.4886.
        EXPECT_NEAR(answer.coefficients[2 * 4 + band], -0.488603f, 1e-6f);
    }

    // One place too few in either array refuses the whole query, and nothing is written, not even
    // the delay.
    for (const Answer& refused : {Answer(source, listener, 3), Answer(source, listener, 4, 63)}) {
        EXPECT_EQ(refused.result, qevAudioError_Unknown);
        refused.expectAll(-1);
    }

    // The air damps by the metre, whatever the scene's unit is.
    scene->unitScale = 0.01f;
    source->transform.translation = {0, 0, -200};
    update();
    EXPECT_THAT(Answer(source, listener).gains, Pointwise(FloatNear(1e-6f), answer.gains));
}

// A trace of a disabled source alone must give exactly what an update gives once the source is
// enabled. The wall at z = −3 hides it only at −4; at −2 it stands in front, and at 2 on the
// listener's other side.
TEST_F(DirectSound, OfOneSourceCanBeTracedWithoutAnUpdate) {
    addMesh(meshes::quad({-1, -1, -3}, {1, -1, -3}, {1, 1, -3}, {-1, 1, -3}));
    source->flags &= ~qevAudioSourceFlag_Enabled;
    update();
    for (const float z : {-2, -4, 2}) {
        source->transform.translation = {0, 0, z};
        context->traceSourceDirectIR(*scene, *source, *listener);
        const Answer alone(source, listener);
        EXPECT_EQ(alone.gains[0] > 0, z != -4) << z;

        source->flags |= qevAudioSourceFlag_Enabled;
        update();
        EXPECT_EQ(alone.gains, Answer(source, listener).gains) << z;
        EXPECT_EQ(alone.coefficients, Answer(source, listener).coefficients) << z;
        source->flags &= ~qevAudioSourceFlag_Enabled;
    }
}

TEST_F(DirectSound, ASourceKeepsARecordForEachListenerWhileThatLives) {
    const Answer untraced(source, listener);
    EXPECT_EQ(untraced.result, qevAudioSuccess);
    untraced.expectAll(0);

    GeometricAudioListener* far = addListener({0, 0, 5});
    update();
    EXPECT_EQ(Answer(source, listener).ir.distance, 2);
    EXPECT_EQ(Answer(source, far).ir.distance, 7);

    qevAudio_SceneRemoveListener(scene, listener);
    source->transform.translation = {0, 0, -3};
    refreshLightly();
    // The removed listener is still alive, so its record stays, but with the 2 m of the last
    // trace, while the other moves on to 5 + 3 = 8 m.
    EXPECT_EQ(Answer(source, listener).ir.distance, 2);
    EXPECT_EQ(Answer(source, far).ir.distance, 8);

    const uint32_t id = listener->id;
    qevAudio_DestroyListener(listener);
    EXPECT_EQ(source->directIRs.find(id), nullptr);
    EXPECT_EQ(Answer(source, far).ir.distance, 8);
    // A new listener must not inherit the record of the destroyed one, even if it lands in the
    // same memory.
    Answer(source, addListener()).expectAll(0);
}

TEST_F(DirectSound, ABudgetWithoutRaysLeavesAShapeSilentAndAPointAsItIs) {
    const qevAudioGeometry ball = meshes::sphere(context, {}, 0.5f);
    // Factors that are too small, negative or not a number must all end in no rays for a shape.
    // Without geometry the source is a point, whose level does not depend on the budget.
    for (const float factor : {0.001f, -1.0f, NAN}) {
        listener->rayFactor = factor;
        source->geometry = nullptr;
        update();
        EXPECT_NEAR(Answer(source, listener).gains[0], 0.4556f, 1e-4f);

        source->geometry = ball;
        update();
        Answer(source, listener).expectAll(0);
        EXPECT_EQ(pair().directIR.binCount, 0u);
        EXPECT_EQ(pair().directIR.minDelay, 0);
    }
}

TEST_F(DirectSound, AShapeKeepsItsLevelAtALowQuality) {
    source->geometry = meshes::sphere(context, {}, 0.5f);
    const auto levelAt = [&](float quality) {
        setProperty(qevAudioContextProperty_QualityScale, quality);
        update();
        return 20 * std::log10(Answer(source, listener).gains[0]);
    };
    // The two calls may run in either order, since each sets its own quality and updates first.
    EXPECT_NEAR(levelAt(0.001f), levelAt(1), 3);
}

TEST(DirectRays, FollowTheBudgetAndTheCase) {
    size_t casts = 0;
    qevAudioSceneConfiguration rays{};
    rays.userData = &casts;
    rays.traceRayFirstHit = rays.traceRayAnyHit = [](const void* count, auto*) {
        ++*static_cast<size_t*>(const_cast<void*>(count));
    };
    rays.getRayMaterial = [](auto...) -> qevAudioMaterial { return nullptr; };
    TestScene t(TestScene::repeatable(), &rays);
    t.setFlag(qevAudioContextFlag_IndirectPaths, false);
    AudioListener* listener = t.addListener();
    AudioSource* source = t.addSource({0, 0, 10});

    // A point takes one ray, and the two small spheres take 8 each. Factor 4 at quality 0.5
    // doubles the budget and turns 62 into 125, while an infinite factor still ends in a finite
    // count. A radius of 20 m encloses the listener 10 m away, and no ray is cast.
    const struct {
        float radius, rayFactor, qualityScale;
        size_t casts;
    } cases[] = {{0, 1, 1, 1},      {0.1f, 1, 1, 8},   {1, 1, 1, 8},  {5, 1, 1, 62},
                 {5, 0.02f, 1, 25}, {5, 4, 0.5f, 125}, {20, 1, 1, 0}, {2, INFINITY, 1, 20971}};
    for (const auto& c : cases) {
        source->radius = c.radius;
        listener->rayFactor = c.rayFactor;
        t.setProperty(qevAudioContextProperty_QualityScale, c.qualityScale);
        t.update();
        // Reset after the update, so that only the direct pass called next is counted.
        casts = 0;
        static_cast<GeometricAudioContext*>(t.context)->traceDirectPaths(t.internal());
        EXPECT_EQ(casts, c.casts) << c.radius << " m, factor " << c.rayFactor;
    }
}

TEST_F(DirectSound, FlagsOfContextListenerAndSourceChooseWhatIsTraced) {
    constexpr uint32_t context = qevAudioContextFlag_DirectPaths,
                       hears = qevAudioListenerFlag_DirectPaths,
                       sounds = qevAudioSourceFlag_DirectPaths,
                       own = qevAudioSourceFlag_SourceDirectIR;
    const struct {
        uint32_t context, listener, source;
        bool isTraced, hasBins;
    } cases[] = {
        {context, hears, sounds | own, true, true},
        {0, hears, sounds | own, false, false},
        {qevAudioContextFlag_DirectTracing, qevAudioListenerFlag_DirectTracing, sounds, true, true},
        {context, 0, sounds | own, false, false},
        {context, hears, own, true, false},
        {context, hears, 0, false, false}};
    float metres = 2;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        qevAudio_ContextSetFlags(this->context, c.context);
        listener->flags = qevAudioListenerFlag_Enabled | c.listener;
        source->flags = qevAudioSourceFlag_Enabled | c.source;
        // Each case has its own distance, from 3 to 8 m, so a record left over from the case
        // before cannot pass for a fresh one.
        source->transform.translation = {0, 0, ++metres};
        update();
        for (const DirectIR* record : {&pair().directIR, &pair().asyncDirectIR}) {
            EXPECT_EQ(record->binCount > 0, c.hasBins);
            EXPECT_EQ(record->minDistance, c.isTraced ? metres : 0);
        }
        EXPECT_EQ(source->directIRs.find(listener->id)->minDistance == metres,
                  c.isTraced && c.source & own);
    }
}

TEST_F(DirectSound, OnlyFullUpdatesRefreshTheBaseDelayAndTheyDoInBothModes) {
    useIdealAir();
    for (const bool convolution : {false, true}) {
        qevAudio_SourceSetFlag(source, qevAudioSourceFlag_Convolution, convolution);
        source->transform.translation = {0, 0, 34.3f};
        update();
        update(); // what has jumped changes its mode an update later
        ASSERT_EQ(pair().mode == PropagationPair::Mode::partitioned, convolution);
        EXPECT_NEAR(pair().baseDelay(), 0.1f, 1e-6f);

        source->transform.translation = {0, 0, 68.6f};
        refreshLightly();
        // In ideal air at 343 m/s, 68.6 m take 0.2 s. The light refresh brings the traced delay up
        // to date, while the base delay waits for the full update.
        EXPECT_NEAR(pair().directIR.minDelay, 0.2f, 1e-6f);
        EXPECT_NEAR(pair().baseDelay(), 0.1f, 1e-6f);
        update();
        EXPECT_NEAR(pair().baseDelay(), 0.2f, 1e-6f);
    }
}

TEST_F(DirectSound, AllocatesNothingOnceTheRecordsExist) {
    update();
    // Plain arrays take the place of an Answer, whose vectors would be counted as allocations.
    float gains[4], coefficients[64];
    qevAudioSourceDirectIR ir{gains, 4, coefficients, 64, 0, 0, 0};
    const AllocationCount count;
    for (int step = 0; step < 20; ++step) {
        source->transform.translation = {0, 0, 0.1f * float(step)};
        // Alternates between a point and a sphere, so neither way of tracing may allocate.
        source->radius = step % 2 ? 0.5f : 0;
        refreshLightly();
        qevAudio_SourceGetDirectIR(source, listener, &ir);
    }
    EXPECT_EQ(count.sinceStart(), 0u);
}

} // namespace
} // namespace qeva
