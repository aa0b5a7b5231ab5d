#pragma once

#include "QEVAudio/ambisonics/AmbisonicStream.h"
#include "QEVAudio/reverb/OladConvolver.h"
#include "QEVAudio/room/Room.h"

#include <optional>

namespace QevHQ {

/// The late reverberation that all voices share: a convolution reverb. Its impulse response is that
/// of a place like the context's active room: a forest under an open sky, else a garage. It fades
/// out within that room's reverberation time.
///
/// The impulse responses are made for a host at 48 kHz. At rates that are more than a tenth lower
/// it is silent, and says so once.
class Reverb {
public:
    /// The context knows its sample rate and block length by now, and lives longer.
    explicit Reverb(HRTFContext& context);

    /// Forgets all sound and the room. Call it before the first block after a pause, or old sound
    /// goes on where it stopped.
    void reset();

    /// Takes the sum of the voices' reverb sends, up to a block of it, and adds what the ears hear.
    /// Allocates nothing.
    void process(const float* input, float* left, float* right, int frames);

    /// Samples for which the present room rings on after its last input. The convolution runs at
    /// half the rate, and returns its first block after 2048 samples.
    int tailSamples() const { return 2 * convolver_.irLength() + 2048; }

private:
    void refreshLateReverberation(const Room& room, float reverbTime);

    HRTFContext& context_;
    OladConvolver convolver_;
    AmbisonicStream stream_;

    std::optional<Room> room_; ///< As it was at the last refresh.
    int blocksSinceRefresh_ = 0;
    float gain_ = 0.0f;

    Samples field_; ///< The four channels of the reverberation, one after the other.
    Samples left_, right_;
};

} // namespace QevHQ
