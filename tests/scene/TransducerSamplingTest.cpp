/*
 * Checks the random draws of points and rays on a source against values worked out by hand, for
 * built-in spheres, shapes, meshes and points. A test sets up the fixture's source, has it
 * converted by an update and then draws samples from the resulting record. Means over many draws
 * are compared with integrals, and single draws with exact weights and densities. The draws of a
 * test share one generator with a fixed seed.
 */
#include "scene/TransducerSampling.h"

#include <gtest/gtest.h>

#include <numbers>

#include "engine/TestScene.h"
#include "math/Icosahedron.h"

namespace qeva {
namespace {

using math::RandomFloats;
using math::Vector4;

constexpr float pi = std::numbers::pi_v<float>;

/// Faces outwards; its rings crowd at the poles, so its triangles differ in area.
meshes::Faces fineSphere(float radius) {
    constexpr uint32_t rings = 40, sectors = 80;
    meshes::Faces faces;
    faces.type = qevAudioFaceType_Quads;
    // There is one more ring of vertices than of quads: 41 × 80 = 3280 vertices and 40 × 80 = 3200
    // quads. At each pole 80 vertices coincide, so the quads there shrink to triangles.
    for (uint32_t ring = 0; ring <= rings; ++ring)
        for (uint32_t sector = 0; sector < sectors; ++sector) {
            const float polar = pi * float(ring) / rings, around = 2 * pi * float(sector) / sectors;
            faces.vertices.push_back({radius * std::sin(polar) * std::cos(around),
                                      radius * std::sin(polar) * std::sin(around),
                                      radius * std::cos(polar)});
            const uint32_t here = ring * sectors + sector;
            // Wraps round at the seam: the neighbour of sector 79 is sector 0 of the same ring.
            const uint32_t next = ring * sectors + (sector + 1) % sectors;
            if (ring < rings)
                faces.indices.insert(faces.indices.end(),
                                     {here, here + sectors, next + sectors, next});
        }
    return faces;
}

struct TransducerSampling : testing::Test, TestScene {
    const PropagationSource& converted() {
        update();
        return syncCopy().sources[0];
    }

    /// What a tracer gets on average when it joins a path at that place to a source.
    template <typename DrawSource>
    double meanConnection(Vector4 from, DrawSource drawSource) {
        constexpr int draws = 200000;
        double sum = 0;
        for (int i = 0; i < draws; ++i) {
            const PropagationSource& drawn = drawSource();
            const VisiblePoint point =
                sampleFromPointLocal(drawn, drawn.inverseTransform.transform(from), random);
            // A density of 0 stands for a draw that found nothing. It adds nothing but still
            // counts among the draws, as a mean over the hits alone would be too large.
            if (point.solidAngleDensity > 0)
                sum += drawn.weightScale * point.weight / point.solidAngleDensity;
        }
        return sum / draws;
    }

