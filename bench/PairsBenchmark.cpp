// The upkeep of a scene's pairs, and the adding of traced paths to their records.

#include <vector>

#include "Floor.h"
#include "engine/TestScene.h"
#include "geometry/BumpyRoom.h"
#include "math/Directions.h"
#include "platform/DenormalGuard.h"
#include "scene/TransducerSampling.h"
#include "scene/pairs/PropagationPathContribution.h"

using namespace qeva;
using math::Vector4;

namespace {

/// A full update of the pairs of still sources in a closed room. The floor is the rays of the room
/// boxes, one for each source and one for the listener, drawn beforehand and only cast.
void pairUpdate(benchmark::State& state) {
    // Also the number of strata that drawRays goes through, so each turn covers strata 0 to 19
    // once.
    constexpr int updatesInATurn = 20;
    TestScene t;
    t.setFlag(qevAudioContextFlag_IndirectPaths, false);
    t.addMesh(meshes::facesOf(math::bumpyRoom(74, 0.02f)));
    t.addListener();
    math::RandomFloats random(1);
    for (int i = 0; i < state.range(0); ++i) t.addSource(rayInside(random).origin);
    // Brings the pairs into being and lets them age before anything is timed. The synchronous copy
    // read below is filled by these updates too.
    for (int i = 0; i < 100; ++i) t.update();

    Scene& scene = t.internal();
    PropagationScene& copy = scene.syncCopy;
    std::vector<math::GeometryRay> rays;
    uint32_t nextStratum = 0;
    const auto drawRays = [&] {
        rays.clear();
        const auto draw = [&](const PropagationTransducer& transducer) {
            // A copy goes to the sampler, so every transducer of one update draws from the same
            // stratum and the loop below alone advances it.
            uint32_t stratum = nextStratum;
            const RayStart start = sampleStratified(transducer, stratum, random);
            math::GeometryRay& ray = rays.emplace_back();
            ray.origin = start.position;
            ray.direction = start.direction;
            ray.tMin = 1e-4f;
        };
        // With 16 sources a turn holds 20 * (16 + 1) = 340 rays, in the order in which 20 updates
        // would need them.
        for (int i = 0; i < updatesInATurn; ++i, nextStratum = (nextStratum + 1) % 20) {
            for (const PropagationSource& source : copy.sources) draw(source);
            draw(copy.listeners[0]);
        }
    };

    const DenormalGuard guard;
    // The drawing is passed apart from the work and the floor, so that neither is charged for it.
    const double worked = compareToFloor(
        state, drawRays,
        [&] {
            for (int i = 0; i < updatesInATurn; ++i)
                scene.pairs.update({copy, scene.sourceEntries, scene.listenerEntries, 0.05f, true},
                                   scene.asyncCopy, scene.callerData.random);
        },
        [&] {
            for (math::GeometryRay& ray : rays) benchmark::DoNotOptimize(copy.traceFirstHit(ray));
        });
    state.counters["pairs"] = copy.pairs.size();
    // The seconds worked are spread over single updates: 0.2 s in 100 iterations are 2000 updates
    // of 100 us.
    state.counters["us an update"] = 1e6 * worked / double(state.iterations() * updatesInATurn);
}

/// 100,000 diffuse paths over 2 s, into a partitioned pair. The floor multiplies and adds as many
/// floats at the same addresses, which it is told.
template <size_t B, size_t L>
void accumulation(benchmark::State& state) {
    constexpr size_t count = 100000;
    AlignedPoolAllocator pool;
    PropagationPair pair(pool, {B, L, 44100});
    pair.mode = PropagationPair::Mode::partitioned;
    PropagationPair* const pairs[] = {&pair};

    math::RandomFloats random(1);
    OpaqueBuffer<> paths;
    for (size_t i = 0; i < count; ++i)
        paths.add(PropagationPathContribution<B>{random.next(), uniformDirection(random),
                                                 2 * random.next()});
    // Run once before the targets are collected, because they point into the partitions and bins
    // that this call makes the pair cover. Later calls add the same paths again, whose delays are
    // then covered already.
    outputPathContributions(paths, pairs);

    // Where one path lands: its sample in the partitions, its bin in the histogram, and the energy
    // to add. These are raw pointers into the pair, so its storage must stay in place while the
    // floor runs.
    struct Target {
        float *fine, *coarse;
        float value;
    };
    std::vector<Target> targets;
    for (const auto& path : std::span(paths.records<PropagationPathContribution<B>>(), count)) {
        // A delay of 0.5 s gives bin 22050. That is sample 34 of partition 43, as 43 * 512 =
        // 22016, and bin 21 of the histogram, whose bins are 1024 samples long.
        const auto bin = uint32_t(path.delay * 44100);
        targets.push_back({pair.partitionedIR.partitions[bin / 512].bins +
                               bin % 512 * pair.partitionedIR.sampleFloats,
                           pair.binnedIR.bins + bin / 1024 * pair.binnedIR.sampleFloats,
                           path.energy[0]});
    }
    // Sized for the layout with values per band. The layout without them reads the same array from
    // its start, so it must not need more groups.
    Vector4 factors[fatIRSampleFloats(B, L, true) / 4];
    for (Vector4& factor : factors) factor = random.next();
    // The layout is a template argument, so the number of groups is a constant and the inner loop
    // can be unrolled completely.
    const auto multiplyAdd = [&]<bool PerBand>(float* sample, Vector4 value) {
        constexpr size_t groups = fatIRSampleFloats(B, L, PerBand) / 4;
#pragma GCC unroll 16
        for (size_t g = 0; g < groups; ++g)
            (Vector4::load(sample + 4 * g) + factors[g] * value).store(sample + 4 * g);
    };

    const double worked = compareToFloor(
        state, [&] { outputPathContributions(paths, pairs); },
        [&] {
            for (const Target& target : targets) {
                // The partitions' samples hold no values per band, the histogram's do, hence the
                // two instantiations for one path.
                multiplyAdd.template operator()<false>(target.fine, target.value);
                multiplyAdd.template operator()<true>(target.coarse, target.value);
            }
        });
    state.counters["ns a path"] = 1e9 * worked / double(state.iterations() * count);
}

BENCHMARK(pairUpdate)->Arg(1)->Arg(16)->Arg(64)->Arg(256)->UseManualTime();
BENCHMARK(accumulation<4, 1>)->UseManualTime();
BENCHMARK(accumulation<12, 5>)->UseManualTime();

} // namespace

BENCHMARK_MAIN();
