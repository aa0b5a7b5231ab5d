#pragma once

#include "platform/Serializer.h"

/// The exported functions that take a path are those that take a serializer, around an open file.
namespace qeva::api {

template <typename Object>
using Transfer = qevAudioResult (*)(Object*, const qevAudioSerializer*);

template <typename Object>
qevAudioResult readFile(Object* object, const char* path, Transfer<Object> read) {
    if (!object) return qevAudioError_InvalidParam;
    FileStream file(path, FileStream::Mode::Read);
    return file.isOpen() ? read(object, &file.serializer) : qevAudioError_InvalidParam;
}

/// `incomplete` is the result when the file's last part can't be stored, as on a full disk.
template <typename Object>
qevAudioResult writeFile(Object* object, const char* path, Transfer<Object> write,
                         qevAudioResult incomplete) {
    if (!object) return qevAudioError_InvalidParam;
    FileStream file(path, FileStream::Mode::Write);
    if (!file.isOpen()) return qevAudioError_InvalidParam;
    const qevAudioResult result = write(object, &file.serializer);
    return file.close() ? result : incomplete;
}

} // namespace qeva::api
