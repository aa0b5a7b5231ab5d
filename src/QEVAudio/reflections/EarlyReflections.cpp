/*
 * Turns paths into delays and ambisonic gains and mixes the voice's signal into the ring with
 * them. A path keeps its index between refreshes, so previous_[i] and current_[i] are the same
 * reflection and can fade into each other.
 */
#include "QEVAudio/reflections/EarlyReflections.h"

namespace QevHQ {

void EarlyReflections::setPaths(const AcousticPaths& paths, float gain) {
    previous_ = current_;
    current_ = {};
    for (size_t i = 0; i < paths.size(); ++i) {
        const AcousticPathDescription& path = paths[i];
        if (path.gain == 0.0f) continue;
        const QEV::Vector3<float> d = path.position.normalised();
        const float w = gain * path.gain;
        // W, Y to the left, Z up and X in front.
        current_[i] = {path.delay, {w, -w * d.x, w * d.y, w * d.z}};
    }
}

void EarlyReflections::writeAmbisonicAcousticPaths(const float* input, int frames, int fade,
                                                   AmbisonicAcousticPathRingBuffer& ring) const {
    constexpr Gains silence{};
    for (size_t i = 0; i < current_.size(); ++i) {
        const Reflection& now = current_[i];
        // Without a fade both ends are equal, and the ring mixes at steady gains.
        const Reflection& before = fade > 0 ? previous_[i] : now;
        if (now.gains[0] == 0.0f && before.gains[0] == 0.0f) continue;
        if (now.delay == before.delay) {
            ring.fadeMixAcousticPath(input, frames, now.delay, before.gains, now.gains, fade);
        } else {
            // A gain ramp can't move a delay, so the signal goes in twice: fading out at the old
            // place, fading in at the new one.
            ring.fadeMixAcousticPath(input, fade, before.delay, before.gains, silence, fade);
            ring.fadeMixAcousticPath(input, frames, now.delay, silence, now.gains, fade);
        }
    }
}

} // namespace QevHQ
