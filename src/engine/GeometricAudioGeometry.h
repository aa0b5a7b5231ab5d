#pragma once

#include "math/SIMDScalar.h"
#include "platform/Shared.h"
#include "platform/ThreadPool.h"
#include "scene/AudioGeometry.h"

namespace qeva {

class GeometricAudioContext;
class MeshPreprocessor;
struct GeometricAudioMaterial;
struct SurfaceMesh;

/// Destroys a geometry on the thread of the updates, when those that may still use it have
/// finished.
class GeometryAsyncDeleter : public ThreadPool::Job {
public:
    GeometryAsyncDeleter(GeometricAudioContext& context, AudioGeometry& geometry)
        : context_(context), geometry_(geometry) {}

    void execute() override;

private:
    GeometricAudioContext& context_;
    AudioGeometry& geometry_;
};

/// A geometry with what the engine keeps of it.
struct GeometricAudioGeometry : AudioGeometry {
    GeometricAudioGeometry(GeometricAudioContext& context, Type type);

    GeometryAsyncDeleter deleter;
    Atomic<int> deletions = 0; ///< 1 from when the deleter is on its way
    uint32_t poolIndex = 0;
};

struct GeometricAudioMesh : GeometricAudioGeometry {
    GeometricAudioMesh(GeometricAudioContext& context, MeshPreprocessor& preprocessor)
        : GeometricAudioGeometry(context, Type::Mesh), preprocessor(preprocessor) {}

    MeshPreprocessor& preprocessor;
    /// Null until an upload or a read has succeeded. Guarded by the pool lock: the preprocessor
    /// replaces it and hands out references to it.
    Shared<SurfaceMesh> surfaceMesh;
};

struct GeometricAudioSphere : GeometricAudioGeometry {
    GeometricAudioSphere(GeometricAudioContext& context, GeometricAudioMaterial& material)
        : GeometricAudioGeometry(context, Type::Sphere), material(&material) {}

    math::Vector4 centre;
    float radius = 0.5f;
    GeometricAudioMaterial* material; ///< never null
};

} // namespace qeva
