/*
 * Formats each number in a small stack buffer and passes it on to the serializer at once, so no
 * mesh is ever held as text. One object has to write all meshes of a file, because it carries the
 * vertex numbering from one to the next.
 */
#include "geometry/WavefrontObj.h"

#include <charconv>

#include "platform/Serializer.h"

namespace qeva {

bool WavefrontObj::appendText(std::string_view text) {
    return writeBytes(to_, text.data(), text.size());
}

template <typename Number, typename... Format>
bool WavefrontObj::appendNumber(std::string_view before, Number number, char after,
                                Format... format) {
    // For -FLT_MAX that is a sign, 39 digits, a point and 6 decimals. The last char is kept free
    // for `after`.
    char text[64]; // the longest float takes 47
    char* end = std::to_chars(text, std::end(text) - 1, number, format...).ptr;
    *end++ = after;
    return appendText(before) && appendText({text, end});
}

bool WavefrontObj::appendMesh(const math::SimpleTriangleMesh& mesh,
                              const math::AffineTransform& transform) {
    if (!appendNumber("# Vertex Count: ", mesh.vertices.size(), '\n') ||
        !appendNumber("# Triangle Count: ", mesh.triangles.size(), '\n'))
        return false;

    for (const math::Vector4& vertex : mesh.vertices) {
        const math::Vector4 placed = transform.transform(vertex);
        for (size_t axis = 0; axis < 3; ++axis)
            if (!appendNumber(axis ? "" : "v ", placed[axis], ' ', std::chars_format::fixed, 6))
                return false;
        if (!appendText("\n")) return false;
    }
    for (const math::Vector<uint32_t, 3>& triangle : mesh.triangles) {
        for (size_t corner = 0; corner < 3; ++corner)
            if (!appendNumber(corner ? "" : "f ", int32_t(firstVertex_ + triangle[corner]), ' '))
                return false;
        if (!appendText("\n")) return false;
    }
    // OBJ numbers vertices from 1 through the whole file: after a first mesh of 8 vertices, the
    // next one's vertex 0 is number 9.
    firstVertex_ += mesh.vertices.size();
    return true;
}

} // namespace qeva
