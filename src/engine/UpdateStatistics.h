#pragma once

// The counts and times of an update. Each half writes its own into the scene's results, if the
// application asks for statistics.

namespace qeva {

struct GeometricAudioScene;
struct Scene;

void writeSyncStatistics(const GeometricAudioScene& scene);
void writeAsyncStatistics(const Scene& scene, float renderLoad);

} // namespace qeva
