#pragma once

#include <string_view>

#include "geometry/SimpleTriangleMesh.h"
#include "math/AffineTransform.h"
#include "qevAudio.h"

namespace qeva {

/// Writes meshes one after the other as Wavefront OBJ text, which any 3D viewer opens. The text is
/// the same in every locale. Everything returns false at the first short write.
class WavefrontObj {
public:
    explicit WavefrontObj(const qevAudioSerializer& to) : to_(to) {}

    bool appendText(std::string_view text);
    /// Its counts as comments, its vertices, and its triangles. Materials aren't written.
    bool appendMesh(const math::SimpleTriangleMesh& mesh,
                    const math::AffineTransform& transform = {});

private:
    /// `format` is what std::to_chars takes after the number.
    template <typename Number, typename... Format>
    bool appendNumber(std::string_view before, Number number, char after, Format... format);

    const qevAudioSerializer& to_;
    uint32_t firstVertex_ = 1; ///< the number of the next mesh's vertex 0
};

} // namespace qeva
