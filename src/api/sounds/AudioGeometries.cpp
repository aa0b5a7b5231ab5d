/*
 * Checks the arguments of the application's geometry and material calls and passes them to the
 * propagation engine. A geometry pairs an object, which carries the transform, with a mesh, which
 * carries the shape, and calls go to one or the other. Its owner leads back to the context whose
 * mutex guards the object. Materials are bare engine handles, so apart from creation their calls
 * need no context.
 */
#include "api/sounds/SoundCall.h"
#include "geometry/MeshDecoding.h"

// The application's geometry and materials, in the scene of a context. These work before it is
// initialised.
//
// Updates read the scene's list of objects and their transforms on the audio thread, so those are
// changed under the context's mutex. Meshes take long to build and need none: the engine swaps
// finished ones in by itself, and has its own lock for materials.

namespace {

/// False for NaN, too.
bool isFrequency(float hertz) { return hertz >= 0.0f && hertz <= 24000.0f; }

} // namespace

// Geometries

qevAudioResult qevAudio_CreateAudioGeometry(qevAudioContext_* context,
                                            qevAudioAudioGeometry** geometry) {
    if (!context || !geometry) return REFUSE("Invalid parameter");
    // The lock is taken inside the lambda, so it is released again by the time build gets the
    // result.
    return build(__func__, "An error occured during geometry creation", [&] {
        const std::lock_guard lock(context->mutex);
        const qevAudioResult result = context->traced.addGeometry(*context, geometry);
        // Runs whether or not the geometry was added, and still under the lock, so the purpose
        // fits what the scene now holds.
        context->updateTracedPurpose();
        return result;
    });
}

qevAudioResult qevAudio_DestroyAudioGeometry(qevAudioAudioGeometry* geometry) {
    if (!geometry) return REFUSE("Invalid parameter");
    // Fetched before the removal, as the geometry can't be relied on afterwards while the guard
    // still has to unlock this context's mutex.
    qevAudioContext_& context = *geometry->owner;
    const std::lock_guard lock(context.mutex);
    context.traced.removeGeometry(*geometry);
    // Has to follow the removal, so that the purpose no longer counts this geometry.
    context.updateTracedPurpose();
    return qevAudioSuccess;
}

// The 16 in the parameter is not enforced: C++ passes a plain pointer, so the caller has to
// provide all sixteen floats.
qevAudioResult qevAudio_AudioGeometrySetTransform(qevAudioAudioGeometry* geometry,
                                                  const float transform[16]) {
    if (!geometry || !transform) return REFUSE("Invalid parameter");
    const std::lock_guard lock(geometry->owner->mutex);
    return qevAudio_ObjectSetTransform(geometry->object, transform);
}

qevAudioResult qevAudio_AudioGeometryGetTransform(qevAudioAudioGeometry* geometry,
                                                  float transform[16]) {
    if (!geometry || !transform) return REFUSE("Invalid parameter");
    // Reading takes the lock too, so that a transform being set by another thread is not seen half
    // written.
    const std::lock_guard lock(geometry->owner->mutex);
    return qevAudio_ObjectGetTransform(geometry->object, transform);
}

// Meshes

qevAudioResult qevAudio_AudioGeometryUploadMesh(qevAudioAudioGeometry* geometry,
                                                const qevAudioMesh* mesh) {
    // No lock here, so a long build does not hold up the audio thread.
    if (!geometry || !mesh) return REFUSE("Invalid parameter");
    return qevAudio_GeometryUploadMesh(geometry->mesh, mesh, nullptr);
}

// The same upload as qevAudio_AudioGeometryUploadMesh for callers with loose arrays, with a check
// of the arrays before the engine sees them.
qevAudioResult qevAudio_AudioGeometryUploadMeshArrays(
    qevAudioAudioGeometry* geometry, const void* vertexData, uint64_t vertexByteOffset,
    uint64_t vertexCount, uint64_t vertexStride, qevAudioScalarType vertexType,
    const void* indexData, uint64_t indexByteOffset, uint64_t indexCount,
    qevAudioScalarType indexType, const qevAudioMeshGroup* groups, uint64_t groupCount) {
    // Filled by position, so the order has to match the fields of qevAudioMesh. Many neighbours
    // share a type, and swapping two of them would still compile. Only pointers and numbers are
    // copied, which is why this can come before the checks.
    const qevAudioMesh mesh{vertexData, vertexByteOffset, vertexCount,     vertexStride,
                            vertexType, indexData,        indexByteOffset, indexCount,
                            indexType,  groups,           groupCount};
    if (!geometry || !qeva::hasItsArrays(mesh)) return REFUSE("Invalid parameter");
    // The description is a local variable, so the engine may use this pointer only during the
    // call.
    return qevAudio_GeometryUploadMesh(geometry->mesh, &mesh, nullptr);
}

