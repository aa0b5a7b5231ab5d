/*
 * Creates and destroys HRTFs and moves their data to and from serializers and files. The file
 * functions reuse the serializer functions around an open stream, except for the headerless
 * format, which has its own reader. A failed transfer gives Unknown here, not OperationFailed as
 * for geometries.
 */
#include "api/scenes/Files.h"
#include "hrtf/HRTF.h"

using namespace qeva;
using namespace qeva::api;

namespace {

qevAudioResult toResult(bool succeeded) {
    return succeeded ? qevAudioSuccess : qevAudioError_Unknown;
}

// Without a header the layout can't come from the data, so it is fixed here.
qevAudioResult readHeaderlessData(HRTF* hrtf, const qevAudioSerializer* serializer) {
    return toResult(HRTF::readHeaderlessHRTF(*serializer, *hrtf, HRTF::Representation::Sampled,
                                             HRTF::Domain::Spectrum));
}

} // namespace

qevAudioResult qevAudio_CreateHRTF(qevAudioPropagationContext context, qevAudioHRTF* hrtf) {
    // The context is only tested for null: the HRTF is built without it and doesn't belong to it.
    if (!context || !hrtf) return qevAudioError_InvalidParam;
    void* block = Allocator::allocator(sizeof(HRTF));
    if (!block) return qevAudioError_AllocationFailed;
    *hrtf = new (block) HRTF();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_DestroyHRTF(qevAudioHRTF hrtf) {
    if (!hrtf) return qevAudioError_InvalidParam;
    // Listeners keep the bare pointer they were given, and nothing here clears it. Take the HRTF
    // off them first.
    Allocator::destroy(hrtf);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_HRTFWriteData(qevAudioHRTF hrtf, const qevAudioSerializer* serializer) {
    if (!hrtf || !serializer || !serializer->write) return qevAudioError_InvalidParam;
    return toResult(HRTF::writeInternalHRTF(*serializer, *hrtf));
}

qevAudioResult qevAudio_HRTFReadData(qevAudioHRTF hrtf, const qevAudioSerializer* serializer) {
    if (!hrtf || !serializer || !serializer->read) return qevAudioError_InvalidParam;
    return toResult(HRTF::readInternalHRTF(*serializer, *hrtf));
}

qevAudioResult qevAudio_HRTFWriteFile(qevAudioHRTF hrtf, const char* path) {
    // A null HRTF is refused before the file is opened, and so before it is emptied.
    return writeFile(hrtf, path, qevAudio_HRTFWriteData, qevAudioError_Unknown);
}

qevAudioResult qevAudio_HRTFReadFile(qevAudioHRTF hrtf, const char* path) {
    return readFile(hrtf, path, qevAudio_HRTFReadData);
}

qevAudioResult qevAudio_HRTFReadFileDat(qevAudioHRTF hrtf, const char* path) {
    return readFile(hrtf, path, readHeaderlessData);
}
