/*
 * Creates geometries, fills them with a sphere or a mesh, and moves mesh data to and from
 * serializers and files. The context makes and destroys the objects, while a mesh's own
 * `preprocessor` does the uploading, reading and writing. Mesh functions pass the handle through
 * `asMesh`, so null and spheres end in the same InvalidParam, and a failure of the preprocessor
 * becomes OperationFailed. The file functions open a stream and hand it to the matching serializer
 * function or to `writeObjData`.
 */
#include <cstring>

#include "api/scenes/Accessors.h"
#include "api/scenes/Files.h"
#include "engine/AudioContext.h"
#include "engine/MeshPreprocessor.h"

using namespace qeva;
using namespace qeva::api;

namespace {

/// Null for anything else.
GeometricAudioMesh* asMesh(AudioGeometry* geometry) {
    // The type tag is what makes the static_cast below valid; a null handle is sorted out before
    // the tag is read.
    const bool isMesh = geometry && geometry->type == AudioGeometry::Type::Mesh;
    return isMesh ? static_cast<GeometricAudioMesh*>(geometry) : nullptr;
}

qevAudioResult toResult(bool succeeded) {
    return succeeded ? qevAudioSuccess : qevAudioError_OperationFailed;
}

// The caller must have made sure that the geometry is a mesh, since the result of `asMesh` is
// dereferenced untested. The signature is that of a `Transfer`, so that `writeFile` can take it.
qevAudioResult writeObjData(AudioGeometry* geometry, const qevAudioSerializer* serializer) {
    const GeometricAudioMesh& mesh = *asMesh(geometry);
    return toResult(mesh.preprocessor.writeObj(mesh, *serializer));
}

} // namespace

qevAudioResult qevAudio_CreateGeometry(qevAudioPropagationContext context, uint32_t type,
                                       qevAudioGeometry* geometry) {
    // Relies on the sphere having the highest type number, and on `AudioGeometry::Type` using the
    // same numbers as the interface, since the value is cast as it is. A new type after the sphere
    // needs a new limit here.
    if (!context || !geometry || type > qevAudioGeometryType_Sphere)
        return qevAudioError_InvalidParam;
    return deliver(context->createGeometry(AudioGeometry::Type(type)), geometry);
}

