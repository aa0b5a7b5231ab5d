#pragma once

#include "QEVAudio/ambisonics/AmbisonicStream.h"
#include "QEVAudio/reverb/Reverb.h"
#include "api/sounds/NetworkReverberation.h"
#include "api/sounds/Sound.h"

#include <memory>

/// What a context renders with: everything that depends on its rate, the length of its blocks and
/// the number of its sounds.
struct Playback {
    /// The shared state knows its rate and block length by now, and lives longer.
    Playback(QevHQ::HRTFContext& shared, int soundCount);

    std::vector<std::unique_ptr<Sound>> sounds;
    PauseClock pauses;

    // Blocks
    const QevHQ::Samples silence;
    QevHQ::Samples left, right;
    QevHQ::Samples tracedSend; ///< A sound as the traced room hears it.

    /// One block of all sounds. It ends when the shared reverb is mixed in, or when a sound has
    /// input again before that. A tail may ring on beside the number's next sound.
    struct Frame {
        uint32_t number = 0;
        std::vector<bool> rendered; ///< With input, by sound.
        /// What the late reverberation hears: each sound already at its level in the room.
        QevHQ::Samples reverbSend;
        bool heardByRoom = false; ///< Some sound reaches the room.

        void startNext();
    } frame;

    /// Seconds between refreshes of a voice. They are spread over blocks.
    float updatePeriod = 0.02f;
    bool isDue(int sound) const;

    // The shared reverb: reflections and reverberation

    QevHQ::AmbisonicAcousticPathRingBuffer reflections;
    QevHQ::Reverb reverb;
    NetworkReverberation network; ///< Takes its place where the application wants it.
    /// Samples for which the late reverberation rings without input. Set to 0, it falls silent.
    int reverbTail = 0;
    int reverbAge = 0; ///< Samples since it last heard something, while it rings.

    qeva::AudioBuffer field; ///< A block of all that arrives as ambisonics (W Y Z X).
    QevHQ::AmbisonicStream fieldToEars;
    int fieldTail = 0; ///< Samples for which it rings on in the binaural decoder.

    void forgetSharedReverb();

private:
    const QevHQ::HRTFContext& shared_;
};
