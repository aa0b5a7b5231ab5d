#pragma once

#include <optional>
#include <ranges>

#include "dsp/BandValues.h"
#include "dsp/ChannelLayout.h"
#include "platform/Shared.h"
#include "qevAudio.h"
#include "scene/GeometrySampler.h"

namespace qeva {

struct InternalDTF;
struct InternalHRTF;

/// A source or a listener as one update saw it. Lengths are in scene units.
struct PropagationTransducer {
    bool isPoint() const { return !shape && radius == 0; }
    math::Vector4 worldCenter() const { return transform.transform(localCenter); }
    /// The point of its sphere, or of the box around its mesh, that is nearest to another; that one
    /// itself if it lies within.
    math::Vector4 nearestPoint(math::Vector4 to) const;

    math::AffineTransform transform;        ///< from its own frame into the scene's
    math::AffineTransform inverseTransform; ///< finite, like the transform
    math::Vector4 velocity;                 ///< for each second

    /// Without a shape it is this sphere, in its own frame; a point at a radius of 0.
    math::Vector4 localCenter;
    float radius = 0;
    std::optional<GeometrySampler> shape;
    /// The square of its gain. With a shape it is 1, and the shape has that factor.
    float weightScale = 1;
    /// Its directivity, or null.
    Shared<const InternalDTF> dtf;

    float maxIRLength = 0; ///< seconds
    /// A source's chance of being joined to a reflected path; a listener's ray factor.
    float indirectProbability = 0;
    float efficiency = 1; ///< its scene entry's

    uint32_t id = 0;    ///< no other of its kind in the context ever has it
    uint32_t flags = 0; ///< qevAudioSourceFlag_* or qevAudioListenerFlag_*
    /// Its index in the `Renderer`.
    uint32_t renderState = ~uint32_t(0);
};

inline math::Vector4 PropagationTransducer::nearestPoint(math::Vector4 to) const {
    const math::Vector4 point = inverseTransform.transform(to);
    if (shape && shape->mesh)
        return transform.transform(max(shape->bounds.min, min(point, shape->bounds.max)));

    const PropagationSphere sphere = shape ? shape->sphere : PropagationSphere{localCenter, radius};
    const math::Vector4 offset = point - sphere.center;
    const float distance = length(offset);
    if (distance <= sphere.radius) return to;
    return transform.transform(sphere.center + offset * (sphere.radius / distance));
}

struct PropagationSource : PropagationTransducer {
    /// The application's handle, to compare and pass on. It may be dead.
    AudioSource* object = nullptr;

    float soundPower = 0;    ///< W
    uint32_t soundCount = 0; ///< changes as long as it sounds
    float rangeMin = 0;
    float rangeMax = 0;
    float maxBurialDepth = 0; ///< metres; see `PropagationScene::liftOntoGround`
    uint32_t attenuationMode = qevAudioSourceAttenuation_Natural;
    qevAudioAttenuationCurve attenuationCurve = nullptr;
};

struct PropagationListener : PropagationTransducer {
    /// The places of its pairs in the scene's `pairs` and `clusters`.
    auto pairIndices() const { return std::views::iota(firstPair, firstPair + pairCount); }
    /// Whether its pairs can be heard by convolution. None are built for loudspeakers.
    bool getsImpulseResponses() const {
        return hrtf || layoutType == ChannelLayout::Type::SphericalHarmonics;
    }

    /// The application's handle, to compare and pass on. It may be dead.
    AudioListener* object = nullptr;

    ChannelLayout::Type layoutType = ChannelLayout::Type::Binaural;
    /// Null unless it is binaural and the sample rate is above 0.
    Shared<const InternalHRTF> hrtf;
    float outputGain = 1;
    bool isHeard = true; ///< else nothing is rendered for it
    /// For its paths' first segments, in seconds: longer in a search for late echoes.
    float maxEchoTime = 0;
    /// Its run of the scene's pairs, which follows those of the listeners before it.
    uint32_t firstPair = 0;
    uint32_t pairCount = 0;
    /// The ray efficiency that the background half has found, if it has traced this listener for as
    /// long as ever: a search has no say in it.
    std::optional<float> measuredEfficiency;
    /// The faintest sound pressure that it hears in each band, in Pa; 0 beyond the last band.
    alignas(16) float threshold[maxBandCount] = {};
};

} // namespace qeva
