// Rays in a closed room with bumpy walls, against Embree where it is installed: one ray at a time
// on one core and with SSE2, in short turns. Prints the median ratio of their speeds, which other
// work on the machine hardly moves, and fails below 0.8.

#if __has_include(<embree3/rtcore.h>)
#include <embree3/rtcore.h>
#define HAS_EMBREE 1
#else
#define HAS_EMBREE 0
#endif

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "geometry/AABBTree4.h"
#include "geometry/BumpyRoom.h"

using namespace qeva::math;

namespace {

constexpr double lowestRatio = 0.8;

#if HAS_EMBREE
// The same mesh in an Embree scene, with the two questions that the tree is asked: how far the
// closest hit is, and whether there is one at all.
class Embree {
public:
    explicit Embree(const SimpleTriangleMesh& mesh) {
        RTCGeometry geometry = rtcNewGeometry(device_, RTC_GEOMETRY_TYPE_TRIANGLE);
        auto* corner = static_cast<float*>(
            rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3,
                                    3 * sizeof(float), mesh.vertices.size()));
        // The vertices are copied by axis, as a Vector4 has a fourth component that the packed
        // format of three floats has no room for.
        for (const Vector4& vertex : mesh.vertices)
            for (int axis = 0; axis < 3; ++axis) *corner++ = vertex[axis];
        void* triangles =
            rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                    3 * sizeof(uint32_t), mesh.triangles.size());
        // Copied whole, which relies on a triangle being three 32-bit indices without padding, as
        // the buffer's format states.
        std::copy_n(mesh.triangles.data(), mesh.triangles.size(),
                    static_cast<Vector<uint32_t, 3>*>(triangles));
        // A geometry has to be committed before the scene that it is attached to. The scene keeps
        // its own reference, so ours can be released at once.
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene_, geometry);
        rtcReleaseGeometry(geometry);
        rtcCommitScene(scene_);
    }
    ~Embree() {
        // The reverse of the order of creation: the scene goes before the device that it was made
        // with.
        rtcReleaseScene(scene_);
        rtcReleaseDevice(device_);
    }

    float closest(const GeometryRay& from) const {
        RTCRayHit ray{};
        ray.ray = convert(from);
        // Embree requires this before the call, and leaves it in place when nothing is hit.
        ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        rtcIntersect1(scene_, &context, &ray);
        // A hit shortens tfar to its distance. After a miss it is still the tMax that the ray came
        // with.
        return ray.ray.tfar;
    }
    bool any(const GeometryRay& from) const {
        RTCRay ray = convert(from);
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        rtcOccluded1(scene_, &context, &ray);
        // Embree reports an occluded ray by setting tfar to minus infinity.
        return ray.tfar < 0;
    }

private:
    static RTCRay convert(const GeometryRay& from) {
        // Zeroed first, so the fields not set below, tnear among them, are 0.
        RTCRay ray{};
        ray.org_x = from.origin.x();
        ray.org_y = from.origin.y();
        ray.org_z = from.origin.z();
        ray.dir_x = from.direction.x();
        ray.dir_y = from.direction.y();
        ray.dir_z = from.direction.z();
        ray.tfar = from.tMax;
        ray.mask = ~0u;
        return ray;
    }

    // Has to be declared before the scene, whose initialiser uses it.
    RTCDevice device_ = rtcNewDevice("threads=1,isa=sse2");
    RTCScene scene_ = rtcNewScene(device_);
};
#else
/// Stands in where there is nothing to compare with.
struct Embree {
    explicit Embree(const SimpleTriangleMesh&) {}
    float closest(const GeometryRay&) const { return 0.0f; }
    bool any(const GeometryRay&) const { return false; }
};
#endif

// Takes a copy, because nth_element reorders it. Of an even number it returns the upper middle
// one, 3 for {1, 2, 3, 4}. The values must not be empty.
double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

/// In millions per second.
template <typename Cast>
double speed(const GeometryRay* rays, size_t count, Cast cast) {
    const auto start = std::chrono::steady_clock::now();
    // The result counts as used, so the compiler cannot leave out a cast.
    for (size_t i = 0; i < count; ++i) benchmark::DoNotOptimize(cast(rays[i]));
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    return 1e-6 * double(count) / elapsed.count();
}

// Both sides cast the same 2048 rays right after each other, and each such turn gives one ratio.
// 65536 rays in 10 rounds make 320 ratios, whose median is judged. Without Embree the ratio is
// taken as 1, so the speed is printed and the check passes.
template <typename Ours, typename Theirs>
bool compare(const char* what, const std::vector<GeometryRay>& rays, Ours ours, Theirs theirs) {
    const size_t turn = 2048;
    std::vector<double> ourSpeeds, theirSpeeds, ratios;
    for (int round = 0; round < 10; ++round) {
        // A remainder shorter than a turn is left out, so that all speeds come from equally many
        // rays.
        for (size_t i = 0; i + turn <= rays.size(); i += turn) {
            ourSpeeds.push_back(speed(&rays[i], turn, ours));
            theirSpeeds.push_back(speed(&rays[i], turn, theirs));
            ratios.push_back(ourSpeeds.back() / theirSpeeds.back());
        }
    }
    std::printf("%-12s %6.2f million a second", what, median(ourSpeeds));
    const double ratio = HAS_EMBREE ? median(ratios) : 1.0;
    if (HAS_EMBREE) std::printf("  Embree %6.2f  ratio %.2f", median(theirSpeeds), ratio);
    std::puts(ratio < lowestRatio ? "  TOO SLOW" : "");
    return ratio >= lowestRatio;
}

} // namespace

int main() {
    const SimpleTriangleMesh mesh = bumpyRoom(74, 0.2f);
    AABBTree4<SimpleTriangleMesh> tree;
    // The tree keeps a pointer to the mesh, which must be set before the rebuild and must outlive
    // the tree.
    tree.source = &mesh;
    tree.rebuild();
    const Embree embree(mesh);

    Random<float, Xoroshiro128Plus> random(1);
    std::vector<GeometryRay> rays(65536);
    for (GeometryRay& ray : rays) ray = rayInside(random);
    bool isFast = compare(
        "closest hits", rays,
        [&](GeometryRay ray) {
            // The cast shortens its ray, so it works on a copy. Otherwise later rounds would start
            // from rays that had already been cut to their hits.
            tree.intersectRay(&tree, &ray);
            return ray.tMax;
        },
        [&](const GeometryRay& ray) { return embree.closest(ray); });

    // As between a listener and what may be heard.
    for (GeometryRay& ray : rays) {
        // Not normalised, so the ray reaches the other point at exactly t = 1, which is why tMax
        // is 1. From x = 1 to x = 4 the direction is 3, and 1 + 1 * 3 = 4.
        ray.direction = rayInside(random).origin - ray.origin;
        ray.tMax = 1.0f;
    }
    // The second comparison runs and prints even when the first was too slow, and either one can
    // make the program fail.
    isFast &= compare(
        "any hit", rays,
        [&](GeometryRay ray) {
            tree.intersectRayAnyHit(&tree, &ray);
            return ray.hasHit();
        },
        [&](const GeometryRay& ray) { return embree.any(ray); });
    return isFast ? 0 : 1;
}
