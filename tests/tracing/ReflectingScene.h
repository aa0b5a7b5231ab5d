#pragma once

#include <numbers>

#include "engine/TestScene.h"
#include "scene/pairs/PropagationPair.h"

/// A scene for reflected sound that can be worked out on paper: ideal air, and nothing that is cut
/// off or adapted.
struct ReflectingScene : TestScene {
    using PerBand = std::vector<float>; ///< the last value goes on for the bands above

    explicit ReflectingScene(bool bidirectional, uint64_t bands = 4,
                             const qevAudioSceneConfiguration* rays = nullptr)
        : TestScene(repeatable(bands), rays) {
        setFlag(qevAudioContextFlag_AdaptiveIRLength | qevAudioContextFlag_ThresholdIRs, false);
        setFlag(qevAudioContextFlag_BidirectionalPaths, bidirectional);
        useIdealAir();
    }

    void setPaths(float fromListener, float fromSource = 100) {
        setProperty(qevAudioContextProperty_ListenerRayCount, fromListener);
        setProperty(qevAudioContextProperty_SourceRayCount, fromSource);
    }

    qevAudioMaterial material(const PerBand& reflectance, const PerBand& transmission = {0}) {
        const qevAudioMaterial made = meshes::material(context, 0);
        const qeva::FrequencyBands& bands = syncCopy().bands;
        for (size_t band = 0; band < bands.size(); ++band) {
            const auto of = [&](const PerBand& all) { return all[std::min(band, all.size() - 1)]; };
            const float low = band ? bands[band - 1].upperEdge + 0.01f : 1;
            const float high = bands[band].upperEdge;
            // The material begins with a point at 1 kHz.
            for (float hertz : {low, std::clamp(1000.0f, low, high), high}) {
                qevAudio_MaterialSetFrequency(made, qevAudioMaterialProperty_Absorption, hertz,
                                              1 - of(reflectance));
                qevAudio_MaterialSetFrequency(made, qevAudioMaterialProperty_Transmission, hertz,
                                              of(transmission));
            }
        }
        return made;
    }

    /// Of radius 2 around the origin. From its centre all paths bring the same.
    void addRoundRoom(float reflectance) {
        const qevAudioGeometry sphere = meshes::sphere(context, {0, 0, 0}, 2);
        static_cast<qeva::GeometricAudioSphere*>(sphere)->material =
            static_cast<qeva::GeometricAudioMaterial*>(material({reflectance}));
        addObject(sphere);
    }

    qeva::PropagationPair& pair(uint32_t index = 0) { return *asyncCopy().pairs[index]; }

    /// Of a pair's histogram and early reflections together.
    double energy(size_t band = 0, uint32_t pairIndex = 0) {
        const qeva::PropagationPair& of = pair(pairIndex);
        double total = 0;
        for (size_t bin = 0; bin < of.binnedIR.binCount; ++bin)
            total += of.binnedIR.bins[bin * of.binnedIR.sampleFloats + band];
        for (const auto& [key, entry] : of.earlyIR.entries) total += of.earlyIR.sample(entry)[band];
        return total;
    }
};

/// About y, then moved.
inline qeva::math::AffineTransform turnedBy30Degrees(qeva::math::Vector4 translation) {
    const float cosine = std::sqrt(0.75f);
    return {{{cosine, 0, -0.5f}, {0, 1, 0}, {0.5f, 0, cosine}}, translation};
}

inline qeva::math::AffineTransform::Basis scaledBy(float x, float y, float z) {
    return {{x, 0, 0}, {0, y, 0}, {0, 0, z}};
}
