#pragma once

#include "QEVAudio/signal/Vector.h"

namespace QevHQ {

/// The listener's head: a sphere with an ear at either end of its x axis. It gives the interaural
/// time difference (ITD), as in Woodworth's model.
struct SnowmanConfig {
    float headRadius = 0.078f; ///< In metres; 0 and less mean no head, and no delays.
};

inline constexpr float kSoundSpeed = 343.0f; ///< In metres per second.
inline constexpr int kLongestEarDelay = 128;

/// The way of a distant sound to an ear, in head radii and compared to the way to the head's
/// centre: straight to an ear on its side, around the head to the other one. `cosine` is that of
/// the angle between the sound and the ear's side.
float wayToEar(float cosine);

/// The samples by which a sound reaches the left ear, delays[0], and the right one, from 0 to
/// kLongestEarDelay. Sound from the front needs a quarter of the way around the head.
///
/// `direction` is in the listener's frame, of any length. `scale` shrinks the interaural time
/// difference.
void getITD(QEV::Vector3<float> direction, const SnowmanConfig& head, int sampleRate, float scale,
            int delays[2]);

} // namespace QevHQ
