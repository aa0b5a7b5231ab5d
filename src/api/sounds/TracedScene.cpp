#include "api/sounds/TracedScene.h"

#include <iterator>
#include <numeric>

TracedScene::~TracedScene() {
    if (context) qevAudio_DestroyContext2(context); // with all that belongs to it
}

qevAudioResult TracedScene::create() {
    qevAudioContextConfiguration configuration;
    qevAudio_InitializeContextConfiguration(&configuration);
    configuration.frequencyBandCount = kBands;
    configuration.directSHOrder = configuration.reverbSHOrder = 1;
    if (auto failure = qevAudio_CreateContext2(&context, &configuration)) return failure;
    // The voices render the direct sound. They only ask how much of it arrives.
    qevAudio_ContextSetFlag(context, qevAudioContextFlag_DirectPaths, false);
    qevAudio_ContextSetFlag(context, qevAudioContextFlag_DirectTracing, true);
    qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_UpdateInterval, 0.02f);

    const qevAudioSceneConfiguration noRayFunctions{};
    if (auto failure = qevAudio_CreateScene(context, &scene, &noRayFunctions)) return failure;

    const qevAudioListenerConfiguration ears{
        qevAudioListenerFlag_Enabled | qevAudioListenerFlag_Shape |
            qevAudioListenerFlag_IndirectPaths | qevAudioListenerFlag_Reserved |
            qevAudioListenerFlag_DirectTracing,
        0, qevAudioChannelLayout_SphericalHarmonics, 0, kChannels};
    if (auto failure = qevAudio_CreateListener(context, &listener, &ears)) return failure;
    qevAudio_ListenerSetPropertyf(listener, qevAudioListenerProperty_RayFactor, 1.0f);
    return qevAudio_SceneAddListener(scene, listener);
}

qevAudioResult TracedScene::addSource(float rangeMin, float rangeMax, qevAudioSource* source) {
    const qevAudioSourceConfiguration configuration{qevAudioSourceFlag_IndirectPaths |
                                                        qevAudioSourceFlag_Parametric |
                                                        qevAudioSourceFlag_SourceDirectIR,
                                                    0, qevAudioChannelLayout_Mono, 0, 1};
    if (auto failure = qevAudio_CreateSource(context, source, &configuration)) return failure;
    qevAudio_SourceSetPropertyf(*source, qevAudioSourceProperty_RangeMin, rangeMin);
    qevAudio_SourceSetPropertyf(*source, qevAudioSourceProperty_RangeMax, rangeMax);
    qevAudio_SourceSetPropertyf(*source, qevAudioSourceProperty_Radius, 0.0f);
    return qevAudio_SceneAddSource(scene, *source);
}

void TracedScene::clearSources() {
    qevAudio_SceneFinishUpdate(scene);
    qevAudioSource source;
    while (qevAudio_SceneGetSource(scene, 0, &source) == qevAudioSuccess) {
        qevAudio_SceneRemoveSource(scene, source);
        qevAudio_DestroySource(source);
    }
}

qevAudioResult TracedScene::update(float seconds, bool traceIndirectPaths) {
    const auto result =
        qevAudio_ContextSetFlag(context, qevAudioContextFlag_IndirectPaths, traceIndirectPaths);
    return result ? result : qevAudio_SceneUpdateAsync(scene, seconds);
}

qevAudioResult TracedScene::directGain(qevAudioSource source, float* gain) const {
    float gains[kBands], coefficients[kChannels * kBands];
    qevAudioSourceDirectIR direct{
        gains, std::size(gains), coefficients, std::size(coefficients), 0, 0, 0};
    if (auto failure = qevAudio_SourceGetDirectIR(source, listener, &direct)) return failure;
    *gain = std::accumulate(std::begin(gains), std::end(gains), 0.0f) / kBands;
    return qevAudioSuccess;
}
