#include "QEVAudio/reverb/IRmgr.h"

#include <algorithm>
#include <cmath>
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
    if (request.soundsLike(changing() ? next_.request : current_.request)) return;
    if (changing() && (request.ir != current() || request.ir != next())) {
        pending_ = request;
    } else {
        if (changing()) merge();
        start(request);
    }
}

/// The next change can start from one response with two fades.
void IRmgr::merge() {
    for (int i = 0; i < end(); ++i) current_.gains[i] = partitionGains(i).current;
    current_.inputLevels.fill(1.0f);
    current_.end = end();
    position_ = 0.0f;
}

void IRmgr::start(const Request& request) {
    if (!current()) {
        current_ = prepare(request);
        return;
    }
    next_ = prepare(request);
    const float scale = request.ir ? request.ir->gain() / current()->gain() : 1.0f;
    float growth = 0.0f;
    for (int i = 0; i < end(); ++i) growth += next_.gains[i] - scale * current_.gains[i];
    for (int i = 0; i < next_.end; ++i)
        next_.inputLevels[i] = std::min(1.0f, scale * current_.gain(i) / next_.gains[i]);
    const float seconds =
        growth > 0.0f ? std::min(request.transitionTime, kGrowthTime) : request.transitionTime;
    step_ = 1.0f / std::max(1.0f, std::ceil(seconds * partitionsPerSecond_));
}

IRmgr::Slot IRmgr::prepare(const Request& request) const {
    Slot slot{request};
    slot.inputLevels.fill(1.0f);
    if (!request.ir) return slot;

    const int available = std::min(int(request.ir->partitionCount), kMaxPartitions);
    int whole = int(std::lround(request.fadeStart * partitionsPerSecond_));
    int fading = int(std::lround(request.fadeLength * partitionsPerSecond_));
    if (whole + fading > available) {
        fading = int(std::lround(float(fading) * float(available) / float(whole + fading)));
        whole = available - fading;
    }

    slot.end = whole + fading;
    std::fill_n(slot.gains.begin(), slot.end, request.ir->gain());
    for (int i = 0; i < fading; ++i) slot.gains[whole + i] *= fade(i, fading);
    return slot;
}

int IRmgr::end() const { return std::max(current_.end, next_.end); }

IRmgr::Gains IRmgr::partitionGains(int partition) const {
    Gains share{1.0f - position_, position_};
    // Where only the longer response is left, it bends down faster.
    if (partition >= std::min(current_.end, next_.end)) {
        share = {share.current * share.current, share.next * share.next};
    }
    const float current = share.current * current_.gain(partition);
    const float next = share.next * next_.gain(partition);
    // One response with two fades is one response.
    if (current_.request.ir == next_.request.ir) return {current + next, 0.0f};
    return {current, next};
}

bool IRmgr::updateIrTransition() {
    for (auto* levels : {&current_.inputLevels, &next_.inputLevels}) {
        std::shift_right(levels->begin(), levels->end(), 1);
        levels->front() = 1.0f;
    }
    if (!changing()) return false;
    position_ += step_;
    if (position_ < 0.999f) return false; // rounded steps may end short of 1

    current_ = std::exchange(next_, {});
    position_ = step_ = 0.0f;
    const bool silent = !current();
    if (pending_) start(*std::exchange(pending_, {}));
    return silent;
}

} // namespace QevHQ::OladConv
