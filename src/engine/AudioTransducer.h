#pragma once

#include <atomic>

#include "dsp/ChannelLayout.h"
#include "math/AffineTransform.h"
#include "qevAudio.h"

namespace qeva {

/// What sources and listeners have in common: a place where sound starts or arrives. It is a
/// sphere, or has the shape of its geometry.
///
/// The exported functions set the fields; an update reads them.
struct AudioTransducer {
    AudioTransducer(AudioContext& context, const qevAudioTransducerConfiguration& configuration)
        : context(&context),
          flags(configuration.flags),
          layout(ChannelLayout::Type(configuration.channelLayout), configuration.channelCount) {}

    AudioContext* context;
    void* userData = nullptr;
    std::atomic<uint32_t> flags; ///< the audio thread reads them too
    ChannelLayout layout;

    math::AffineTransform transform;
    math::Vector4 centre;   ///< of the sphere, in the transducer's own frame
    math::Vector4 velocity; ///< scene units per second
    float radius = 0.0f;    ///< scene units
    AudioGeometry* geometry = nullptr;

    float gain = 1.0f;
    float maxIRLength = 10.0f; ///< seconds
    HRTF* directivity = nullptr;

    /// Numbers that the application may keep here.
    float spare1 = 100.0f;
    float spare2 = 1.0f;
};

} // namespace qeva
