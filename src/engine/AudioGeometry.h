#pragma once

#include "math/SIMDScalar.h"
#include "platform/ThreadPool.h"
#include "qevAudio.h"

namespace qeva {

class GeometricAudioContext;

/// Something that sound meets, as the application sets it. It stands in no place of its own:
/// objects, sources and listeners carry it.
struct AudioGeometry {
    enum class Type : uint32_t { Mesh, Sphere };

    static constexpr uint32_t enabledFlag = 0x1;
    /// Its surfaces are sheets: they have no inside that sound travels through.
    static constexpr uint32_t thinFlag = 0x2;

    AudioGeometry(AudioContext& context, Type type) : context(&context), type(type) {}

    AudioContext* context;
    Type type;
    uint32_t flags = enabledFlag | thinFlag;
    void* userData = nullptr;
};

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
    explicit GeometricAudioMesh(GeometricAudioContext& context)
        : GeometricAudioGeometry(context, Type::Mesh) {}
};

struct GeometricAudioSphere : GeometricAudioGeometry {
    explicit GeometricAudioSphere(GeometricAudioContext& context)
        : GeometricAudioGeometry(context, Type::Sphere) {}

    math::Vector4 centre;
    float radius = 0.5f;
    AudioMaterial* material = nullptr;
};

} // namespace qeva
