#pragma once

#include "geometry/AABBTree4.h"
#include "geometry/MeshSampler.h"
#include "geometry/SimpleTriangleMesh.h"
#include "platform/Atomic.h"
#include "scene/GeometricAudioMaterial.h"

namespace qeva {

/// The content of a mesh geometry, ready for rays. It is built aside by an upload or from a file
/// and then held by counted references; from there on only its materials change.
///
/// Every triangle has finite corners, and a material index into both lists of materials.
struct SurfaceMesh {
    SurfaceMesh() = default;
    SurfaceMesh(const SurfaceMesh&) = delete;
    SurfaceMesh& operator=(const SurfaceMesh&) = delete;

    /// The record with the bands of a triangle's material.
    const GeometricAudioMaterial& getMaterial(uint32_t triangle) const {
        return materialRecords[triangleMesh.materials[triangle]];
    }
    /// The material that the application named for a triangle, or else its record. It is only for
    /// passing on: the application may have destroyed it since it replaced this mesh.
    AudioMaterial* getUserMaterial(uint32_t triangle) const;

    /// Brings the bands of every record up to date. The caller holds the pool lock, and has seen
    /// under it that this is still its geometry's content.
    void refreshMaterials(const FrequencyBands& bands, bool transmissionOn);
    /// Before a material is destroyed: the records that follow it take a copy, and follow it no
    /// more. Their bands stay until the next refresh. The caller holds the pool lock.
    void keepCopyOf(const AudioMaterial& material);

    math::SimpleTriangleMesh triangleMesh;
    /// The spectra as they were at the upload, or when their material was destroyed, and the bands
    /// as they are now.
    ArrayList<GeometricAudioMaterial, uint32_t> materialRecords;
    /// What each record's bands are made from; null for the record itself. The application's rays
    /// read it without a lock.
    ArrayList<Atomic<AudioMaterial*>, uint32_t> userMaterials;
    /// Its user data, which hits report, is the geometry's handle.
    math::AABBTree4<math::SimpleTriangleMesh> tree;
    MeshSampler sampler;
};

} // namespace qeva
