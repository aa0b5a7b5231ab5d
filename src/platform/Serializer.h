#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/PODArray.h"
#include "qevAudio.h"

/// Files and blocks of memory behind the functions of a `qevAudioSerializer`, through which every
/// reader and writer works.

namespace qeva {

/// For a `FILE*`.
size_t fileReadCallback(void* file, void* destination, size_t size);
size_t fileWriteCallback(void* file, const void* source, size_t size);
int64_t fileSeekCallback(void* file, int64_t offset);

/// A block of memory that is read or written from its start.
struct MemoryStream {
    uint8_t* data;
    size_t size; ///< 0 for a writer that only counts: `position` is then what it needs
    size_t position = 0;
};

/// For a `MemoryStream*`. They stop at its end; seeking returns how far it went.
size_t memoryReadCallback(void* stream, void* destination, size_t size);
size_t memoryWriteCallback(void* stream, const void* source, size_t size);
int64_t memorySeekCallback(void* stream, int64_t offset);

/// A file that is open as long as this exists.
class FileStream {
public:
    enum class Mode { Read, Write };

    /// `path` may be null, which opens nothing.
    FileStream(const char* path, Mode);
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;
    ~FileStream() { close(); }

    bool isOpen() const { return serializer.user; }
    /// Only after this is a written file complete. False when its last part couldn't be stored.
    bool close();

    qevAudioSerializer serializer;
};

/// These fail when fewer bytes move than are asked for.
inline bool readBytes(const qevAudioSerializer& from, void* destination, size_t size) {
    return size == 0 || from.read(from.user, destination, size) == size;
}
inline bool writeBytes(const qevAudioSerializer& to, const void* source, size_t size) {
    return size == 0 || to.write(to.user, source, size) == size;
}
template <typename T>
bool readValue(const qevAudioSerializer& from, T& value) {
    return readBytes(from, &value, sizeof(T));
}
template <typename T>
bool writeValue(const qevAudioSerializer& to, const T& value) {
    return writeBytes(to, &value, sizeof(T));
}

/// Reads one row of `count` values. Takes memory only as they arrive, so that a damaged count can't
/// exhaust it.
template <typename T, typename Alloc>
bool readRow(const qevAudioSerializer& from, size_t count, PODArray<T, 2, size_t, Alloc>& row) {
    row.resize(1, 0);
    for (size_t arrived = 0; arrived < count;) {
        const size_t next = std::min(count - arrived, std::max(arrived, size_t(1) << 16));
        row.resize(1, arrived + next);
        if (!readBytes(from, row.data() + arrived, next * sizeof(T))) return false;
        arrived += next;
    }
    return true;
}

} // namespace qeva
