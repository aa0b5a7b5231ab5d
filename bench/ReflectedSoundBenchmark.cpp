// One update's reflected paths, traced and added to their pairs. The floor is the same rays, cast
// through the same scene by as many threads with nothing else done.

#include "Floor.h"
#include "engine/IndirectTracing.h"
#include "geometry/BumpyRoom.h"
#include "platform/DenormalGuard.h"
#include "platform/ParallelFor.h"
#include "tracing/ReflectingScene.h"

namespace {

using namespace qeva;
using math::GeometryRay;
using math::Vector4;

/// A listener and scattered sources, after the updates in which their pairs settle: five are
/// partitioned, and the others get a tenth of the connections.
struct Crowd : ReflectingScene {
    Crowd(int sources, bool bidirectional, int threads, const qevAudioSceneConfiguration* rays)
        : ReflectingScene(bidirectional, 4, rays) {
        setFlag(qevAudioContextFlag_SourceClustering, false);
        setProperty(qevAudioContextProperty_ThreadCount, float(threads));
        setPaths(sources <= 1 ? 500 : sources <= 16 ? 200 : sources <= 64 ? 100 : 40);
        if (!rays) addMesh(meshes::facesOf(math::bumpyRoom(74, 0.02f)));
        addListener({0.3f, 0.1f, 0.2f});
        math::RandomFloats random(1);
        for (int i = 0; i < sources; ++i) addSource(math::rayInside(random).origin);
        update();
        update();
        workers.prepare(internal().settings);
    }

    /// With one thread, the same paths each time.
    void trace() {
        workers[0].seed(1);
        tracing.trace(asyncCopy());
    }

    Workers workers;
    IndirectTracing tracing{workers};
};

/// Passes rays on to a scene, and keeps them.
struct Recorder {
    struct Ray {
        float origin[3], direction[3], tMax;
        bool isShadowRay;
    };

    template <bool IsShadowRay>
    static void record(const void* user, qevAudioRay* asked) {
        auto& self = *static_cast<Recorder*>(const_cast<void*>(user));
        auto& ray = *reinterpret_cast<GeometryRay*>(asked);
        const Vector4 o = ray.origin, d = ray.direction;
        self.rays.push_back({{o[0], o[1], o[2]}, {d[0], d[1], d[2]}, ray.tMax, IsShadowRay});
        IsShadowRay ? self.scene.traceAnyHit(ray) : self.scene.traceFirstHit(ray);
        ray.hitGeometry = nullptr;
    }

    void replay(size_t share, size_t shares) const {
        GeometryRay ray;
        ray.tMin = 1e-4f;
        for (size_t i = rays.size() * share / shares; i < rays.size() * (share + 1) / shares; ++i) {
            const auto& [o, d, tMax, isShadowRay] = rays[i];
            ray.origin = {o[0], o[1], o[2]};
            ray.direction = {d[0], d[1], d[2]};
            ray.tMax = tMax;
            benchmark::DoNotOptimize(isShadowRay ? scene.traceAnyHit(ray)
                                                 : scene.traceFirstHit(ray));
        }
    }

    const PropagationScene& scene;
    std::vector<Ray> rays;
};

void reflectedSound(benchmark::State& state) {
    const DenormalGuard guard;
    const int sources = int(state.range(0)), threads = int(state.range(2));
    Crowd crowd(sources, state.range(1), threads, nullptr);

    Recorder recorder{crowd.asyncCopy(), {}};
    const qevAudioSceneConfiguration recording{
        Recorder::record<false>, Recorder::record<true>,
        [](const qevAudioRay*) -> qevAudioMaterial { return nullptr; }, &recorder};
    Crowd recorded(sources, state.range(1), 1, &recording);
    recorder.rays.clear();
    recorded.trace();

    ThreadPool* pool = threads > 1 ? &crowd.workers.pool() : nullptr;
    const double worked = compareToFloor(
        state, [&] { crowd.trace(); },
        [&] { parallelFor(pool, threads, [&](size_t i) { recorder.replay(i, threads); }); });
    state.counters["rays"] = double(recorder.rays.size());
    state.counters["ns per ray"] = 1e9 * worked / double(state.iterations() * recorder.rays.size());
}

BENCHMARK(reflectedSound)
    ->ArgNames({"sources", "bidirectional", "threads"})
    ->ArgsProduct({{1, 16, 64, 256}, {0, 1}, {1}})
    ->ArgsProduct({{16}, {0, 1}, {2, 4}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
