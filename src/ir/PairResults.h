#pragma once

namespace qeva {

class PropagationScene;
struct SceneResult;

/// Lists an entry for each source of each pair, listener by listener, if the result's flags ask for
/// pairs, and writes the intensity responses if they ask for those. Each pair's `results` then
/// names its entries, for later stages of the update to add to. The scene is the background's copy.
void outputPairResults(const PropagationScene& scene, SceneResult& result);

} // namespace qeva
