#include "engine/Scene.h"

#include "engine/GeometricAudioContext.h"

namespace qeva {

Scene::Scene(GeometricAudioContext& context, const qevAudioSceneConfiguration* configuration)
    : updateJob(context, *this) {
    if (configuration && configuration->traceRayFirstHit && configuration->traceRayAnyHit &&
        configuration->getRayMaterial)
        rays = *configuration;
}

GeometricAudioScene::GeometricAudioScene(GeometricAudioContext& context, AudioMedium medium,
                                         const qevAudioSceneConfiguration* configuration)
    : AudioScene(context, std::move(medium)), internal(context, configuration) {}

SceneUpdateJob::SceneUpdateJob(GeometricAudioContext& context, Scene& scene)
    : context_(context), scene_(scene) {
    deadline = &scene.updateDeadline;
}

void SceneUpdateJob::execute() { context_.updateSceneAsync(scene_); }

} // namespace qeva
