// The direct sound of many sources, which every update traces on the caller's thread.

#include <vector>

#include "Floor.h"
#include "engine/TestScene.h"
#include "geometry/BumpyRoom.h"
#include "platform/DenormalGuard.h"
#include "tracing/DirectRays.h"

using namespace qeva;

namespace {

/// 256 sources in a closed room, each a pair of its own: points, or spheres of 40 rays. The floor
/// is the same rays, drawn beforehand and only cast.
void directSound(benchmark::State& state) {
    // The third argument chooses the shape of the sources; the first two go to the scene as bands
    // and order.
    const bool areSpheres = state.range(2);
    TestScene t(TestScene::repeatable(state.range(0), state.range(1)));
    // Leaves only the direct sound. Clustering is off too because the floor counts rays source by
    // source.
    t.setFlag(qevAudioContextFlag_IndirectPaths | qevAudioContextFlag_SourceClustering, false);
    t.addMesh(meshes::facesOf(math::bumpyRoom(74, 0.2f)));
    const math::Vector4 head(1.0f, 0.2f, -0.5f);
    t.addListener(head, 0.1f);
    math::RandomFloats random(1);
    // Positions within 0.5 of the head are dropped and drawn again. The radius grows with the
    // distance, so that spheres look equally large from the head: 0.804 at a distance of 2, 1.608
    // at 4.
    while (t.scene->sources.size() < 256) {
        const math::Vector4 position = rayInside(random).origin;
        const float away = distance(head, position);
        if (away > 0.5f) t.addSource(position, areSpheres ? 0.402f * away : 0.0f);
    }
    // Has to come before the rays are drawn, as they are made from the synchronized copy of the
    // scene.
    t.update();

    const PropagationScene& copy = t.syncCopy();
    std::vector<DirectRay> rays;
    for (const PropagationSource& source : copy.sources) {
        if (!areSpheres) {
            rays.push_back(rayToPoint(copy.listeners[0], source));
            continue;
        }
        const RaysToSphere toSphere(copy.listeners[0], source, 500, 1e-4f);
        // Restarts for each pair, so that a pair's rays don't depend on the sources before it.
        math::RandomFloats ofPair(42);
        for (uint32_t i = 0; i < toSphere.count; ++i) rays.push_back(toSphere.draw(ofPair));
    }

    // Stays in force to the end of the function, so the tracing and its floor run under the same
    // floating-point mode on this thread.
    const DenormalGuard guard;
    const double worked = compareToFloor(
        state,
        [&] { static_cast<GeometricAudioContext*>(t.context)->traceDirectPaths(t.internal()); },
        [&] {
            math::GeometryRay cast;
            cast.tMin = 1e-4f;
            for (const DirectRay& ray : rays) {
                cast.origin = ray.start;
                cast.direction = ray.direction;
                // Together with tMin this leaves out 1e-4 at either end, so surfaces touching an
                // endpoint don't count: a ray of length 2 is tested from 0.0001 to 1.9998.
                cast.tMax = ray.length - 2e-4f;
                benchmark::DoNotOptimize(copy.traceFirstHit(cast));
            }
        });
    state.counters["rays"] = double(rays.size());
    // Seconds to nanoseconds, shared among all rays cast: 1 ms for an update of 256 points is
    // about 3,906 ns a ray.
    state.counters["ns a ray"] = 1e9 * worked / double(state.iterations() * rays.size());
}

BENCHMARK(directSound)
    ->ArgNames({"bands", "order", "spheres"})
    ->Args({4, 3, 0})
    ->Args({4, 3, 1})
    ->Args({12, 5, 0})
    ->Args({12, 5, 1})
    ->UseManualTime();

} // namespace

BENCHMARK_MAIN();
