#include "scene/pairs/ScenePairs.h"

#include "scene/pairs/PairListing.h"

namespace qeva {

namespace {

void updateRoomAABBs(const PairUpdate& update, math::RandomFloats& random) {
    const PropagationScene& scene = update.scene;
    const float retention =
        RoomBox::retention(update.full ? scene.settings.stepOrInterval(update.dt) : update.dt);
    for (SceneListenerData* listener : update.listeners.current())
        listener->room.update(scene.listeners[listener->recordIndex], scene, random, retention);
    // A source has one room for all listeners. Where they disagree, the first decides.
    const auto& listeners = update.listeners.current();
    const RoomBox* listenersRoom = listeners.isEmpty() ? nullptr : &listeners[0]->room;
    for (SceneSourceData* source : update.sources.current())
        source->room.update(scene.sources[source->recordIndex], scene, random, retention,
                            listenersRoom, update.full);
}

} // namespace

/// A game that shifts its origin moves all objects as well, and nothing has jumped. A light refresh
/// doesn't look at the objects. It may be wrong, and sources then stay in their pairs until the
/// next full update.
void ScenePairs::findJumps(const PairUpdate& update, const PropagationScene& background) {
    const PropagationScene& scene = update.scene;
    const math::Vector4 shift = update.full ? scene.shiftSince(background) : math::Vector4();
    const float seconds = update.full ? update.dt : secondsSinceFull_ + update.dt;
    const float step = scene.settings.stepOrInterval(seconds);
    const float limit = tuning::leastJump + tuning::fastestRide * step;
    const auto look = [&](SceneTransducerData& entry, const PropagationTransducer& transducer) {
        const math::Vector4 place = transducer.worldCenter(),
                            expected = entry.observedVelocity * step;
        if (std::isnan(entry.place.x())) entry.place = place; // a new one hasn't moved yet
        math::Vector4 way = place - entry.place;
        // The first object may have moved alone.
        if (length(way - shift - expected) < length(way - expected)) way -= shift;
        // A jet flies on, or its pairs would begin anew in each update. Games may place it by the
        // time of another frame, or in steps of their physics.
        const float stray = length(way - expected) - 0.5f * length(expected);
        const bool goesOn = stray * scene.unitScale <= limit;
        entry.hasJumped = length(way) * scene.unitScale > limit && !(entry.isUnderWay && goesOn);
        if (!update.full) return;
        entry.place = place;
        // What stands still while no time passes flies on after the pause.
        if (update.dt > 0.0f || length(way) > 0.0f) {
            entry.observedVelocity = step > 0.0f ? way / step : math::Vector4();
            entry.isUnderWay = goesOn;
        }
        // The room would describe the last place for seconds.
        if (entry.hasJumped) entry.room = {};
    };
    for (SceneSourceData* source : update.sources.current())
        look(*source, scene.sources[source->recordIndex]);
    for (SceneListenerData* listener : update.listeners.current())
        look(*listener, scene.listeners[listener->recordIndex]);
    secondsSinceFull_ = update.full ? 0.0f : seconds;
}

void ScenePairs::update(const PairUpdate& update, const PropagationScene& background,
                        math::RandomFloats& random) {
    for (SceneSourceData* source : update.sources.current())
        source->listen(update.scene.sources[source->recordIndex].soundCount);
    findJumps(update, background);
    updateRoomAABBs(update, random);
    clusters_.update(update);
    bool searches = false;
    if (update.full) {
        priority_.update(update, clusters_.pairs(), background.quality, onPromotion_);
        searches = ++fullUpdateCount_ % tuning::searchPeriod == 0;
    }
    listPairs(update, clusters_.pairs(), searches);
}

} // namespace qeva
