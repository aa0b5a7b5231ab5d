#pragma once

#include <span>

#include "geometry/SphereGeometry.h"
#include "math/Random.h"
#include "scene/MeshReferences.h"
#include "scene/PropagationTransducer.h"
#include "scene/RayRecord.h"
#include "scene/SourcePathCache.h"
#include "scene/SurfaceMesh.h"
#include "scene/Tuning.h"
#include "scene/UpdateSettings.h"
#include "scene/pairs/Cluster.h"

namespace qeva {

class Crossover;
struct PropagationPair;

/// What a context has fixed for all its scenes. It outlives them.
struct SceneConstants {
    const FrequencyBands& bands; ///< 4, 8 or 12
    size_t directSHOrder;
    size_t reverbSHOrder;
    size_t maxSHOrder; ///< the larger of the two: HRTFs and layouts have it
    const Crossover& crossover;
    const GeometricAudioMaterial& defaultMaterial;
};

/// An object of the application as one update saw it.
struct PropagationObject {
    const GeometricAudioMaterial& getMaterial(uint32_t primitive) const {
        return mesh ? mesh->getMaterial(primitive) : *sphereMaterial;
    }

    const SurfaceMesh* mesh; ///< null for a sphere
    /// Of a sphere. The context owns it.
    const GeometricAudioMaterial* sphereMaterial;
    /// The application's handle, to compare and pass on. It may be dead.
    AudioGeometry* geometry;
    uint32_t poolIndex; ///< the object's
    bool isThin;
};

/// What a tracer needs to know of the surface that its ray has hit.
template <size_t B>
struct HitSurface {
    /// What one crossing lets through. A solid has two surfaces, which share its transmission.
    BandValues<B> transmission() const {
        return isThin ? material.transmission : sqrt(material.transmission);
    }

    const PropagationMaterial<B>& material;
    /// From the scene's frame into that of the object.
    const math::AffineTransform& inverseTransform;
    /// The object's index in its pool, which it keeps for its whole life.
    uint32_t objectIndex;
    /// It is a sheet, without an inside that sound travels through.
    bool isThin;
};

/// The engine's picture of a scene at one update: all that tracers, impulse responses and the
/// renderer read of it. Each scene has two copies. Every update converts the application's objects
/// into the caller's copy, and a full update hands that over to the background's.
///
/// The background half reads its own copy, and never the other one, a scene entry or an object of
/// the application: light refreshes rewrite those meanwhile, and the application frees them. So a
/// copy holds everything by value or by a counted reference, and the handles in its records are
/// only compared and passed on. What the background measures for an entry, it leaves in its copy
/// for the next full update to take over.
class PropagationScene : public SceneConstants {
public:
    template <typename Record>
    using List = ArrayList<Record, uint32_t, AlignedAllocator<16>>;

    /// Rays go to the application's functions if `rays` has all three, or else to the objects.
    PropagationScene(const SceneConstants& constants, const UpdateSettings& settings,
                     const qevAudioSceneConfiguration* rays);
    PropagationScene(const PropagationScene&) = delete;

    // --- What the update saw ---

    /// The scene's snapshot. It changes only between two background halves.
    const UpdateSettings& settings;
    float sampleRate = 0;       ///< Hz; may be 0
    float unitScale = 1;        ///< metres in a scene unit
    float inverseUnitScale = 1; ///< finite
    /// Scales the work of the half that this copy belongs to. It isn't handed over.
    float quality = 1;

    /// The active ones, each once, in the order of the application's lists.
    List<PropagationSource> sources;
    List<PropagationListener> listeners;
    const List<PropagationObject>& objects() const { return objects_; }
    /// Whether any listener is to hear reflections of any source.
    bool hasReflections() const;

    size_t bandCount() const { return bands.size(); }
    /// B is `bandCount()`, here and below.
    template <size_t B>
    const PropagationMedium<B>& medium() const {
        return medium_.get<PropagationMedium<B>>();
    }

    // --- Pairs ---

    /// Listener by listener: each has a run, from its `firstPair` on.
    List<PropagationPair*> pairs;
    /// One for each of the pairs.
    List<Cluster> clusters;
    /// Places in `sources`, cluster by cluster: all members in the order of the pair's own list, by
    /// which their direct sound is told apart, and then those whose reflections are traced.
    List<uint32_t> clusterMembers;
    /// Of the background's copy, for bidirectional paths: one for each of the pairs, or more.
    List<SourcePathCache> sourcePathCaches;

    /// Their places in `sources`.
    std::span<const uint32_t> members(const Cluster& cluster) const {
        return {clusterMembers.data() + cluster.firstMember, cluster.memberCount};
    }
    /// One whose reflections are traced, each as likely as the others; a single one takes no draw.
    /// The cluster must have members.
    const PropagationSource& drawMember(const Cluster& cluster, math::RandomFloats& random) const {
        const uint32_t count = cluster.reflectedCount;
        const uint32_t drawn = count > 1 ? uint32_t(float(count) * random.next()) : 0;
        return sources[clusterMembers[cluster.firstReflected + drawn]];
    }

