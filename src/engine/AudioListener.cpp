/*
 * Gives a listener its default radius and works out, band by band, the level at which sound is
 * just heard in quiet.
 */
#include "engine/AudioListener.h"

#include <cmath>

#include "dsp/FrequencyBands.h"

namespace qeva {

AudioListener::AudioListener(AudioContext& context,
                             const qevAudioListenerConfiguration& configuration,
                             AudioSpectrum hearingThreshold)
    : AudioTransducer(context, configuration), hearingThreshold(std::move(hearingThreshold)) {
    radius = 0.1f;
}

// Terhardt's approximation of 1979.
AudioSpectrum AudioListener::getThresholdInQuiet() {
    AudioSpectrum threshold;
    for (const FrequencyBands::Band& band : FrequencyBands(32, 20, 20000)) {
        const float kHz = band.centre / 1000;
        // At 1 kHz the three terms come to 3.64, 0.27 and 0.001, which makes about 3.4 dB; the
        // middle one takes off most at 3.3 kHz.
        threshold.addPoint(band.centre, 3.64f * std::pow(kHz, -0.8f) -
                                            6.5f * std::exp(-0.6f * (kHz - 3.3f) * (kHz - 3.3f)) +
                                            0.001f * std::pow(kHz, 4.0f));
    }
    return threshold;
}

} // namespace qeva
