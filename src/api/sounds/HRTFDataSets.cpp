/*
 * Loads HRTF data sets from a file or from memory, registers them and selects the one in use. Both
 * loaders end in qevAudio_RegisterHRTFDataSet, and its result decides about the memory: after
 * success it stays, after failure the loader releases it. The last two calls set options outside
 * any context.
 */
#include "QEVAudio/hrtf/HRTFDataSetFile.h"
#include "QEVAudio/hrtf/VolumetricHRTF.h"
#include "api/sounds/SoundCall.h"

#include <cstdlib>
#include <cstring>

// HRTF data sets are never released: voices of any context may use them. Files are read before the
// context is locked, so that its sounds play on.

qevAudioResult qevAudio_LoadHRTFDataSet(qevAudioContext_* context, const char* path,
                                        int32_t* index) {
    if (!context || !path || !index) return qevAudioError_InvalidParam;
    // An early check, so that a refused context costs no reading. Registering checks again,
    // because the lock is not held in between.
    if (const ContextCall call(context); call.refusal()) return call.refusal();
    HRTFDataSet dataSet;
    if (const int status = QevHQ::readHRTFDataSet(path, &dataSet))
        return status == QevHQ::kFileTooLarge ? qevAudioError_AllocationFailed
                                              : qevAudioError_Unknown;
    const qevAudioResult result = qevAudio_RegisterHRTFDataSet(context, &dataSet, index);
    // Only after a failure, as a registered data set goes on using this memory.
    if (result) QevHQ::discardHRTFDataSet(dataSet);
    return result;
}

qevAudioResult qevAudio_LoadHRTFDataSetMemory(qevAudioContext_* context, const void* data,
                                              int32_t size, int32_t* index) {
    if (!context || !data || size < 0 || !index) return qevAudioError_InvalidParam;
    if (const ContextCall call(context); call.refusal()) return call.refusal();
    // A copy, so that the caller may release its own data as soon as the call returns.
    void* const image = std::malloc(size_t(size));
    if (!image) return qevAudioError_AllocationFailed;
    std::memcpy(image, data, size_t(size));
    HRTFDataSet dataSet;
    // Stays in place when the image can't be read, so that both kinds of failure reach the free
    // below.
    qevAudioResult result = qevAudioError_Unknown;
    if (!QevHQ::readHRTFDataSetMemory(image, size, &dataSet))
        result = qevAudio_RegisterHRTFDataSet(context, &dataSet, index);
    if (result) std::free(image);
    return result;
}

qevAudioResult qevAudio_RegisterHRTFDataSet(qevAudioContext_* context, const HRTFDataSet* dataSet,
                                            int32_t* index) {
    if (!context || !dataSet || !index) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    // Unlike the reading of files, this runs while call is alive, as it changes the context's
    // list.
    return build(__func__,
                 [&] { return context->shared.dataSets.registerDataSet(dataSet, index); });
}

qevAudioResult qevAudio_SetHRTFDataSetIndex(qevAudioContext_* context, int32_t index) {
    if (!context) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    return build(__func__, [&] { return context->shared.dataSets.setDataSetIndex(index); });
}

qevAudioResult qevAudio_SetHRTFModeSphericalHarmonicsEnabled(int32_t enabled) {
    // Shared by all contexts, which is why none is asked for.
    QevHQ::HRTF_ModeSHMangitudeEnabled = enabled != 0;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetHRTFSphericalHarmonicsOrder(int32_t order) {
    QevHQ::HRTF_SphericalHarmonicOrder = order;
    return qevAudioSuccess;
}