qevAudioResult qevAudio_AudioGeometryWriteMeshData(qevAudioAudioGeometry* geometry,
                                                   const qevAudioSerializer* serializer) {
    // Only the geometry is checked, because it is dereferenced here. The serializer goes on to the
    // engine as it came.
    if (!geometry) return REFUSE("Invalid parameter");
    return qevAudio_GeometryWriteMeshData(geometry->mesh, serializer);
}

qevAudioResult qevAudio_AudioGeometryReadMeshData(qevAudioAudioGeometry* geometry,
                                                  const qevAudioSerializer* serializer) {
    if (!geometry) return REFUSE("Invalid parameter");
    return qevAudio_GeometryReadMeshData(geometry->mesh, serializer);
}

qevAudioResult qevAudio_AudioGeometryWriteMeshFile(qevAudioAudioGeometry* geometry,
                                                   const char* path) {
    // The path is tested here as well, so the engine gets a non-null string, though not
    // necessarily a usable one.
    if (!geometry || !path) return REFUSE("Invalid parameter");
    return qevAudio_GeometryWriteMeshFile(geometry->mesh, path);
}

qevAudioResult qevAudio_AudioGeometryReadMeshFile(qevAudioAudioGeometry* geometry,
                                                  const char* path) {
    if (!geometry || !path) return REFUSE("Invalid parameter");
    return qevAudio_GeometryReadMeshFile(geometry->mesh, path);
}

qevAudioResult qevAudio_AudioGeometryWriteMeshFileObj(qevAudioAudioGeometry* geometry,
                                                      const char* path) {
    if (!geometry || !path) return REFUSE("Invalid parameter");
    return qevAudio_GeometryWriteMeshFileObj(geometry->mesh, path);
}

// Materials

qevAudioResult qevAudio_CreateAudioMaterial(qevAudioContext_* context, qevAudioMaterial* material) {
    if (!context || !material) return REFUSE("Invalid parameter");
    // Made in the engine's context and not in its scene, so the scene's list of objects stays as
    // it is and the mutex isn't needed.
    return qevAudio_CreateMaterial(context->traced.context, material);
}

// Takes the handle by value, so the caller's own copy is not cleared and must not be used again.
qevAudioResult qevAudio_DestroyAudioMaterial(qevAudioMaterial material) {
    if (!material) return REFUSE("Invalid parameter");
    return qevAudio_DestroyMaterial(material);
}

qevAudioResult qevAudio_AudioMaterialSetFrequency(qevAudioMaterial material, uint32_t property,
                                                  float frequency, float value) {
    // Written as a negation so that NaN is refused with everything outside 0 to 1. Both ends are
    // allowed, and so is a frequency of exactly 24000, while 24001 is refused. The property goes
    // to the engine unchecked.
    if (!material || !isFrequency(frequency) || !(value >= 0.0f && value <= 1.0f))
        return REFUSE("Invalid parameter");
    return qevAudio_MaterialSetFrequency(material, property, frequency, value);
}

qevAudioResult qevAudio_AudioMaterialGetFrequency(qevAudioMaterial material, uint32_t property,
                                                  float frequency, float* value) {
    // Here value is an output, so only its pointer is tested. The frequency obeys the same limits
    // as in the setter.
    if (!material || !value || !isFrequency(frequency)) return REFUSE("Invalid parameter");
    return qevAudio_MaterialGetFrequency(material, property, frequency, value);
}

// Resets the one property named and not the whole material.
qevAudioResult qevAudio_AudioMaterialReset(qevAudioMaterial material, uint32_t property) {
    if (!material) return REFUSE("Invalid parameter");
    return qevAudio_MaterialReset(material, property);
}