qevAudioResult qevAudio_DestroyGeometry(qevAudioGeometry geometry) {
    if (!geometry) return qevAudioError_InvalidParam;
    // A geometry is destroyed by the context it belongs to, so one without a context can't be
    // destroyed here.
    if (!geometry->context) return qevAudioError_Unknown;
    geometry->context->destroyGeometry(geometry);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GeometrySetFlag(qevAudioGeometry geometry, uint32_t flag, bool enable) {
    return setFlag(geometry, flag, enable);
}
qevAudioResult qevAudio_GeometrySetFlags(qevAudioGeometry geometry, uint32_t flags) {
    return setField(geometry, &AudioGeometry::flags, flags);
}
qevAudioResult qevAudio_GeometryGetFlags(qevAudioGeometry geometry, uint32_t* flags) {
    return getField(geometry, &AudioGeometry::flags, flags);
}

qevAudioResult qevAudio_GeometrySetUserData(qevAudioGeometry geometry, void* userData) {
    return setField(geometry, &AudioGeometry::userData, userData);
}
qevAudioResult qevAudio_GeometryGetUserData(qevAudioGeometry geometry, void** userData) {
    return getField(geometry, &AudioGeometry::userData, userData);
}

qevAudioResult qevAudio_GeometryUploadSphere(qevAudioGeometry geometry, float x, float y, float z,
                                             float radius) {
    const float centre[] = {x, y, z};
    // The type is tested before the cast, and the numbers before either field is written, so a
    // refused call leaves the old sphere whole.
    if (!geometry || geometry->type != AudioGeometry::Type::Sphere || !isFinite(centre) ||
        !std::isfinite(radius))
        return qevAudioError_InvalidParam;
    auto& sphere = static_cast<GeometricAudioSphere&>(*geometry);
    sphere.centre = toVector(centre);
    sphere.radius = radius;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GeometryInitializeMeshSimplificationParameters(
    qevAudioMeshSimplificationParameters* parameters) {
    if (!parameters) return qevAudioError_InvalidParam;
    // Zeroed flags leave simplification off until the application sets its bit. The two numbers
    // below are then ready for use.
    std::memset(parameters, 0, sizeof(*parameters));
    parameters->unitScale = 1.0f;
    parameters->maxError = 0.1f;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GeometryUploadMesh(qevAudioGeometry geometry, const qevAudioMesh* input,
                                           const qevAudioMeshSimplificationParameters* parameters) {
    GeometricAudioMesh* mesh = asMesh(geometry);
    if (!mesh || !input) return qevAudioError_InvalidParam;
    // The numbers are tested only when simplification is asked for: a NaN in `maxError` is no
    // reason to refuse a mesh while the flag is off. Null parameters are allowed and passed on.
    if (parameters && parameters->flags & qevAudioMeshSimplificationFlag_Simplify &&
        !(std::isfinite(parameters->unitScale) && std::isfinite(parameters->maxError)))
        return qevAudioError_InvalidParam;
    return toResult(mesh->preprocessor.preprocess(*mesh, *input, parameters));
}

qevAudioResult qevAudio_GeometryUploadMeshArrays(
    qevAudioGeometry geometry, const void* vertexData, uint64_t vertexByteOffset,
    uint64_t vertexCount, uint64_t vertexStride, qevAudioScalarType vertexType,
    const void* indexData, uint64_t indexByteOffset, uint64_t indexCount,
    qevAudioScalarType indexType, const qevAudioMeshGroup* groups, uint64_t groupCount,
    const qevAudioMeshSimplificationParameters* parameters) {
    // The members are filled by position, so this list must follow their order in `qevAudioMesh`.
    // Null handles and bad parameters are left to the function called below.
    const qevAudioMesh input{vertexData, vertexByteOffset, vertexCount,     vertexStride,
                             vertexType, indexData,        indexByteOffset, indexCount,
                             indexType,  groups,           groupCount};
    return qevAudio_GeometryUploadMesh(geometry, &input, parameters);
}

qevAudioResult qevAudio_GeometryWriteMeshData(qevAudioGeometry geometry,
                                              const qevAudioSerializer* serializer) {
    const GeometricAudioMesh* mesh = asMesh(geometry);
    // Only the callback that is needed is tested, so a serializer for writing may leave `read`
    // null. Reading does the reverse.
    if (!mesh || !serializer || !serializer->write) return qevAudioError_InvalidParam;
    return toResult(mesh->preprocessor.write(*mesh, *serializer));
}

qevAudioResult qevAudio_GeometryReadMeshData(qevAudioGeometry geometry,
                                             const qevAudioSerializer* serializer) {
    GeometricAudioMesh* mesh = asMesh(geometry);
    if (!mesh || !serializer || !serializer->read) return qevAudioError_InvalidParam;
    return toResult(mesh->preprocessor.read(*mesh, *serializer));
}

qevAudioResult qevAudio_GeometryReadMeshFile(qevAudioGeometry geometry, const char* path) {
    // Here a sphere is refused after the file has been opened, which changes nothing in a file
    // opened for reading.
    return readFile(geometry, path, qevAudio_GeometryReadMeshData);
}

// Opening a file empties it, so these two refuse a sphere first.
qevAudioResult qevAudio_GeometryWriteMeshFile(qevAudioGeometry geometry, const char* path) {
    if (!asMesh(geometry)) return qevAudioError_InvalidParam;
    // The last argument replaces even a success when closing fails, so a file cut short is
    // reported in the same way as a failed write.
    return writeFile(geometry, path, qevAudio_GeometryWriteMeshData, qevAudioError_OperationFailed);
}

qevAudioResult qevAudio_GeometryWriteMeshFileObj(qevAudioGeometry geometry, const char* path) {
    // This test is also what `writeObjData` relies on.
    if (!asMesh(geometry)) return qevAudioError_InvalidParam;
    return writeFile(geometry, path, writeObjData, qevAudioError_OperationFailed);
}
