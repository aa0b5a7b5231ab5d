#pragma once

#include "QEVAudio/reflections/AcousticPaths.h"
#include "QEVAudio/reflections/AmbisonicAcousticPathRingBuffer.h"

namespace QevHQ {

/// The early reflections of one voice, on their way to the ring. They follow the source from
/// refresh to refresh: each fades from its old delay and gain to the new ones.
class EarlyReflections {
public:
    /// All paths get one more gain.
    void setPaths(const AcousticPaths& paths, float gain);

    /// Adds the reflections of a block to the ring. In the block that follows setPaths, `fade` says
    /// how many samples the fade from the paths before takes.
    void writeAmbisonicAcousticPaths(const float* input, int frames, int fade,
                                     AmbisonicAcousticPathRingBuffer& ring) const;

    void reset() { *this = {}; }

private:
    using Gains = AmbisonicAcousticPathRingBuffer::Gains;

    /// A path as the ring takes it.
    struct Reflection {
        int delay = 0;
        Gains gains{};
    };
    using Reflections = std::array<Reflection, std::tuple_size_v<AcousticPaths>>;

    Reflections current_{};
    Reflections previous_{};
};

} // namespace QevHQ
