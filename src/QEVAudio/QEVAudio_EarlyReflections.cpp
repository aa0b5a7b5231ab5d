/*
 * Holds the latest two sets of reflections as ambisonic gains and mixes input into a ring buffer
 * along each path, fading from the older set to the newer. Slots are matched by index, so a path
 * should keep its index from one update to the next.
 */
#include "QEVAudio/QEVAudio_EarlyReflections.h"

namespace QevHQ {

void EarlyReflections::setPaths(const AcousticPaths& paths) {
    previous_ = current_;
    current_ = {};
    for (size_t i = 0; i < paths.size(); ++i) {
        const AcousticPathDescription& path = paths[i];
        if (path.gain == 0.0f) continue;
        const QEV::Vector3<float> d = path.position.normalised();
        // W, Y to the left, Z up and X in front.
        current_[i] = {path.delay, {path.gain, -path.gain * d.x, path.gain * d.y, path.gain * d.z}};
    }
}

void EarlyReflections::writeAmbisonicAcousticPaths(const float* input, int frames, float gain,
                                                   int fade,
                                                   AmbisonicAcousticPathRingBuffer& ring) const {
    constexpr Gains silence{};
    const auto scaled = [gain](Gains gains) {
        for (float& channel : gains) channel *= gain;
        return gains;
    };
    for (size_t i = 0; i < current_.size(); ++i) {
        const Reflection& now = current_[i];
        // Without a fade the old state equals the new, which also rules out the branch for changed
        // delays. Nothing is advanced here: a second call with a fade before the next setPaths
        // repeats the same transition.
        const Reflection& before = fade > 0 ? previous_[i] : now;
        if (now.gains[0] == 0.0f && before.gains[0] == 0.0f) continue;
        if (now.delay == before.delay) {
            ring.fadeMixAcousticPath(input, frames, now.delay, scaled(before.gains),
                                     scaled(now.gains), fade);
        } else {
            // A changed delay crossfades two taps instead of moving one; the old is needed only
            // for the length of the fade.
            ring.fadeMixAcousticPath(input, fade, before.delay, scaled(before.gains), silence,
                                     fade);
            ring.fadeMixAcousticPath(input, frames, now.delay, silence, scaled(now.gains), fade);
        }
    }
}

} // namespace QevHQ
