#pragma once

#include "QEVAudio/reverb/BuiltInRoomResponses.h"

#include <array>

namespace QevHQ::OladConv {

/// Decides which impulse responses a convolver plays, and how loud their partitions are. Changes
/// are gradual: the new response fades in while the old one fades out. What rings goes on from the
/// level that it has by then: a longer response doesn't bring back what has died away.
///
/// A request takes over from a change that is under way. There is a layer for each of the
/// responses that are built in.
class IRmgr {
public:
    static constexpr int kMaxPartitions = 120; ///< 5 seconds at 24 kHz. Longer responses are cut.
    static constexpr int kLayers = 2;          ///< Each plays a response.

    explicit IRmgr(float partitionsPerSecond) : partitionsPerSecond_(partitionsPerSecond) {}

    /// Asks for a response, or for silence (null). One that is longer than `length` fades out over
    /// that time. Lengths that differ by less than 0.05 s, about a partition, count as the same.
    ///
    /// The first response after silence plays at once, and a longer one than before is there within
    /// 0.15 s, whatever the transition time. All times are in seconds.
    void setNextIR(const IRheader* ir, float length, float transitionTime);

    /// Partitions that sound in any response; 0 when there is nothing to play.
    int end() const;
    /// Null when the layer has nothing to play.
    const IRheader* response(int layer) const { return layers_[layer].ir; }
    /// How loud each layer plays one of its partitions in the present block.
    std::array<float, kLayers> partitionGains(int partition) const;

    /// After each block of input: moves a change on. Returns true when this one has ended in
    /// silence.
    bool updateIrTransition();

private:
    struct Curve {
        int end = 0;
        std::array<float, kMaxPartitions> gains = {};
        /// Of the convolver's blocks of input, the newest first. Those that rang when this curve
        /// began are below 1.
        std::array<float, kMaxPartitions> inputLevels = {};

        float gain(int partition) const { return gains[partition] * inputLevels[partition]; }
    };

    struct Layer {
        const IRheader* ir = nullptr;
        Curve before, after; ///< The change.
    };

    /// Of the curves before and after the change in what sounds.
    struct Shares {
        float before, after;
    };
    Shares sharesOf(int partition) const;

    bool changing() const { return step_ > 0.0f; }
    Layer& layerFor(const IRheader* ir);
    void interrupt();
    Curve prepare(const IRheader* ir, float length) const;

    float partitionsPerSecond_;
    std::array<Layer, kLayers> layers_;
    const IRheader* ir_ = nullptr; ///< What plays, or will after the change,
    float length_ = INFINITY;      ///< and its length; infinite when it is whole.

    float position_ = 0.0f; ///< In the change, 0 to 1.
    float step_ = 0.0f;     ///< Of the position in each block; 0 while nothing changes.
    int overlap_ = 0;       ///< Partitions that sound both before and after the change.
};

} // namespace QevHQ::OladConv
