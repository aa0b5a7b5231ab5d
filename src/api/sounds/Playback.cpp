/*
 * Sizes the buffers and effects of a context, then keeps the turn of its frames. A new frame
 * empties the reverb send but lets tails ring on, while forgetting the shared reverb ends those
 * too.
 */
#include "api/sounds/Playback.h"

#include <algorithm>

Playback::Playback(QevHQ::HRTFContext& shared, int soundCount)
    : pauses(shared.sampleRate / 4 / shared.blockLength + 1), // a quarter of a second
      silence(shared.blockLength),
      left(shared.blockLength),
      right(shared.blockLength),
      tracedSend(shared.blockLength),
      reflections(shared.sampleRate + shared.blockLength), // each sample rings for a second
      reverb(shared),
      network(shared.sampleRate, shared.blockLength),
      fieldToEars(shared, shared.blockLength, 1, QevHQ_AmbisonicFormat::AmbiX),
      shared_(shared) {
    for (int i = 0; i < soundCount; ++i) sounds.push_back(std::make_unique<Sound>(shared));
    frame.rendered.resize(soundCount);
    frame.reverbSend.resize(shared.blockLength);
    field.resize(4, shared.blockLength);
}

void Playback::Frame::startNext() {
    ++number;
    rendered.assign(rendered.size(), false);
    std::fill(reverbSend.begin(), reverbSend.end(), 0.0f);
    heardByRoom = false;
}

void Playback::forgetSharedReverb() {
    std::fill(frame.reverbSend.begin(), frame.reverbSend.end(), 0.0f);
    reflections.clear();
    fieldToEars.reset();
    reverbTail = fieldTail = 0;
}

bool Playback::isDue(int sound) const {
    // At 48000 Hz, 256 samples and 0.02 s this is 960 / 256 = 3 blocks, so sound 4 is due in
    // frames 1, 4 and 7. Blocks longer than the period give 0, which max raises to 1 to keep the
    // modulo valid.
    const uint32_t blocks =
        std::max(1, int(float(shared_.sampleRate) * updatePeriod) / shared_.blockLength);
    return frame.number % blocks == uint32_t(sound) % blocks;
}
