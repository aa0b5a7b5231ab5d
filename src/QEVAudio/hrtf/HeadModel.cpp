/*
 * Turns a direction into a delay for each ear, from the sound's way around a sphere.
 */
#include "QEVAudio/hrtf/HeadModel.h"

#include <algorithm>
#include <numbers>

namespace QevHQ {

float wayToEar(float cosine) {
    if (cosine > 0.0f) return -cosine;
    return std::acos(std::max(-1.0f, cosine)) - std::numbers::pi_v<float> / 2.0f;
}

void getITD(QEV::Vector3<float> direction, const SnowmanConfig& head, int sampleRate, float scale,
            int delays[2]) {
    const float radius = std::max(0.0f, head.headRadius) / kSoundSpeed * float(sampleRate);
    const float toTheRight = direction.normalised().x;
    for (const int ear : {0, 1}) {
        const float way = wayToEar(ear == 0 ? -toTheRight : toTheRight);
        // For the default head at 48000 Hz, a radius is 10.9 samples. With scale 1, sound from the
        // right gives 34 and 6, from the front 17 and 17.
        const float delay = radius * (way * scale + std::numbers::pi_v<float> / 2.0f);
        // In this order, a NaN becomes a number too.
        delays[ear] = int(std::lround(std::max(0.0f, std::min(float(kLongestEarDelay), delay))));
    }
}

} // namespace QevHQ
