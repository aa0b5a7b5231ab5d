#pragma once

#include "qevAudio.h"

/// A qevAudioRaycastCallback that finds walls in a scene of the propagation engine, its user data.
void castRayIntoScene(qevAudioVector3f_ origin, qevAudioVector3f_ direction,
                      qevAudioVector3f_* hitPoint, qevAudioVector3f_* hitNormal,
                      float* bandReflectances, void* scene);
