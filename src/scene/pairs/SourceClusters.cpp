#include "scene/pairs/SourceClusters.h"

#include <cmath>
#include <numbers>

#include "scene/Tuning.h"

namespace qeva {

namespace {

using math::Vector4;

bool isClustering(const PairUpdate& update) {
    return update.scene.settings.has(qevAudioContextFlag_SourceClustering);
}

bool wantsOwnPair(const PropagationSource& source) {
    return source.flags & qevAudioSourceFlag_OwnOutput;
}

/// An angle that a cluster may subtend, as the tangent of its half.
[[gnu::always_inline]] inline float angleLimit(const PairUpdate& update, float degrees) {
    const float half = degrees * (std::numbers::pi_v<float> / 360.0f);
    // Two calls, so that the compiler works out both.
    return update.scene.settings.has(qevAudioContextFlag_DirectPaths)
               ? std::tan(half)
               : std::tan(half * tuning::clusterAngleFactor);
}

void attach(PropagationPair& pair, SceneSourceData& source, float directEnergy) {
    source.pairs.addNew(SceneSourcePair{&pair, pair.listenerId, pair.sources.size()});
    pair.sources.addNew(PairSource{source.id, &source, source.pairs.size() - 1, directEnergy});
}

/// Takes a member's pair off its entry's list.
void unlink(PairSource& member) {
    auto& list = std::exchange(member.data, nullptr)->pairs;
    const uint32_t index = member.sourcePairIndex;
    list.removeAt(index);
    if (index < list.size())
        list[index].pair->sources[list[index].memberIndex].sourcePairIndex = index;
}

/// The last member takes its place.
void detach(PropagationPair& pair, uint32_t index) {
    if (pair.sources[index].data) unlink(pair.sources[index]);
    pair.sources.removeAt(index);
    if (index == pair.sources.size()) return;
    const PairSource& moved = pair.sources[index];
    moved.data->pairs[moved.sourcePairIndex].memberIndex = index;
}

Vector4 placeOf(const SceneSourceData& source) {
    return (source.worldBox.min + source.worldBox.max) * 0.5f;
}

/// The boxes of a pair's members, and of their rooms. The rooms are summed as differences from the
/// first, so that the mean of equal ones is exact: in the open a room is a point, which a rounded
/// mean would miss.
class MemberBoxes {
public:
    explicit MemberBoxes(const PropagationPair& pair) {
        for (const PairSource& member : pair.sources) {
            grow(bounds_, member.data->worldBox);
            places_ += placeOf(*member.data);
            const math::Range<Vector4>& room = member.data->room.box;
            if (count_++ == 0) first_ = room;
            sum_.min += room.min - first_.min;
            sum_.max += room.max - first_.max;
        }
    }

    uint32_t count() const { return count_; }
    const math::Range<Vector4>& bounds() const { return bounds_; }
    Vector4 meanPlace() const { return places_ / float(count_); }
    const math::Range<Vector4>& firstRoom() const { return first_; }
    math::Range<Vector4> meanRoom() const { return meanOf(sum_, count_); }
    /// Of all but one, who must not be alone.
    math::Range<Vector4> meanRoomWithout(const SceneSourceData& member) const {
        const math::Range<Vector4>& room = member.room.box;
        return meanOf({sum_.min - (room.min - first_.min), sum_.max - (room.max - first_.max)},
                      count_ - 1);
    }

private:
    math::Range<Vector4> meanOf(const math::Range<Vector4>& sum, uint32_t count) const {
        return {first_.min + sum.min / float(count), first_.max + sum.max / float(count)};
    }

