#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "math/SIMDArray.h"
#include "platform/PODArray.h"

namespace qeva {

/// Where a path from a source met a surface. Listener paths are joined to it by a reflection.
template <size_t B>
struct PropagationPathVertex {
    math::Vector4 position; ///< just off the surface, on the side that the path came from
    math::Vector4 normal;   ///< towards that side
    /// What arrived, times the surface's Lambertian response: its reflectance ÷ π.
    math::SIMDArray<float, B> energy;
    float time;   ///< seconds since the source
    uint32_t key; ///< of the path up to here
    /// The path's multiple-importance-sampling terms on arrival, see `PropagationPath`.
    float misAccum;
    float misStep;
    float arrivalCosine;
    /// The density with which the surface reflects into a direction, over that direction's cosine.
    float diffuseDensity;
};

/// For bidirectional path tracing: the paths that one update has traced from the sources of a pair.
/// Every path has room for the same number of vertices, so that any of them is found at once, and
/// threads can fill different paths at the same time.
class SourcePathCache {
public:
    /// Makes the paths empty. Memory is kept, and only ever grows.
    template <size_t B>
    void reset(uint32_t pathCount, uint32_t vertexCapacity) {
        vertexCapacity_ = vertexCapacity;
        vertexCounts_.resize(pathCount);
        std::fill_n(vertexCounts_.data(), pathCount, 0u);
        vertices_.resize(size_t(pathCount) * vertexCapacity * sizeof(PropagationPathVertex<B>));
    }

    uint32_t pathCount() const { return vertexCounts_.size(); }
    uint32_t vertexCapacity() const { return vertexCapacity_; }

    uint32_t& vertexCount(uint32_t path) { return vertexCounts_[path]; }
    uint32_t vertexCount(uint32_t path) const { return vertexCounts_[path]; }

    /// In the order of travel. B is that of the last reset.
    template <size_t B>
    PropagationPathVertex<B>* vertices(uint32_t path) {
        return reinterpret_cast<PropagationPathVertex<B>*>(vertices_.data()) +
               size_t(path) * vertexCapacity_;
    }
    template <size_t B>
    const PropagationPathVertex<B>* vertices(uint32_t path) const {
        return const_cast<SourcePathCache*>(this)->vertices<B>(path);
    }

private:
    PODArray<uint32_t, 1, uint32_t> vertexCounts_;
    PODArray<std::byte, 1, size_t, AlignedAllocator<64>> vertices_;
    uint32_t vertexCapacity_ = 0;
};

} // namespace qeva
