#pragma once

#include "QEVAudio/signal/Vector.h"

/// How an ambisonic signal counts and scales its channels: their sequence and normalisation.
enum class QevHQ_AmbisonicFormat {
    FuMa = 1, ///< W X Y Z R S T U V K L M N O P Q, with W at −3 dB. Orders above 3 follow as ambiX.
    AmbiX = 2, ///< By order and degree (ACN), in SN3D scaling.
};

namespace QevHQ {

/// Where a channel of a format stands in ambiX, and what it is multiplied with on the way there.
int ambiXChannel(QevHQ_AmbisonicFormat format, int channel);
float ambiXGain(QevHQ_AmbisonicFormat format, int channel);

/// What each channel of a field contributes to a virtual microphone in a direction, a unit vector
/// with x to the right, y up and z to the back. A zero vector stands for all directions alike.
///
/// The same gains place a sound there, but for FuMa's W, which then takes half of its own.
void calculateAmbisonicGains(QEV::Vector3<float> direction, QevHQ_AmbisonicFormat format, int order,
                             float* gains);

} // namespace QevHQ
