/*
 * Adapts C files and memory blocks to the callbacks of a `qevAudioSerializer`, whose `user`
 * pointer comes back as each callback's first argument. A `FileStream` sets only the callback for
 * its own direction and leaves the other null.
 */
#include "platform/Serializer.h"

#include <cstdio>
#include <cstring>

namespace qeva {

size_t fileReadCallback(void* file, void* destination, size_t size) {
    return std::fread(destination, 1, size, static_cast<FILE*>(file));
}

size_t fileWriteCallback(void* file, const void* source, size_t size) {
    return std::fwrite(source, 1, size, static_cast<FILE*>(file));
}

int64_t fileSeekCallback(void* file, int64_t offset) {
    return fseeko(static_cast<FILE*>(file), offset, SEEK_CUR);
}

size_t memoryReadCallback(void* user, void* destination, size_t size) {
    MemoryStream& stream = *static_cast<MemoryStream*>(user);
    // A read near the end is cut short: at position 8 of 10, a request for 5 bytes gets 2.
    size = std::min(size, stream.size - stream.position);
    if (size) std::memcpy(destination, stream.data + stream.position, size);
    stream.position += size;
    return size;
}

size_t memoryWriteCallback(void* user, const void* source, size_t size) {
    MemoryStream& stream = *static_cast<MemoryStream*>(user);
    // Without a size `data` isn't touched, and the full request counts as written.
    if (stream.size) {
        size = std::min(size, stream.size - stream.position);
        if (size) std::memcpy(stream.data + stream.position, source, size);
    }
    stream.position += size;
    return size;
}

int64_t memorySeekCallback(void* user, int64_t offset) {
    MemoryStream& stream = *static_cast<MemoryStream*>(user);
    const bool forward = offset >= 0;
    // Negated as unsigned, since the lowest int64_t has no positive counterpart.
    const uint64_t wanted = forward ? uint64_t(offset) : -uint64_t(offset);
    const size_t moved =
        std::min<uint64_t>(wanted, forward ? stream.size - stream.position : stream.position);
    stream.position = forward ? stream.position + moved : stream.position - moved;
    // The distance carries no sign: going back 5 from position 3 returns 3.
    return int64_t(moved);
}

FileStream::FileStream(const char* path, Mode mode)
    : serializer{mode == Mode::Read ? fileReadCallback : nullptr,
                 mode == Mode::Write ? fileWriteCallback : nullptr, fileSeekCallback,
                 path ? std::fopen(path, mode == Mode::Read ? "rb" : "wb") : nullptr} {}

bool FileStream::close() {
    if (!isOpen()) return false;
    // The handle is cleared first, so the destructor's close() after this one does nothing.
    // fclose() writes out what is still buffered, which can fail.
    return std::fclose(static_cast<FILE*>(std::exchange(serializer.user, nullptr))) == 0;
}

} // namespace qeva
