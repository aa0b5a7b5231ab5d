#pragma once

#include "dsp/AudioBuffer.h"
#include "dsp/AudioSpectrum.h"
#include "ir/IntensityIR.h"
#include "platform/Atomic.h"
#include "qevAudio.h"

namespace qeva {

/// What an update found out about a source and a listener.
struct TransducerPairResult {
    /// Flags of a result that ask for the two spectra.
    static constexpr uint32_t rt60Flag = 0x8, levelFlag = 0x10;
    static constexpr uint32_t pressureIRFlag = 0x4;
    /// With any of these a result lists its pairs.
    static constexpr uint32_t listingFlags =
        qevAudioSceneResultFlag_IntensityIR | pressureIRFlag | rt60Flag | levelFlag;

    /// Makes it an empty entry of these two, and keeps its memory.
    void reset(AudioListener* newListener, AudioSource* newSource, uint32_t newFlags) {
        listener = newListener;
        source = newSource;
        flags = newFlags;
        intensityIR.reset();
        pressureIR.resize(0, 0);
        rt60Spectrum.clear();
        levelSpectrum.clear();
    }

    AudioListener* listener = nullptr;
    AudioSource* source = nullptr;
    uint32_t flags = 0;        ///< those of the result when this was filled
    IntensityIR intensityIR{}; ///< empty without `qevAudioSceneResultFlag_IntensityIR`
    /// What convolution plays; empty without `pressureIRFlag`, and for a pair that isn't convolved.
    AudioBuffer pressureIR{};
    /// Of a pair's reverberation network, at the centres of the bands; empty without one.
    AudioSpectrum rt60Spectrum{};  ///< seconds
    AudioSpectrum levelSpectrum{}; ///< amplitude
};

/// What one update found out about its scene.
struct SceneResult {
    Atomic<uint32_t> flags; ///< what the application asks for; the same in both halves

    ArrayList<TransducerPairResult> pairs; ///< may be longer, to keep its memory
    uint64_t pairCount = 0;                ///< how many of them are this update's

    // Statistics
    uint64_t listenerCount = 0; ///< on the scene's list
    uint64_t activeListenerCount = 0;
    uint64_t sourceCount = 0;
    uint64_t activeSourceCount = 0;
    uint64_t objectCount = 0;
    uint64_t activeObjectCount = 0;
    float syncTime = 0;  ///< seconds of the update's synchronous half
    float asyncTime = 0; ///< and of its background half
    float renderLoad = 0;
    float spare = 0;

    FrequencyBands bands; ///< of the pairs
};
static_assert(sizeof(SceneResult) == 128 && offsetof(SceneResult, pairs) == 8 &&
              offsetof(SceneResult, pairCount) == 32 && offsetof(SceneResult, syncTime) == 88 &&
              offsetof(SceneResult, bands) == 104);

} // namespace qeva
