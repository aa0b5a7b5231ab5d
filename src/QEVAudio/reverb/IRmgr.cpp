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
    const float end = std::exp(-3.0f);
    return (std::exp(-3.0f * float(step) / float(steps)) - end) / (1.0f - end);
}

} // namespace

bool IRmgr::Request::soundsLike(const Request& other) const {
    constexpr float tolerance = 0.05f;
    return ir == other.ir && std::fabs(fadeStart - other.fadeStart) < tolerance &&
           std::fabs(fadeLength - other.fadeLength) < tolerance;
}

void IRmgr::setNextIR(const IRheader* ir, float fadeStart, float fadeLength, float transitionTime) {
    Request request{ir, std::max(0.0f, fadeStart), std::max(0.0f, fadeLength), transitionTime};
    if (ir && request.fadeStart + request.fadeLength == 0.0f) {
        request.fadeStart = float(ir->partitionCount) / partitionsPerSecond_;
    }

    pending_.reset();
    if (request.soundsLike(request_)) return;
    if (request.ir && !layerFor(request.ir)) {
        pending_ = request;
    } else {
        start(request);
    }
}

/// Null when both play something else.
IRmgr::Layer* IRmgr::layerFor(const IRheader* ir) {
    for (const IRheader* wanted : {ir, static_cast<const IRheader*>(nullptr)})
        for (Layer& layer : layers_)
            if (layer.ir == wanted) return &layer;
    return nullptr;
}

void IRmgr::start(const Request& request) {
    request_ = request;
    Curve next = prepare(request);
    if (end() == 0) {
        layers_ = {Layer{request.ir, next, {}}};
        return;
    }
    if (changing()) interrupt();

    float growth = std::accumulate(next.gains.begin(), next.gains.end(), 0.0f);
    for (const Layer& layer : layers_) {
        const auto& gains = layer.before.gains;
        growth -= std::accumulate(gains.begin(), gains.end(), 0.0f);
    }
    for (int i = 0; i < next.end; ++i) {
        float present = 0.0f;
        for (const Layer& layer : layers_) present += layer.before.gain(i);
        next.inputLevels[i] = std::min(1.0f, present / next.gains[i]);
    }
    const float seconds =
        growth > 0.0f ? std::min(request.transitionTime, kGrowthTime) : request.transitionTime;
    step_ = 1.0f / std::max(1.0f, std::ceil(seconds * partitionsPerSecond_));
    overlap_ = std::min(end(), next.end);
    if (request.ir) {
        Layer& layer = *layerFor(request.ir);
        layer.ir = request.ir;
        layer.after = next;
    }
}

/// The next change starts from what sounds at this moment.
void IRmgr::interrupt() {
    for (auto& [ir, before, after] : layers_) {
        for (int i = 0; i < kMaxPartitions; ++i) {
            const Shares share = sharesOf(i);
            const float present = share.before * before.gain(i) + share.after * after.gain(i);
            float& gain = before.gains[i];
            gain = share.before * gain + share.after * after.gains[i];
            before.inputLevels[i] = gain > 0.0f ? present / gain : 1.0f;
        }
        before.end = std::max(before.end, after.end);
        after = {};
    }
    position_ = 0.0f;
}

IRmgr::Curve IRmgr::prepare(const Request& request) const {
    Curve curve;
    curve.inputLevels.fill(1.0f);
    if (!request.ir) return curve;

    const int available = std::min(int(request.ir->partitionCount), kMaxPartitions);
    int whole = int(std::lround(request.fadeStart * partitionsPerSecond_));
    int fading = int(std::lround(request.fadeLength * partitionsPerSecond_));
    if (whole + fading > available) {
        fading = int(std::lround(float(fading) * float(available) / float(whole + fading)));
        whole = available - fading;
    }

    curve.end = whole + fading;
    std::fill_n(curve.gains.begin(), whole, 1.0f);
    for (int i = 0; i < fading; ++i) curve.gains[whole + i] = fade(i, fading);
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
            std::shift_right(levels->begin(), levels->end(), 1);
            levels->front() = 1.0f;
        }
    }
    if (!changing()) return false;
    position_ += step_;
    if (position_ < 0.999f) return false; // rounded steps may end short of 1

    for (Layer& layer : layers_) {
        layer.before = std::exchange(layer.after, {});
        if (layer.before.end == 0) layer.ir = nullptr;
    }
    position_ = step_ = 0.0f;
    const bool silent = end() == 0;
    if (pending_) start(*std::exchange(pending_, {}));
    return silent;
}

} // namespace QevHQ::OladConv