    math::Range<Vector4> bounds_ = math::emptyBox();
    Vector4 places_;
    math::Range<Vector4> first_, sum_;
    uint32_t count_ = 0;
};

/// How a source sounds through a pair: the energy of its direct and of its reflected sound, whether
/// it has direct sound at all, and whether that is delayed.
Vector4 levelsOf(const PropagationSource& source, float directEnergy) {
    const bool isDirect = source.flags & qevAudioSourceFlag_DirectPaths;
    const bool isDelayed = source.flags & qevAudioSourceFlag_PropagationDelay;
    const float reflected = source.shape ? source.shape->weightScale : source.weightScale;
    return {isDirect ? directEnergy : 0.0f, source.indirectProbability > 0.0f ? reflected : 0.0f,
            float(isDirect), float(isDelayed)};
}

/// Whether each level is within this factor of the other. What is silent is only like silence.
bool areAlike(Vector4 a, Vector4 b, float factor) {
    return maskBits((a <= b * factor) & (b <= a * factor)) == 0xF;
}

/// Members share one delay. Whether a source can take it over without being out of tune, as the
/// delay brings the Doppler shift, and without a skip when it comes from another pair.
///
/// Members stay, however fast: a velocity that a game takes from positions is 0 whenever these
/// haven't changed since the last update, and pairs would form anew all the time.
bool canTakeDelay(const PairUpdate& update, const PropagationSource& source,
                  const PropagationPair* from, const PropagationPair& to) {
    if (!(source.flags & qevAudioSourceFlag_PropagationDelay) ||
        !(source.flags & qevAudioSourceFlag_DirectPaths) ||
        !update.scene.settings.has(qevAudioContextFlag_DirectPaths))
        return true; // no direct sound is delayed
    const Vector4 drift = (source.velocity - to.velocity) * update.scene.unitScale;
    if (dot3(drift, drift) > tuning::clusterJoinSpeed * tuning::clusterJoinSpeed) return false;
    const auto delay = [](const PropagationPair& pair) {
        return std::min(pair.directIR.minDelay, tuning::maxPreDelay);
    };
    return !from || std::abs(delay(*from) - delay(to)) <= tuning::clusterJoinSkip;
}

/// Whether a pair's reflections have been traced since it was made or has last jumped. Beside a
/// light refresh, its first background half may still run.
bool isTraced(const PairUpdate& update, const PropagationPair& pair) {
    return pair.updateCount > (update.full ? 0 : 1);
}

/// Whether a source can go from one pair to the other without a jump in the level of its
/// reflections, which members share. In a damped hall that falls with the distance. A short sound
/// would be over before it has faded in elsewhere, so it stays until its own pair has a room.
bool ringAlike(const PairUpdate& update, const PropagationPair& from, const PropagationPair& to) {
    if (!isTraced(update, from) || !isTraced(update, to)) return false;
    const float a = from.reflectedEnergy, b = to.reflectedEnergy;
    return std::min(a, b) == 0.0f || std::max(a, b) <= std::min(a, b) * tuning::clusterJoinLevels;
}

/// A pair without members keeps its boxes and levels.
void summarize(const PairUpdate& update, PropagationPair& pair) {
    if (pair.sources.isEmpty()) return;
    Vector4 levels, velocity;
    for (const PairSource& member : pair.sources) {
        const PropagationSource& source = update.recordOf(member);
        levels += levelsOf(source, member.directEnergy);
        velocity += source.velocity;
    }
    const MemberBoxes boxes(pair);
    pair.bounds = boxes.bounds();
    pair.roomBox = boxes.meanRoom();
    pair.levels = levels / float(pair.sources.size());
    pair.velocity = velocity / float(pair.sources.size());
}

bool isIn(const math::Range<Vector4>& room, const SceneListenerData& listener) {
    return maskBits(RoomOverlap(room, listener.worldBox).meet);
}

/// Whether the listener's room takes such a share of another. Rooms that only touch share 0. In a
/// lift its room box is seconds behind, so the listener may also be there itself. That doesn't
/// count where a share is wanted: beside a wall that wavers, it would be in the next room now and
/// then.
bool reachesInto(const SceneListenerData& listener, const math::Range<Vector4>& room, float share) {
    if (share == 0.0f && isIn(room, listener)) return true;
    const RoomOverlap overlap(listener.room.box, room);
    return maskBits(overlap.meet & (overlap.shared >= overlap.smaller * share));
}

/// Whether a member sounds unlike the others, or has left their room or the pair's direction. The
/// pair's own room won't do: as a mean of all, it follows the member into the next room.
bool splitSourceCluster(const PairUpdate& update, const PairSource& member,
                        const SceneListenerData& listener, const PropagationPair& pair,
                        const MemberBoxes& boxes) {
    // The last update's mean: who has changed leaves, and not those whom it was like.
    const Vector4 levels = levelsOf(update.recordOf(member), member.directEnergy);
    if (!areAlike(levels, pair.levels, tuning::clusterSplitLevels)) return true;
    const SceneSourceData& source = *member.data;
    const math::Range<Vector4> others = boxes.meanRoomWithout(source);
    const RoomOverlap withOthers(source.room.box, others);
    if (!maskBits(withOthers.isAtLeast(tuning::clusterSplitOverlap))) return true;
    // When several leave together, the others' mean spans both rooms too. One member's box is
    // noisier than a mean, so it only counts if the two lie side by side.
    const RoomOverlap withFirst(source.room.box, boxes.firstRoom());
    if (withFirst.shared.x() < tuning::clusterSplitOverlap * withFirst.smaller.x()) return true;

    // Sources that are heard directly part by their direction where the listener's room touches
    // theirs, or they would be heard from a wrong one. For the others it must take a share: few
    // rays find a room, its walls waver, and they would part and join again all the time.
    const float share = levels.x() > 0.0f ? 0.0f : tuning::clusterSplitOverlap;
    const auto isNear = [&](const math::Range<Vector4>& room) {
        return reachesInto(listener, room, share);
    };
    // By the last update's bounds, only who has moved leaves. By the new ones, one that stood still
    // could leave in its place, and its room would dip until the new pair is traced.
    math::Range<Vector4> bounds = pair.bounds;
    grow(bounds, source.worldBox);
    const ApparentSize size(bounds, listener.worldBox);
    // Next door, neither distances nor directions mattered. So after a jump only those stay that
    // would join. The far end of a long hall may seem to be another room than the listener's.
    if (listener.hasJumped || source.hasJumped)
        return !maskBits(size.isBelow(angleLimit(update, tuning::clusterJoinAngle),
                                      tuning::clusterJoinDepth)) &&
               (isNear(others) || isNear(source.room.box));
    return !maskBits(size.isBelow(angleLimit(update, tuning::clusterSplitAngle),
                                  tuning::clusterSplitDepth)) &&
           isNear(others) && isNear(source.room.box);
}

} // namespace

void SourceClusters::update(const PairUpdate& update) {
    for (PropagationPair& pair : pairs_) maintain(update, pair);
    if (!(update.scene.sampleRate > 0.0f)) return;

    for (const SceneListenerData* listener : update.listeners.current()) {
        candidates_.clear();
        candidateCount_ = 0;
        if (isClustering(update))
            for (PropagationPair& pair : pairs_)
                if (pair.listenerId == listener->id) addCandidate(pair, *listener);
        for (SceneSourceData* source : update.sources.current()) place(update, *source, *listener);
    }
}

/// Members that are gone or have drifted away leave, and a pair that has lost its purpose dies.
void SourceClusters::maintain(const PairUpdate& update, PropagationPair& pair) {
    const uint32_t lastCount = pair.sources.size();
    // The conversion may have freed any entry, the listener's too.
    for (uint32_t index = lastCount; index-- > 0;) {
        PairSource& member = pair.sources[index];
        member.data = update.sources.find(member.sourceId);
        if (!member.data || !update.sources.isCurrent(*member.data)) detach(pair, index);
    }
    const SceneListenerData* listener = update.listeners.find(pair.listenerId);
    if (listener && update.listeners.isCurrent(*listener) && isClustering(update))
        measureAfterJump(update, pair, *listener);

    MemberBoxes boxes(pair);
    // Where the others were has no say in who stays.
    if (boxes.count() > 0 && boxes.count() < lastCount) pair.bounds = boxes.bounds();
    const auto mustLeave = [&](const PairSource& member) {
        if (!listener) return true;
        if (wantsOwnPair(update.recordOf(member)) != pair.isForcedPartitioned) return true;
        if (boxes.count() == 1) return false;
        return !isClustering(update) || splitSourceCluster(update, member, *listener, pair, boxes);
    };
    // Who has jumped away leaves first. If the others left, what is still on its way from them
    // would be heard by the new paths of the one that stays. Then it is the one farthest from the
    // rest. A sound that the listener walks up to would else drive all others into a new pair,
    // whose room has yet to be traced.
    const auto findLeaving = [&] {
        const PairSource* leaving = nullptr;
        std::pair farthest{false, -1.0f};
        for (const PairSource& member : pair.sources) {
            const std::pair stray{member.data->hasJumped,
                                  distance(placeOf(*member.data), boxes.meanPlace())};
            if (stray <= farthest || !mustLeave(member)) continue;
            leaving = &member;
            farthest = stray;
        }
        return leaving;
    };
    while (const PairSource* leaving = findLeaving()) {
        detach(pair, uint32_t(leaving - pair.sources.begin()));
        boxes = MemberBoxes(pair); // a subtraction would leave its rounding behind
        if (boxes.count() > 0) pair.bounds = boxes.bounds();
    }

    if (pair.sources.isEmpty() || pair.format.sampleRate != update.scene.sampleRate)
        pair.isPendingRemoval = true;
    if (pair.isPendingRemoval && update.full)
        destroyPair(pair);
    else
        summarize(update, pair);
}

/// By the energies from before a jump, hidden sources would share a pair with those in sight.
void SourceClusters::measureAfterJump(const PairUpdate& update, PropagationPair& pair,
                                      const SceneListenerData& listener) {
    const PairSource* faintest = nullptr;
    for (PairSource& member : pair.sources) {
        if (listener.hasJumped || member.data->hasJumped)
            member.directEnergy = energyForClustering(update, *member.data, listener);
        if (!faintest || member.directEnergy < faintest->directEnergy) faintest = &member;
    }
    if (!faintest || !listener.hasJumped) return;

    // Who leaves fades out through this pair, which already has its new direct path. So the
    // faintest stay, and those that are louder leave before anyone else does. If a hidden one left
    // before one in sight, it would burst out by 27 dB.
    pair.levels = levelsOf(update.recordOf(*faintest), faintest->directEnergy);
    for (uint32_t index = pair.sources.size(); index-- > 0;) {
        const PairSource& member = pair.sources[index];
        if (!areAlike(levelsOf(update.recordOf(member), member.directEnergy), pair.levels,
                      tuning::clusterSplitLevels))
            detach(pair, index);
    }
}

/// The source joins a cluster, moves to another, opens a new pair, or stays where it is.
void SourceClusters::place(const PairUpdate& update, SceneSourceData& source,
                           const SceneListenerData& listener) {
    const SceneSourcePair* link =
        std::ranges::find(source.pairs, listener.id, &SceneSourcePair::listenerId);
    PropagationPair* present = link == source.pairs.end() ? nullptr : link->pair;
    // A pair that its sources leave rings out, and must have forgotten the last place by then.
    if (present && listener.hasJumped) return;

    const float directEnergy = present ? present->sources[link->memberIndex].directEnergy
                                       : energyForClustering(update, source, listener);
    PropagationPair* found = findSourceCluster(update, source, listener, directEnergy, present);
    if (present && !found) return;

    if (present) {
        detach(*present, link->memberIndex);
        summarize(update, *present);
        refreshCandidate(*present, listener);
        if (present->sources.isEmpty() && update.full) destroyPair(*present);
    }
    PropagationPair& pair = found ? *found : createPair(update, source, listener);
    attach(pair, source, directEnergy);
    summarize(update, pair);
    if (found)
        refreshCandidate(pair, listener);
    else if (isClustering(update))
        addCandidate(pair, listener);
}

/// For a source that hasn't been traced where it is. One that can't share a pair has no need of it.
float SourceClusters::energyForClustering(const PairUpdate& update, const SceneSourceData& source,
                                          const SceneListenerData& listener) const {
    const PropagationSource& record = update.scene.sources[source.recordIndex];
    if (!isClustering(update) || wantsOwnPair(record)) return 0.0f;
    return directEnergy_(update.scene, update.scene.listeners[listener.recordIndex], record);
}

PropagationPair& SourceClusters::createPair(const PairUpdate& update,
                                            const SceneSourceData& sourceEntry,
                                            const SceneListenerData& listenerEntry) {
    const PropagationScene& scene = update.scene;
    const PropagationSource& source = scene.sources[sourceEntry.recordIndex];
    const PropagationListener& listener = scene.listeners[listenerEntry.recordIndex];

    const uint32_t index = pairs_.addNew(
        irPool_,
        FatIRFormat{uint32_t(scene.bandCount()), uint32_t(scene.reverbSHOrder), scene.sampleRate});
    PropagationPair& pair = pairs_[index];
    pair.poolIndex = index;
    pair.listenerId = listener.id;
    pair.isForcedPartitioned = wantsOwnPair(source);
    if (source.flags & qevAudioSourceFlag_Convolution && listener.getsImpulseResponses())
        pair.mode = PropagationPair::Mode::partitioned;
    pair.irLength = pair.targetIRLength = std::min(listener.maxIRLength, source.maxIRLength);
    return pair;
}

void SourceClusters::destroyPair(PropagationPair& pair) {
    for (PairSource& member : pair.sources) unlink(member);
    pairs_.remove(pair.poolIndex);
}

/// The first pair in the pool that takes the source, or null.
PropagationPair* SourceClusters::findSourceCluster(const PairUpdate& update,
                                                   const SceneSourceData& source,
                                                   const SceneListenerData& listener,
                                                   float directEnergy,
                                                   const PropagationPair* present) const {
    const PropagationSource& record = update.scene.sources[source.recordIndex];
    if (candidates_.isEmpty() || wantsOwnPair(record)) return nullptr;
    const Vector4 levels = levelsOf(record, directEnergy);
    const FourBoxes bounds = source.worldBox, room = source.room.box, viewer = listener.worldBox;
    const float angle = angleLimit(update, tuning::clusterJoinAngle);
    // A source that fits two clusters would otherwise change between them at every update.
    const Vector4 leastMembers = present ? float(present->sources.size()) : 0.0f;

    PropagationPair* found = nullptr;
    for (const FourCandidates& four : candidates_) {
        int fitting = maskBits(four.memberCounts >= leastMembers);
        if (!fitting) continue;
        fitting &= maskBits(ApparentSize(unionOf(four.bounds, bounds), viewer)
                                .isBelow(angle, tuning::clusterJoinDepth)) |
                   four.elsewhere;
        if (!fitting) continue;
        fitting &=
            maskBits(RoomOverlap(four.roomBoxes, room).isAtLeast(tuning::clusterJoinOverlap));
        for (; fitting; fitting &= fitting - 1) {
            PropagationPair* pair = four.pairs[std::countr_zero(unsigned(fitting))];
            if (pair != present && (!found || pair->poolIndex < found->poolIndex) &&
                areAlike(levels, pair->levels, tuning::clusterJoinLevels) &&
                canTakeDelay(update, record, present, *pair) &&
                (!present || ringAlike(update, *present, *pair)))
                found = pair;
        }
    }
    return found;
}

void SourceClusters::addCandidate(PropagationPair& pair, const SceneListenerData& listener) {
    if (pair.isForcedPartitioned || pair.isPendingRemoval) return;
    const uint32_t lane = candidateCount_++ % 4;
    if (lane == 0) candidates_.addNew();
    candidates_.last().set(lane, pair, listener);
}

void SourceClusters::refreshCandidate(PropagationPair& pair, const SceneListenerData& listener) {
    for (FourCandidates& four : candidates_)
        for (size_t lane = 0; lane < 4; ++lane)
            if (four.pairs[lane] == &pair) return four.set(lane, pair, listener);
}

void SourceClusters::FourCandidates::set(size_t lane, PropagationPair& pair,
                                         const SceneListenerData& listener) {
    const bool isWithdrawn = pair.sources.isEmpty();
    pairs[lane] = isWithdrawn ? nullptr : &pair;
    memberCounts[lane] = isWithdrawn ? -1.0f : float(pair.sources.size());
    bounds.set(lane, pair.bounds);
    roomBoxes.set(lane, pair.roomBox);
    const int bit = 1 << lane;
    elsewhere = reachesInto(listener, pair.roomBox, 0.0f) ? elsewhere & ~bit : elsewhere | bit;
}

} // namespace qeva
