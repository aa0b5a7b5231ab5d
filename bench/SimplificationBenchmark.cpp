/*
 * Times the thinning of a generated terrain in three stages: welding fills a remap of the
 * vertices, the remap and the triangles become a connected mesh, and the collapser then works on
 * that mesh. Each stage ends at the clock reading where the next begins, so the three add up to
 * the reported time. Every iteration also sorts one random cost for each entry in the mesh's edge
 * list, and the counters give each stage as a multiple of that sort.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "Clock.h"
#include "geometry/Terrain.h"
#include "geometry/simplification/EdgeCollapser.h"
#include "geometry/simplification/VertexWelder.h"

using namespace qeva;
using namespace qeva::math;

namespace {

/// What an upload does with 45,000 triangles of ground, within 10 cm. The argument is the number of
/// threads that help. The floor: nothing but sorting as many edges by their costs.
void simplifyTerrain(benchmark::State& state) {
    const SimpleTriangleMesh ground = hills(150, 150.0f);
    ThreadPool pool("benchmark", size_t(state.range(0)));
    // Argument 0 hands welding and collapsing a null pool; building the mesh takes no pool at all.
    ThreadPool* helpers = state.range(0) ? &pool : nullptr;

    double welding = 0, connecting = 0, collapsing = 0, floor = 0;
    for (auto _ : state) {
        const double start = seconds();
        VertexWelder::Parameters weldParameters;
        weldParameters.tolerance = 0.001f;
        weldParameters.threadPool = helpers;
        VertexWelder::Remap remap;
        VertexWelder::weld(ground.vertices, weldParameters, remap);
        const double welded = seconds();
        ConnectedMesh mesh;
        mesh.buildMesh(ground, &remap);
        const double connected = seconds();
        EdgeCollapser::Parameters parameters;
        parameters.maxError = 0.1f;
        parameters.threadPool = helpers;
        EdgeCollapser(parameters, mesh).collapseEdges();
        const double collapsed = seconds();

        std::vector<std::pair<float, uint32_t>> edges(mesh.edges.size());
        // Restarting at 1 repeats the same wrapping sequence in every iteration, and filling ends
        // before the clock is read, so that only the sort counts.
        uint32_t noise = 1;
        for (auto& [cost, edge] : edges) cost = float(noise = noise * 1664525 + 1013904223);
        const double filled = seconds();
        std::sort(edges.begin(), edges.end());
        // Nothing reads the sorted array, so without this the compiler could drop the sort.
        benchmark::DoNotOptimize(edges.data());
        floor += seconds() - filled;

        welding += welded - start;
        connecting += connected - welded;
        collapsing += collapsed - connected;
        state.SetIterationTime(collapsed - start);
        state.counters["triangles left"] = mesh.getValidFaceCount();
    }
    state.counters["weld/floor"] = welding / floor;
    state.counters["connect/floor"] = connecting / floor;
    state.counters["collapse/floor"] = collapsing / floor;
}

BENCHMARK(simplifyTerrain)
    ->ArgName("threads")
    ->Arg(0)
    ->Arg(8)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
