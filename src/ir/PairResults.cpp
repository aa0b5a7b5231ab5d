/*
 * Fills the result's list of sources and listeners from the scene. A traced pair joins a listener
 * to a cluster of sources, so each member gets an entry of its own: a cluster of three yields
 * three entries with the same response. The list only grows here, and `pairCount` tells how much
 * of it is current.
 */
#include "ir/PairResults.h"

#include "ir/IntensityOutput.h"
#include "ir/SceneResult.h"
#include "scene/PropagationScene.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

void outputPairResults(const PropagationScene& scene, SceneResult& result) {
    const uint32_t flags = result.flags; // once: the application may change them meanwhile
    // Set before the early return, so that a result which asks for no pairs lists none.
    result.pairCount = 0;
    result.bands = scene.bands;
    if (!(flags & TransducerPairResult::listingFlags)) return;

    // All entries are there before a pair gets the address of one.
    while (result.pairs.size() < scene.clusterMembers.size()) result.pairs.addNew();

    for (const PropagationListener& listener : scene.listeners) {
        for (const uint32_t i : listener.pairIndices()) {
            PropagationPair& pair = *scene.pairs[i];
            for (const uint32_t member : scene.members(scene.clusters[i])) {
                TransducerPairResult& entry = result.pairs[result.pairCount++];
                entry.reset(listener.object, scene.sources[member].object, flags);
                pair.results.addNew(&entry);
                if (flags & qevAudioSceneResultFlag_IntensityIR)
                    outputPairIntensityIR(pair, scene.bands, entry.intensityIR);
            }
        }
    }
}

} // namespace qeva