    GeometricAudioSource* source = addSource();
    RandomFloats random{7};
};

// A sphere of radius r at distance d: its solid angle ÷ its area, (1 − √(1 − r²/d²)) ÷ 2r².
TEST_F(TransducerSampling, ConnectionsSeeAsMuchOfASourceWhateverItIsMadeOf) {
    const struct {
        const char* name;
        float radius;
        qevAudioGeometry shape;
        double expected, tolerance;
    } cases[] = {
        {"built-in sphere", 1, nullptr, 0.066987, 1e-4},
        {"sphere shape", 0, meshes::sphere(context, {}, 1), 0.066987, 0.03},
        {"mesh", 0, meshes::mesh(context, fineSphere(1)), 0.066987, 0.03},
        {"point", 0, nullptr, 0.0625, 1e-6},
        {"sphere shape of radius 0", 0, meshes::sphere(context, {}, 0), 0.0625, 0.03},
        {"sphere that counts as a point", 0.001f, nullptr, 0.0625, 1e-6},
        {"sphere that just doesn't", 0.0021f, nullptr, 0.0625, 1e-4},
        {"from inside", 3, nullptr, 0, 0},
    };
    source->gain = 0.5f;
    // The viewpoint is √(1.2² + 1.6²) = 2 from the centre. For r = 1 that gives (1 − √0.75) ÷ 2 =
    // 0.066987, and for a point the limit 1 ÷ 4d² = 0.0625. The sphere of radius 3 contains the
    // viewpoint and must give exactly 0.
    for (const auto& each : cases) {
        source->radius = each.radius;
        source->geometry = each.shape;
        const PropagationSource& record = converted();
        const double mean = meanConnection(
            {0, 1.2f, 1.6f}, [&]() -> auto& { return record; });
        // The gain of 0.5 enters as its square, 0.25. Tolerances are relative to the expected
        // value.
        EXPECT_NEAR(mean / 0.25, each.expected, each.expected * each.tolerance) << each.name;
    }
}

TEST_F(TransducerSampling, AClusterIsTheMeanOfItsMembers) {
    addMesh(meshes::box({-10, -10, -10}, {10, 10, 10}));
    addListener();
    source->transform.translation = {0, 0, -6};
    addSource({0, 0, -6});
    update();
    ASSERT_EQ(asyncCopy().clusters.size(), 1u);
    PropagationSource& second = asyncCopy().sources[1];
    // The cluster was formed while both were at one place. Only now does the second record's
    // inverse put it at z = −8, so that the members are 2 and 4 from the viewpoint.
    second.inverseTransform.translation = {0, 0, 8};

    const double mean = meanConnection(
        {0, 0, -4}, [&]() -> auto& {
            return asyncCopy().drawMember(asyncCopy().clusters[0], random);
        });
    EXPECT_NEAR(mean, 0.03906, 0.0004); // (0.25 ÷ 2² + 0.25 ÷ 4²) ÷ 2
}

TEST_F(TransducerSampling, ASphereIsSeenEvenlyOverItsCone) {
    source->centre = {1, 2, 3};
    source->radius = 1;
    const PropagationSource& record = converted();
    // The viewpoint is two radii from the centre, so the sphere fills a cone with a half-angle of
    // asin(1 ÷ 2) = 30°.
    const Vector4 axis(0.6f, 0, 0.8f), viewpoint = record.localCenter - axis * 2.0f;

    constexpr int draws = 20000;
    Vector4 meanDirection;
    for (int i = 0; i < draws; ++i) {
        const VisiblePoint point = sampleFromPointLocal(record, viewpoint, random);
        ASSERT_NEAR(distance(point.position, record.localCenter + point.normal), 0, 1e-5f);
        ASSERT_NEAR(length(point.normal), 1, 1e-5f);
        ASSERT_GT(dot3(point.normal, viewpoint - point.position), -1e-5f);
        ASSERT_FLOAT_EQ(point.areaDensity, 1 / (4 * pi));
        meanDirection += normalize(point.position - viewpoint) / float(draws);
    }
    // The cosines lie evenly between cos 30° and 1.
    EXPECT_NEAR(dot3(meanDirection, axis), 0.93301f, 0.001f);
    // The directions are spread evenly around the axis too, so whatever is perpendicular to it
    // cancels out.
    EXPECT_NEAR(length(cross(meanDirection, axis)), 0, 0.006f);
}

TEST_F(TransducerSampling, RaysLeaveTheSurfaceAlongItsNormalInTheScenesFrame) {
    const float perSteradian = 1 / (4 * pi), perArea = 1 / (16 * pi);
    const struct {
        const char* name;
        float radius;
        qevAudioGeometry shape;
        float worldRadius, dividedWeight, weight, density, positionDensity;
    } cases[] = {
        {"point", 0, nullptr, 0, 1, perSteradian, perSteradian, 1},
        {"sphere", 0.5f, nullptr, 1.5f, 1, perSteradian, perSteradian, perSteradian},
        {"shape", 0.5f, meshes::sphere(context, {1, 0, 0}, 2), 6, 4, 4 * perArea, perArea, perArea},
        {"point shape", 0.5f, meshes::sphere(context, {1, 0, 0}, 0), 0, 4, 4, 1, 1},
    };
    // Turns local x to −z and scales by 3. The local centre (1, 0, 0) goes to (10, 0, −3), and the
    // radii 0.5 and 2 become 1.5 and 6. The shape's density stays that of its local area, 1 ÷ (4π
    // × 2²).
    source->transform = {{{0, 0, -3}, {0, 3, 0}, {3, 0, 0}}, {10, 0, 0}};
    source->centre = {1, 0, 0};
    source->gain = 2;
    const Vector4 centre(10, 0, -3);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        source->radius = each.radius;
        source->geometry = each.shape;
        const PropagationSource& record = converted();
        const RayStartWithDensities start = sampleWithDensities(record, random);
        EXPECT_NEAR(length(start.direction), 1, 1e-6f);
        EXPECT_NEAR(distance(start.position, centre + start.direction * each.worldRadius), 0, 1e-4);
        EXPECT_FLOAT_EQ(start.weight, each.weight);
        EXPECT_FLOAT_EQ(start.density, each.density);
        EXPECT_FLOAT_EQ(start.positionDensity, each.positionDensity);
        // sample() gives the weight already divided by the density. For the shapes that leaves 4,
        // the square of the gain.
        EXPECT_FLOAT_EQ(sample(record, random).weight, each.dividedWeight);
    }
}

TEST_F(TransducerSampling, TrianglesAreDrawnByTheirAreas) {
    // Areas 1, 0, 3 and 0, at heights that tell them apart.
    source->geometry = meshes::mesh(
        context, {{{0, 0, 0}, {2, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 2}, {0, 3, 2}, {2, 0, 2}},
                  {0, 1, 2, 3, 3, 3, 4, 5, 6, 3, 3, 3}});
    const PropagationSource& record = converted();
    constexpr int draws = 20000;
    int onLarger = 0;
    Vector4 sumOnLarger;
    for (int i = 0; i < draws; ++i) {
        const RayStartWithDensities start = sampleWithDensities(record, random);
        // The triangles with an area lie at z = 0 and 2 and the degenerate ones at z = 1, so a
        // draw from one of those would fail the next check.
        const bool isOnLarger = start.position.z() > 1.5f;
        ASSERT_NEAR(start.position.z(), isOnLarger ? 2 : 0, 1e-6f);
        ASSERT_EQ(start.direction.z(), isOnLarger ? -1 : 1);
        ASSERT_EQ(start.density, 0.25f);
        onLarger += isOnLarger;
        if (isOnLarger) sumOnLarger += start.position;
    }
    EXPECT_NEAR(float(onLarger) / draws, 0.75f, 0.012f);
    EXPECT_NEAR(distance(sumOnLarger / float(onLarger), {2.0f / 3, 1, 2}), 0, 0.02f);

    // A table that ends below the draw.
    for (float& share : const_cast<SurfaceMesh*>(record.shape->mesh)->sampler.cumulativeArea)
        share *= 1e-9f;
    // The draw is now beyond the end of the table. It has to land on the last triangle with an
    // area, at z = 2, and not on the degenerate one that ends the list.
    EXPECT_NEAR(sample(record, random).position.z(), 2, 1e-6f);
}

TEST_F(TransducerSampling, StratifiedRaysGoThroughAllFacesInTurn) {
    using Solid = math::UnitIcosahedron;
    const PropagationSource& record = converted();
    uint32_t stratum = 0;
    for (int ray = 0; ray < 45; ++ray) {
        // The call has to advance the stratum itself, as nothing here does. With 45 rays the count
        // passes the 20 faces twice.
        const Vector4 direction = sampleStratified(record, stratum, random).direction;
        const auto& face = Solid::TRIANGLES[ray % 20];
        for (int side = 0; side < 3; ++side) {
            // The normal of the plane through the origin and one edge. A direction on the inner
            // side of all three planes goes through the face.
            const Vector4 inwards =
                cross(Solid::VERTICES[face[side]], Solid::VERTICES[face[(side + 1) % 3]]);
            EXPECT_GE(dot3(inwards, direction), -1e-6f) << ray;
        }
    }
}

} // namespace
} // namespace qeva
