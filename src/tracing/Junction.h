#pragma once

#include "math/Exponential.h"
#include "scene/IndirectThreadData.h"
#include "scene/pairs/PropagationPathContribution.h"
#include "tracing/PathWalk.h"

namespace qeva {

/// A pair, as the paths of its listener need it.
struct ConnectionTarget {
    /// If the pair has one member, and that is a point without directivity: where it is, and its
    /// weight is part of `weightScale`.
    math::Vector4 point;
    bool isPlainPoint;

    float probability; ///< of trying a connection; above 0
    float weightScale; ///< makes up for that
    float maxTime;     ///< seconds
    float maxEchoTime; ///< for single reflections
    uint32_t pairIndex;
    const SourcePathCache* cache; ///< of bidirectional paths
};

/// A straight line from a vertex to where its path shall end.
struct Segment {
    math::Vector4 direction;
    float length; ///< scene units
    float metres;
    float cosine; ///< at the vertex
    float delay;  ///< seconds from the listener to its far end
};

/// A vertex of a listener's path, with all that its connections to the pairs have in common. They
/// lie on the side into which the path goes on.
template <size_t B>
class Junction {
public:
    Junction(const PathTracingRequest& request, const PropagationPath<B>& path,
             IndirectThreadData::Buffer& output)
        : request(request),
          path(path),
          output_(output),
          normal_(path.isTransmitted ? -path.normal : path.normal),
          energy_(path.throughput * path.response *
                  (path.isTransmitted ? 1.0f : std::numbers::inv_pi_v<float>)) {
        path.startRay(ray_, request.rayOffset);
    }

    math::Vector4 position() const { return ray_.origin; }

    /// False when the point isn't on this side of the surface.
    bool aimAt(math::Vector4 point, Segment& segment) const {
        const math::Vector4 offset = point - position();
        const float height = dot3(normal_, offset);
        if (!(height > 0.0f)) return false;
        const float length = math::length(offset), inverseLength = 1.0f / length;
        const float metres = length * request.scene->unitScale;
        segment = {offset * inverseLength, length, metres, height * inverseLength,
                   path.time + metres * path.medium->inverseSpeed};
        return true;
    }

    /// Too late to end at a source of the pair.
    bool isLate(const ConnectionTarget& target, const Segment& segment) const {
        return segment.delay > (path.bounceCount == 1 ? target.maxEchoTime : target.maxTime);
    }

    /// Casts the shadow ray, which is most of what a connection costs.
    bool isBlocked(const Segment& segment, float skippedAtEnd = 0.0f) {
        ray_.direction = segment.direction;
        ray_.tMax = segment.length - skippedAtEnd;
        return request.scene->traceAnyHit(ray_);
    }
    /// A source isn't hidden by the wall that it lies on.
    bool isSourceHidden(const Segment& segment) {
        return isBlocked(segment, 2.0f * request.rayOffset);
    }

    /// The density with which the path itself would have gone on along the segment.
    float forwardDensity(const Segment& segment) const {
        return path.isTransmitted ? 1.0f : path.diffuseDensity() * segment.cosine;
    }

    /// Completes the path. `factor` is what the far end, the distance and the weights make of the
    /// energy that leaves the vertex.
    void emit(const ConnectionTarget& target, const Segment& segment, const BandValues<B>& factor,
              float delay, uint32_t key) {
        const BandValues<B> remaining =
            math::exponential(path.logAttenuation + path.medium->attenuation * segment.metres);
        // In this order the minimum turns NaN into the cap.
        output_.add(
            PropagationPathContribution<B>{min(energy_ * factor * remaining, path.energyCap),
                                           path.firstDirection, delay, target.pairIndex, key});
    }

    const PathTracingRequest& request;
    const PropagationPath<B>& path;

private:
    IndirectThreadData::Buffer& output_;
    const math::Vector4 normal_;
    const BandValues<B> energy_;
    math::GeometryRay ray_;
};

/// The share that one way of finding a path of so many reflections has in it, after the balance
/// heuristic. `others` is the sum of the other ways' densities over its own; `cacheDepth` is how
/// many vertices a source's path can have. With the factor π, rooms come out within 1 dB of what
/// listener paths alone give.
inline float misWeight(float others, uint32_t reflections, uint32_t cacheDepth) {
    const float count = float(reflections), ways = float(std::min(reflections, cacheDepth) + 1);
    return std::numbers::pi_v<float> * count / ((count + others) * ways);
}

} // namespace qeva
