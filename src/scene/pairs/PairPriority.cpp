#include "scene/pairs/PairPriority.h"

#include <numbers>

#include "scene/Tuning.h"
#include "scene/pairs/FourBoxes.h"

namespace qeva {

namespace {

using Mode = PropagationPair::Mode;

/// Limits to 0 to 1, where NaN counts as 0, and rounds.
float toEighths(float share) {
    return float(int(8.0f * std::min(std::max(0.0f, share), 1.0f) + 0.5f)) / 8.0f;
}

bool wantsConvolution(const PairUpdate& update, const PropagationPair& pair) {
    uint32_t common = ~0u;
    for (const PairSource& member : pair.sources) common &= update.recordOf(member).flags;
    return common & qevAudioSourceFlag_Convolution || !(common & qevAudioSourceFlag_Parametric);
}

} // namespace

float priorityScore(const PropagationPair& pair, const SceneListenerData& listener,
                    float metresPerUnit) {
    const ApparentSize size(pair.bounds, listener.worldBox);
    const float halfAngle = size.along.x() > 0.0f ? std::atan(size.across.x() / size.along.x())
                                                  : std::numbers::pi_v<float> / 2.0f;
    const float width = toEighths(halfAngle / (std::numbers::pi_v<float> / 4.0f));

    const RoomOverlap rooms(pair.roomBox, listener.room.box);
    const float sameRoom =
        rooms.larger.x() > 0.0f ? toEighths(rooms.shared.x() / rooms.larger.x()) : 0.0f;

    // The first 30 dB of the loss over the distance count.
    const float metres = std::floor(size.distance.x() * metresPerUnit + 0.5f);
    const float nearness = std::max(0.0f, (30.0f - 20.0f * std::log10(metres + 1.0f)) / 30.0f);

    return 0.5f * width + 5.0f * sameRoom + 3.0f * nearness;
}

void PairPriority::update(const PairUpdate& update, PairPool& pairs, float quality,
                          Promotion onPromotion) {
    rank(update, pairs);

    uint32_t promotions = budget_.update(update.scene.settings, quality, update.dt);
    // The quality is never quite still, and each reflection that comes or goes is heard in a tone.
    // In whole steps none is missing for good after a short dip.
    constexpr uint32_t step = 4;
    const float wanted =
        std::lerp(float(tuning::minEarlyReflections), float(tuning::maxEarlyReflections), quality);
    if (std::abs(wanted - float(reflections_)) >= float(step))
        reflections_ = step * uint32_t(std::lround(wanted / float(step)));
    uint32_t reflections = reflections_;
    const uint32_t share = std::min(reflections / 4, tuning::maxEarlyReflectionsPerPair);

    for (const SortPair& ranked : ranking_) {
        PropagationPair& pair = *ranked.pair;
        const uint32_t allotted = std::min(reflections, share);
        reflections -= allotted;
        pair.earlyIR.maxSelectedCount = std::max(allotted, tuning::minEarlyReflectionsPerPair);

        Mode mode = pair.isForcedPartitioned ? Mode::partitioned : Mode::binned;
        if (mode == Mode::binned && promotions && ranked.wantsConvolution &&
            ranked.canBeConvolved) {
            mode = Mode::partitioned;
            --promotions;
        }
        // What has jumped changes over an update later: what fades out then sounds as the new place
        // does, not as the old one. What jumps in each update would never change.
        if (mode == pair.mode || (pair.updateCount > 1 && update.hasJumped(pair))) continue;
        if (mode == Mode::partitioned)
            onPromotion(pair);
        else
            pair.partitionedIR.reset();
        pair.mode = mode;
    }
}

void PairPriority::rank(const PairUpdate& update, PairPool& pairs) {
    ranking_.clear();
    for (PropagationPair& pair : pairs) {
        const SceneListenerData& listener = *update.listeners.find(pair.listenerId);
        ranking_.addNew(
            SortPair{&pair, pair.poolIndex, priorityScore(pair, listener, update.scene.unitScale),
                     wantsConvolution(update, pair),
                     update.scene.listeners[listener.recordIndex].getsImpulseResponses()});
    }
    // A stable sort would allocate.
    std::ranges::sort(ranking_, [](const SortPair& a, const SortPair& b) {
        if (a.wantsConvolution != b.wantsConvolution) return a.wantsConvolution;
        return a.score != b.score ? a.score > b.score : a.poolIndex < b.poolIndex;
    });
}

} // namespace qeva
