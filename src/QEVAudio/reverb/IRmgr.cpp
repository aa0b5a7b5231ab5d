/*
 * Works out how loud each partition of a response is, block by block. setNextIR starts a change
 * from the curve `before` to the curve `after`, partitionGains mixes the two by position_, and
 * updateIrTransition, due once after each block, ages the input levels, advances position_ and at
 * the end makes `after` the new `before`. Partition i meets the input of i blocks ago, which is
 * why gains and inputLevels share an index.
 */
#include "QEVAudio/reverb/IRmgr.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace QevHQ::OladConv {

namespace {

/// In seconds. A longer response has to be there before the last word has rung out in the shorter
/// one.
constexpr float kGrowthTime = 0.15f;

/// An exponential fade from 1 to 0. Straight on it would end at e⁻³, so that much is taken off.
float fade(int step, int steps) {
    // Halfway, e^-1.5 is 0.223 and the result (0.223 − 0.050) / 0.950 = 0.18. It stays above 0
    // while step is below steps, so setNextIR can divide by it.
    const float end = std::exp(-3.0f);
    return (std::exp(-3.0f * float(step) / float(steps)) - end) / (1.0f - end);
}

} // namespace

void IRmgr::setNextIR(const IRheader* ir, float length, float transitionTime) {
    constexpr float tolerance = 0.05f;
    if (!ir || length >= ir->seconds()) length = INFINITY;
    // Equality has its own test because infinity minus infinity isn't a number. The tolerance
    // counts from the last accepted length, so a slow drift does get through: after 1.00, 1.03 is
    // ignored and 1.06 taken.
    if (ir == ir_ && (length == length_ || std::fabs(length - length_) < tolerance)) return;
    ir_ = ir;
    length_ = length;
    Curve next = prepare(ir, length);
    if (end() == 0) {
        layers_ = {Layer{ir, next, {}}};
        return;
    }
    // From here on the `before` curves alone must describe what sounds.
    if (changing()) interrupt();

    float growth = std::accumulate(next.gains.begin(), next.gains.end(), 0.0f);
    for (const Layer& layer : layers_) {
        const auto& gains = layer.before.gains;
        growth -= std::accumulate(gains.begin(), gains.end(), 0.0f);
    }
    for (int i = 0; i < next.end; ++i) {
        float present = 0.0f;
        for (const Layer& layer : layers_) present += layer.before.gain(i);
        // Holds old input at its present level: where 0.2 sounds and the new gain is 0.8, the
        // level becomes 0.25.
        next.inputLevels[i] = std::min(1.0f, present / next.gains[i]);
    }
    const float seconds = growth > 0.0f ? std::min(transitionTime, kGrowthTime) : transitionTime;
    // At 23.4 partitions per second, 0.15 s is 3.5 blocks, rounded up to 4, so the step is 0.25.
    step_ = 1.0f / std::max(1.0f, std::ceil(seconds * partitionsPerSecond_));
    // Has to precede the new `after`, which end() would count too.
    overlap_ = std::min(end(), next.end);
    if (ir) {
        Layer& layer = layerFor(ir);
        layer.ir = ir;
        layer.after = next;
    }
}

/// That which plays it, or an idle one. A third response cuts off the first layer's.
IRmgr::Layer& IRmgr::layerFor(const IRheader* ir) {
    for (const IRheader* wanted : {ir, static_cast<const IRheader*>(nullptr)})
        for (Layer& layer : layers_)
            if (layer.ir == wanted) return layer;
    return layers_[0] = {};
}

/// The next change starts from what sounds at this moment.
void IRmgr::interrupt() {
    for (auto& [ir, before, after] : layers_) {
        for (int i = 0; i < kMaxPartitions; ++i) {
            const Shares share = sharesOf(i);
            // Splits the mix into a gain for new input and a level for old. Halfway through the
            // overlap, 1 × 1 and 0.4 × 0.5 give a gain of 0.7 and a level of 0.6 / 0.7. This line
            // needs the old gain, which the next ones overwrite.
            const float present = share.before * before.gain(i) + share.after * after.gain(i);
            float& gain = before.gains[i];
            gain = share.before * gain + share.after * after.gains[i];
            before.inputLevels[i] = gain > 0.0f ? present / gain : 1.0f;
        }
        before.end = std::max(before.end, after.end);
        after = {};
    }
    // Not before the loop, since sharesOf reads it.
    position_ = 0.0f;
}

IRmgr::Curve IRmgr::prepare(const IRheader* ir, float length) const {
    Curve curve;
    curve.inputLevels.fill(1.0f);
    if (!ir) return curve;

    curve.end = std::min(int(ir->partitionCount), kMaxPartitions);
    const bool isCut = length < INFINITY;
    if (isCut) curve.end = std::min(curve.end, int(std::lround(length * partitionsPerSecond_)));
    for (int i = 0; i < curve.end; ++i) curve.gains[i] = isCut ? fade(i, curve.end) : 1.0f;
    return curve;
}

int IRmgr::end() const {
    int end = 0;
    for (const Layer& layer : layers_) end = std::max({end, layer.before.end, layer.after.end});
    return end;
}

IRmgr::Shares IRmgr::sharesOf(int partition) const {
    const Shares share{1.0f - position_, position_};
    if (partition < overlap_) return share;
    // Where only the longer curve is left, it bends down faster.
    return {share.before * share.before, share.after * share.after};
}

std::array<float, IRmgr::kLayers> IRmgr::partitionGains(int partition) const {
    const Shares share = sharesOf(partition);
    std::array<float, kLayers> gains{};
    for (int i = 0; i < kLayers; ++i) {
        const auto& [ir, before, after] = layers_[i];
        if (!ir) continue;
        gains[i] = ir->gain() *
                   (share.before * before.gain(partition) + share.after * after.gain(partition));
    }
    return gains;
}

bool IRmgr::updateIrTransition() {
    for (Layer& layer : layers_) {
        for (auto* levels : {&layer.before.inputLevels, &layer.after.inputLevels}) {
            // Blocks of input are one partition older now and their levels move with them, even
            // when nothing changes.
            std::shift_right(levels->begin(), levels->end(), 1);
            levels->front() = 1.0f;
        }
    }
    if (!changing()) return false;
    position_ += step_;
    if (position_ < 0.999f) return false; // rounded steps may end short of 1

    for (Layer& layer : layers_) {
        // A layer without a new curve falls silent here and becomes idle.
        layer.before = std::exchange(layer.after, {});
        if (layer.before.end == 0) layer.ir = nullptr;
    }
    position_ = step_ = 0.0f;
    return end() == 0;
}

} // namespace QevHQ::OladConv
