#pragma once

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "qevAudio.h"

/// Materials and meshes for tests, made through the exported functions. They go with their context.
namespace meshes {

using Point = std::array<float, 3>;

/// The same coefficients at every frequency.
inline qevAudioMaterial material(qevAudioPropagationContext context, float absorption,
                                 float scattering = 0.5f, float transmission = 0.0f) {
    qevAudioMaterial made = nullptr;
    EXPECT_EQ(qevAudio_CreateMaterial(context, &made), qevAudioSuccess);
    // Each replaces the default point.
    qevAudio_MaterialSetFrequency(made, qevAudioMaterialProperty_Absorption, 1000, absorption);
    qevAudio_MaterialSetFrequency(made, qevAudioMaterialProperty_Scattering, 1000, scattering);
    qevAudio_MaterialSetFrequency(made, qevAudioMaterialProperty_Transmission, 1000, transmission);
    return made;
}

/// Faces of one material, with three indices each, or four for quads.
struct Faces {
    std::vector<Point> vertices;
    std::vector<uint32_t> indices;
    qevAudioFaceType type = qevAudioFaceType_Triangles;
};

/// The triangles a, b, c and c, d, a.
inline Faces quad(Point a, Point b, Point c, Point d) {
    return {{a, b, c, d}, {0, 1, 2, 3}, qevAudioFaceType_Quads};
}

/// Twelve triangles that face outwards, two for each of the sides −x, +x, −y, +y, −z, +z.
inline Faces box(Point low, Point high) {
    Faces faces{{},
                {0, 4, 6, 2, 1, 3, 7, 5, 0, 1, 5, 4, 2, 6, 7, 3, 0, 2, 3, 1, 4, 5, 7, 6},
                qevAudioFaceType_Quads};
    for (int corner = 0; corner < 8; ++corner)
        faces.vertices.push_back({(corner & 1 ? high : low)[0], (corner & 2 ? high : low)[1],
                                  (corner & 4 ? high : low)[2]});
    return faces;
}

/// Of a `SimpleTriangleMesh`, such as `bumpyRoom` gives.
template <typename Mesh>
Faces facesOf(const Mesh& mesh) {
    Faces faces;
    for (const auto& vertex : mesh.vertices)
        faces.vertices.push_back({vertex[0], vertex[1], vertex[2]});
    for (const auto& triangle : mesh.triangles)
        for (uint32_t index : triangle.elements) faces.indices.push_back(index);
    return faces;
}

/// Calls one of the functions that take a mesh as arrays: `target` before those, `rest` after.
template <typename Function, typename Target, typename... Rest>
qevAudioResult uploadWith(Function function, Target target, const Faces& faces,
                          qevAudioMaterial material, Rest... rest) {
    const size_t corners = faces.type == qevAudioFaceType_Quads ? 4 : 3;
    const qevAudioMeshGroup group{0, faces.indices.size() / corners, faces.type, material};
    return function(target, faces.vertices.data(), 0, faces.vertices.size(), 0,
                    qevAudioScalarType_Float32, faces.indices.data(), 0, faces.indices.size(),
                    qevAudioScalarType_UInt32, &group, 1, rest...);
}

/// Replaces a mesh's content.
inline qevAudioResult upload(qevAudioGeometry mesh, const Faces& faces,
                             qevAudioMaterial material = nullptr,
                             const qevAudioMeshSimplificationParameters* parameters = nullptr) {
    return uploadWith(qevAudio_GeometryUploadMeshArrays, mesh, faces, material, parameters);
}

inline qevAudioGeometry emptyMesh(qevAudioPropagationContext context) {
    qevAudioGeometry made = nullptr;
    EXPECT_EQ(qevAudio_CreateGeometry(context, qevAudioGeometryType_Mesh, &made), qevAudioSuccess);
    return made;
}

inline qevAudioGeometry mesh(qevAudioPropagationContext context, const Faces& faces,
                             qevAudioMaterial material = nullptr) {
    const qevAudioGeometry made = emptyMesh(context);
    EXPECT_EQ(upload(made, faces, material), qevAudioSuccess);
    return made;
}

inline qevAudioGeometry sphere(qevAudioPropagationContext context, Point centre, float radius) {
    qevAudioGeometry made = nullptr;
    EXPECT_EQ(qevAudio_CreateGeometry(context, qevAudioGeometryType_Sphere, &made),
              qevAudioSuccess);
    EXPECT_EQ(qevAudio_GeometryUploadSphere(made, centre[0], centre[1], centre[2], radius),
              qevAudioSuccess);
    return made;
}

/// A new object at the origin of a scene, which carries the geometry.
inline qevAudioObject addObject(qevAudioPropagationContext context, qevAudioScene scene,
                                qevAudioGeometry geometry) {
    qevAudioObject object = nullptr;
    EXPECT_EQ(qevAudio_CreateObject(context, &object, nullptr), qevAudioSuccess);
    EXPECT_EQ(qevAudio_ObjectSetGeometry(object, geometry), qevAudioSuccess);
    EXPECT_EQ(qevAudio_SceneAddObject(scene, object), qevAudioSuccess);
    return object;
}

} // namespace meshes
