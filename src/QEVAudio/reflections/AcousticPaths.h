#pragma once

#include "QEVAudio/QEVAudio_DistanceAttenuation.h"
#include "QEVAudio/QEVAudio_HRTFContext.h"

#include <array>
#include <cstdint>

namespace QevHQ {

/// An early reflection: a sound's way to the listener by one or two walls. It seems to come from an
/// image source, the source's mirror image in those walls.
struct AcousticPathDescription {
    QEV::Vector3<float> position; ///< Of the image, from the listener, in world axes.
    float gain = 0.0f;            ///< Negative after one wall. 0 where there is no such path.
    int delay = 0;                ///< In samples.
};

/// The six paths by way of one wall, each followed by those that go on to a second. A path keeps
/// its place in the list from one refresh to the next.
using AcousticPaths = std::array<AcousticPathDescription, 24>;

/// What the reflections of one source depend on.
struct ReflectionConfig {
    HRTFContext& context;
    DistanceAttenuation attenuation = {};
    float gain = 1.0f;

    /// Where the source faces, in world axes. Null when it sounds the same from all sides.
    const QEV::Vector3<float>* directivityForward = nullptr;

    /// Delays count from the moment when the sound leaves the source, not from when it arrives.
    bool timeOfArrival = false;

    /// The same seed gives the same uneven walls.
    uint32_t jitterSeed = 1;
};

/// Finds the reflections in the context's room, by the image-source method. Outside of it there are
/// none. `source` is the source's place from the listener, in world axes.
AcousticPaths findReflections(QEV::Vector3<float> source, const ReflectionConfig& config);

} // namespace QevHQ
