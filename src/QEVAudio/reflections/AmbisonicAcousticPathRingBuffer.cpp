/*
 * Mixes delayed mono signals into a ring of interleaved ambisonic frames and hands them out in
 * order of time. position_ is the present: writers add at position_ plus their delay, while drain
 * and drop advance it over at most pending_ frames. They zero what they pass, so that a writer one
 * lap later adds to silence.
 */
#include "QEVAudio/reflections/AmbisonicAcousticPathRingBuffer.h"

#include "QEVAudio/signal/Dsp.h"

#include <algorithm>

namespace QevHQ {

void AmbisonicAcousticPathRingBuffer::fadeMixAcousticPath(const float* input, int frames, int delay,
                                                          Gains from, Gains to, int fade) {
    // A signal that ends silent is written only as far as its fade, and not at all if it was
    // silent before.
    if (to == Gains{}) frames = from == to ? 0 : std::min(frames, fade);
    if (from == to) fade = 0;
    if (frames <= 0 || delay > length() - frames) return;
    if (omnidirectional_) {
        from = {from[0]};
        to = {to[0]};
    }

    const auto gainsAt = [&](int frame) {
        Gains gains;
        const float way = float(frame) / float(fade);
        for (int c = 0; c < kChannels; ++c) gains[c] = from[c] + (to[c] - from[c]) * way;
        return gains;
    };
    // Splits at the ring's end and at the end of the fade. With length 1000, position 900, delay
    // 50, 100 frames and a fade of 80, the pieces are 50, 30 and 20 frames.
    for (int done = 0; done < frames;) {
        const int start = (position_ + delay + done) % length();
        int count = std::min(frames - done, length() - start);
        float* const output = &frames_[kChannels * start];
        if (done < fade) {
            count = std::min(count, fade - done);
            Dsp::monoToAmbisonicMixFadeInterleaved(
                input + done, output, count, gainsAt(done).data(), gainsAt(done + count).data());
        } else {
            Dsp::monoToAmbisonicMixInterleaved(input + done, output, count, to.data());
        }
        done += count;
    }
    pending_ = std::max(pending_, delay + frames);
}

void AmbisonicAcousticPathRingBuffer::drain(float* channels, int frames) {
    const int due = std::min(frames, pending_);
    for (int done = 0; done < due;) {
        const int count = std::min(due - done, length() - position_);
        float* const output = channels + done;
        Dsp::mixDeinterleave4xf32(&frames_[kChannels * position_], output, output + frames,
                                  output + 2 * frames, output + 3 * frames, count);
        // Also moves position_, from which the next piece is read.
        drop(count);
        done += count;
    }
}

void AmbisonicAcousticPathRingBuffer::drop(int frames) {
    for (int left = std::min(frames, pending_); left > 0;) {
        const int count = std::min(left, length() - position_);
        std::fill_n(&frames_[kChannels * position_], kChannels * count, 0.0f);
        position_ = (position_ + count) % length();
        pending_ -= count;
        left -= count;
    }
}

// position_ can stay where it is, as all frames are 0.
void AmbisonicAcousticPathRingBuffer::clear() {
    std::fill(frames_.begin(), frames_.end(), 0.0f);
    pending_ = 0;
}

} // namespace QevHQ
