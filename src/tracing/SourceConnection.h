#pragma once

#include "tracing/Junction.h"

/// Next-event estimation: a vertex of a listener's path is joined to a point on a source.
namespace qeva {

/// Of a point source. Beside the direct sound, it makes all reflected energy a quarter of what
/// physics gives; spheres and shapes come to the same, being seen from one side.
constexpr float pointSourceWeight = 0.25f;

/// The bidirectional weight of a connection. `viaSource` is the density, over the connection's
/// own, of a source's path starting along it, and `viaListener` that of the listener's path hitting
/// the source.
template <size_t B>
float sourceConnectionWeight(const PropagationPath<B>& path, const ConnectionTarget& target,
                             float viaSource, float viaListener) {
    // There is no other way to find a single reflection.
    if (path.bounceCount == 1) return 1.0f;
    return misWeight(viaListener + path.misSum() * viaSource, path.bounceCount,
                     target.cache->vertexCapacity());
}

/// `directional` is the source, if it has a directivity.
template <size_t B, bool Bidirectional>
void connectToPoint(Junction<B>& junction, const ConnectionTarget& target, math::Vector4 point,
                    float weightScale, const PropagationSource* directional) {
    Segment segment;
    if (!junction.aimAt(point, segment) || junction.isLate(target, segment)) return;
    if (junction.isSourceHidden(segment)) return;

    const float spreading = segment.cosine / (segment.metres * segment.metres);
    float weight = pointSourceWeight * weightScale * spreading;
    if constexpr (Bidirectional) {
        constexpr float emissionDensity = 0.25f * std::numbers::inv_pi_v<float>;
        weight *= sourceConnectionWeight(junction.path, target, spreading * emissionDensity, 0.0f);
    }
    BandValues<B> factor = weight;
    if (directional) factor *= directivityGain<B>(*directional, -segment.direction);
    junction.emit(target, segment, factor, segment.delay, junction.path.key);
}

/// To a source that is a sphere or has a shape.
template <size_t B, bool Bidirectional>
void connectToSurface(Junction<B>& junction, const ConnectionTarget& target,
                      const PropagationSource& source, math::RandomFloats& random) {
    const math::Vector4 localVertex = source.inverseTransform.transform(junction.position());
    const VisiblePoint drawn = sampleFromPointLocal(source, localVertex, random);
    if (!(drawn.solidAngleDensity > 0.0f)) return;
    Segment segment;
    if (!junction.aimAt(source.transform.transform(drawn.position), segment)) return;
    if (junction.isLate(target, segment) || junction.isSourceHidden(segment)) return;

    // The sample's weight is for each unit of area in the source's own frame.
    const math::Vector4 localOffset = drawn.position - localVertex;
    const float localPerSquareMetre =
        dot3(localOffset, localOffset) / (segment.metres * segment.metres);
    const float inverseDensity = localPerSquareMetre / drawn.solidAngleDensity;
    float weight =
        drawn.weight * source.weightScale * target.weightScale * segment.cosine * inverseDensity;
    if constexpr (Bidirectional) {
        const math::Vector4 normal = normalize(source.transform.basis.transform(drawn.normal));
        const float sourceCosine = std::abs(dot3(normal, segment.direction));
        // Both of these are by solid angle, which has neither unit nor scale.
        const bool hasArea = source.shape ? source.shape->area > 0.0f : !drawn.isPointLike;
        const float viaListener = junction.forwardDensity(segment) *
                                  (hasArea ? 1.0f / drawn.solidAngleDensity : inverseDensity);
        weight *= sourceConnectionWeight(
            junction.path, target,
            segment.cosine * drawn.areaDensity * inverseDensity / sourceCosine, viaListener);
    }
    junction.emit(target, segment, directivityGain<B>(source, -segment.direction) * weight,
                  segment.delay, junction.path.key);
}

/// To one of the pair's members, which stands for all.
template <size_t B, bool Bidirectional>
void connectToSource(Junction<B>& junction, const ConnectionTarget& target,
                     math::RandomFloats& random) {
    math::Vector4 point = target.point;
    float weightScale = target.weightScale;
    const PropagationSource* directional = nullptr;
    if (!target.isPlainPoint) {
        const PropagationScene& scene = *junction.request.scene;
        const PropagationSource& source =
            scene.drawMember(scene.clusters[target.pairIndex], random);
        if (!source.isPoint())
            return connectToSurface<B, Bidirectional>(junction, target, source, random);
        point = source.worldCenter();
        weightScale *= source.weightScale;
        if (source.dtf) directional = &source;
    }
    connectToPoint<B, Bidirectional>(junction, target, point, weightScale, directional);
}

} // namespace qeva
