#pragma once

#include "QEVAudio/signal/Samples.h"

#include <array>

namespace QevHQ {

/// Where the early reflections of all voices add up: the first-order ambisonic field (W Y Z X) that
/// reaches the listener from now on. Voices write ahead, each reflection with its delay; once in a
/// block the owner takes what is due.
class AmbisonicAcousticPathRingBuffer {
public:
    static constexpr int kChannels = 4;
    using Gains = std::array<float, kChannels>;

    /// Holds so many frames from now on.
    explicit AmbisonicAcousticPathRingBuffer(int frames) : frames_(kChannels * frames) {}

    /// 4, or 1 for sound without direction: then only W is written.
    void setChannelCount(int channels) { omnidirectional_ = channels == 1; }

    /// Adds a mono signal after a delay. Its gains go from the first to the second within the first
    /// `fade` frames. A signal that would end beyond the ring is left out.
    void fadeMixAcousticPath(const float* input, int frames, int delay, Gains from, Gains to,
                             int fade);

    /// Frames from now on that may hold sound.
    int pending() const { return pending_; }

    /// Moves on by `frames`, or by less when less is pending. Adds them to four channels of
    /// `frames` samples that follow each other.
    void drain(float* channels, int frames);
    /// The same, but nobody hears it.
    void drop(int frames);

    void clear();

private:
    int length() const { return int(frames_.size()) / kChannels; }

    Samples frames_; // interleaved, so that a frame takes one multiply-add
    int position_ = 0;
    int pending_ = 0;
    bool omnidirectional_ = false;
};

} // namespace QevHQ