    // --- Rays: any number of threads at once ---

    /// How far off the surface that it leaves a ray begins, in scene units.
    float rayOffset() const { return tuning::rayStartOffset * inverseUnitScale; }

    /// Both reset the ray's `primitiveIndex`, and return whether it hits anything.
    bool traceFirstHit(math::GeometryRay& ray) const {
        return trace(ray, rays_.traceRayFirstHit, Tree::intersectRayVsGeometry);
    }
    bool traceAnyHit(math::GeometryRay& ray) const {
        return trace(ray, rays_.traceRayAnyHit, Tree::intersectRayVsGeometryAnyHit);
    }

    /// Whether no surface lies between two points.
    bool isFree(math::Vector4 from, math::Vector4 to) const;

    /// For a ray for which `traceFirstHit` of this copy has returned true.
    template <size_t B>
    HitSurface<B> getSurface(const math::GeometryRay& hit) const {
        if (hasRayFunctions())
            return {getApplicationMaterial(hit).inBands<B>(), identity_, 0, isThin(hit)};
        const PropagationObject& object = objects_[hit.geometryIndex];
        return {object.getMaterial(hit.primitiveIndex).inBands<B>(),
                geometries_.transforms[hit.geometryIndex].toLocal, object.poolIndex, object.isThin};
    }

    /// For the application, whose ray may come from anywhere: the material that it named for the
    /// surface, and the one that the engine computes with. Null unless the ray names a surface.
    AudioMaterial* findUserMaterial(const math::GeometryRay& hit) const;
    AudioMaterial* findInternalMaterial(const math::GeometryRay& hit) const;

    bool hasRayFunctions() const { return rays_.traceRayFirstHit; }

    // --- Filling a copy ---

    /// Empties the lists, for the calls below to fill them until `endConversion`.
    void beginConversion();
    /// A scale without a finite reciprocal leaves the last one.
    void setUnitScale(float metres);
    void setMedium(const AudioMedium& medium) { convertMedium(medium, bands, medium_); }
    /// For each mesh that a record points to.
    void keepAlive(const Shared<SurfaceMesh>& mesh) { meshes_.add(mesh); }
    /// `sphere` counts only without a mesh. False, and nothing is added, when the object's box is
    /// empty, or that or its inverse transform isn't finite.
    bool addObject(const PropagationObject& object, const PropagationSphere& sphere,
                   const math::AffineTransform& toWorld);
    void endConversion();

    /// Makes the background's copy equal to this one. Once its lists have grown this allocates
    /// nothing, and it frees no mesh.
    void handOver(PropagationScene& background);
    /// How far the first object has moved since the last hand-over. When a game shifts its origin,
    /// that is how far everything has.
    math::Vector4 shiftSince(const PropagationScene& background) const;
    /// Frees the meshes that conversions and the hand-over have replaced.
    void dropOldMeshes() { meshes_.dropRetired(); }

    /// After a conversion or a hand-over, and before the first ray. Rebuilds the tree if a box has
    /// changed.
    void updateTree();
    /// Moves a source that no listener sees up to the ground that lies less than its
    /// `maxBurialDepth` above it. Below the ground it would be silent.
    void liftOntoGround(PropagationSource& source) const;

private:
    using Tree = math::AABBTree4<math::GeometryArray>;
    using Boxes = List<math::Range<math::Vector4>>;

    bool trace(math::GeometryRay& ray, qevAudioRayFunction applicationFunction,
               void (*treeFunction)(const math::Geometry*, math::GeometryRay*)) const {
        ray.primitiveIndex = math::GeometryRay::noPrimitive;
        if (applicationFunction)
            applicationFunction(rays_.userData, &applicationRay(ray));
        else if (!objects_.isEmpty())
            treeFunction(&tree_, &ray);
        return ray.hasHit();
    }

    const GeometricAudioMaterial& getApplicationMaterial(const math::GeometryRay& hit) const;
    static bool isThin(const math::GeometryRay& applicationHit);
    const PropagationObject* findObject(const math::GeometryRay& hit) const;
    void linkSpheres();

    qevAudioSceneConfiguration rays_{};
    const math::AffineTransform identity_;
    OpaqueObject<> medium_;
    MeshReferences meshes_;

    // One element for each object
    List<PropagationObject> objects_;
    math::GeometryArray geometries_;
    Boxes worldBoxes_;

    List<math::SphereGeometry> spheres_; ///< of the objects without a mesh, in their order
    Tree tree_;
    Boxes treeBoxes_; ///< what the tree was built over
};

} // namespace qeva
