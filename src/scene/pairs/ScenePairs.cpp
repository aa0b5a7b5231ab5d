#include "scene/pairs/ScenePairs.h"

#include "scene/pairs/PairListing.h"

namespace qeva {

namespace {

void updateRoomAABBs(const PairUpdate& update, math::RandomFloats& random) {
    const PropagationScene& scene = update.scene;
    const float retention =
        RoomBox::retention(update.full ? scene.settings.stepOrInterval(update.dt) : update.dt);
    for (SceneSourceData* source : update.sources.current())
        source->room.update(scene.sources[source->recordIndex], scene, random, retention);
    for (SceneListenerData* listener : update.listeners.current())
        listener->room.update(scene.listeners[listener->recordIndex], scene, random, retention);
}

} // namespace

void ScenePairs::update(const PairUpdate& update, const PropagationScene& background,
                        math::RandomFloats& random) {
    updateRoomAABBs(update, random);
    clusters_.update(update);
    if (update.full) {
        priority_.update(update, clusters_.pairs(), background.quality, onPromotion_);
        ++fullUpdateCount_;
    }
    listPairs(update, clusters_.pairs(), fullUpdateCount_ % tuning::echoSearchPeriod == 0);
}

} // namespace qeva
