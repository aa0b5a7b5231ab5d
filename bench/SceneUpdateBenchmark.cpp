/*
 * Times what one update costs the calling thread before pairs are considered, as a ratio to
 * rebuilding a single tree over the same objects. The scene is filled once, then each update
 * converts the caller's scene into the synchronous copy, updates that copy's tree and hands it
 * over to the asynchronous copy. These three steps build on each other and keep this order. The
 * arguments choose whether the objects move and how many meshes they share.
 */
#include "Floor.h"
#include "engine/TestScene.h"

using namespace qeva;

namespace {

/// What the caller's thread does for 1,000 objects, 64 sources and a listener before any pair is
/// looked at: the conversion, the tree and the hand-over. The floor: one rebuild of a tree over
/// those objects.
void convertAndHandOver(benchmark::State& state) {
    const bool allMove = state.range(0);
    const size_t meshCount = size_t(state.range(1));

    TestScene t;
    math::RandomFloats random(1);
    const auto anywhere = [&] {
        return math::Vector4(100 * random.next(), 10 * random.next(), 100 * random.next());
    };
    const qevAudioMaterial material = meshes::material(t.context, 0.2f);
    std::vector<qevAudioGeometry> boxes(meshCount);
    for (auto& box : boxes) box = meshes::mesh(t.context, meshes::box({}, {1, 2, 1}), material);
    // With one mesh all 1,000 objects share it. With 1,000 each has its own.
    for (size_t i = 0; i < 1000; ++i) t.addObject(boxes[i % meshCount], anywhere());
    for (int i = 0; i < 64; ++i) t.addSource(anywhere());
    t.addListener(anywhere(), 0.1f, qevAudioChannelLayout_Binaural, 2);

    math::GeometryArray array;
    // Mirrors the objects for the floor's tree, with each mesh's own tree and the transform in
    // both directions. It is filled once, so the floor rebuilds over the starting positions.
    for (const AudioObject* object : t.scene->objects) {
        const auto& mesh = *static_cast<GeometricAudioMesh*>(object->geometry)->surfaceMesh;
        array.geometries.addNew(math::GeometryArray::GeometryInfo{&mesh.tree});
        array.transforms.addNew(
            math::GeometryArray::GeometryTransform{object->transform.inverse(), object->transform});
    }
    math::AABBTree4<math::GeometryArray> tree;
    tree.source = &array;

    // The context keeps its converter to itself.
    const InternalSettings settings(TestScene::repeatable());
    Mutex lock;
    MeshPreprocessor::MaterialPool materials(lock);
    const MeshPreprocessor preprocessor(settings, lock, materials);
    GeometricAudioMaterial defaultMaterial = t.syncCopy().defaultMaterial;
    SceneConverter converter(settings, lock, preprocessor, materials, defaultMaterial);
    t.internal().takeSnapshot(settings.live, nullptr);

    float step = 0.01f;
    const auto update = [&] {
        if (allMove) {
            // The sign changes with each update, so the objects swing between two places 0.01
            // apart and do not drift away, however many iterations run.
            step = -step;
            for (AudioObject* object : t.scene->objects) object->transform.translation[0] += step;
        }
        converter.convert(*static_cast<GeometricAudioScene*>(t.scene), true);
        t.syncCopy().updateTree();
        t.syncCopy().handOver(t.asyncCopy());
    };
    // The first conversion meets every object as new. Doing it here keeps it out of the
    // measurement, which is about a scene already known.
    update();
    compareToFloor(state, update, [&] { tree.rebuild(); });
}

BENCHMARK(convertAndHandOver)
    ->ArgNames({"moving", "meshes"})
    ->ArgsProduct({{1, 0}, {1, 1000}})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
