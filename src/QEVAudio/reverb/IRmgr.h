#pragma once

#include "QEVAudio/reverb/BuiltInRoomResponses.h"

#include <array>
#include <optional>

namespace QevHQ::OladConv {

/// Decides which impulse responses a convolver plays, and how loud their partitions are. Changes
/// are gradual: the new response fades in while the old one fades out. What rings goes on from the
/// level that it has by then: a longer response doesn't bring back what has died away.
///
/// Only one change runs at a time. Another fade of the same response takes over at once; of other
/// requests that arrive meanwhile the last one waits.
class IRmgr {
public:
    static constexpr int kMaxPartitions = 120; ///< 5 seconds at 24 kHz. Longer responses are cut.

    explicit IRmgr(float partitionsPerSecond) : partitionsPerSecond_(partitionsPerSecond) {}

    /// Asks for a response, or for silence (null). The response can be cut short: it is whole up to
    /// `fadeStart` and gone `fadeLength` later; two zeros leave it whole. Fades that differ by less
    /// than 0.05 s, about a partition, count as the same.
    ///
    /// The first response after silence plays at once. All times are in seconds.
    void setNextIR(const IRheader* ir, float fadeStart, float fadeLength, float transitionTime);

    /// Null when there is nothing to play.
    const IRheader* current() const { return current_.request.ir; }
    /// Null unless another response fades in.
    const IRheader* next() const { return next_.request.ir; }

    /// Partitions that sound in either response.
    int end() const;

    struct Gains {
        float current;
        float next;
    };
    /// How loud both play one of these partitions in the present block.
    Gains partitionGains(int partition) const;

    /// After each block of input: moves a change on. Returns true when this one has ended in
    /// silence.
    bool updateIrTransition();

private:
    struct Request {
        const IRheader* ir = nullptr;
        float fadeStart = 0.0f;
        float fadeLength = 0.0f;
        float transitionTime = 0.0f;

        bool soundsLike(const Request& other) const;
    };

    struct Slot {
        Request request;
        int end = 0;
        std::array<float, kMaxPartitions> gains = {};
        /// Of the convolver's blocks of input, the newest first. Those that rang when this response
        /// began are below 1.
        std::array<float, kMaxPartitions> inputLevels = {};

        float gain(int partition) const { return gains[partition] * inputLevels[partition]; }
    };

    bool changing() const { return step_ > 0.0f; }
    void merge();
    void start(const Request& request);
    Slot prepare(const Request& request) const;

    float partitionsPerSecond_;
    Slot current_, next_;
    std::optional<Request> pending_;

    float position_ = 0.0f; ///< From the current to the next response, 0 to 1.
    float step_ = 0.0f;     ///< Of the position in each block; 0 while nothing changes.
};

} // namespace QevHQ::OladConv
