/*
 * Turns numbers into file bytes and connects strings to the serializer callbacks, so tests can
 * build, capture and replay files in memory.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/Serializer.h"

/// Files for tests, as strings of bytes.

template <typename T>
std::string bytesOf(std::initializer_list<T> values) {
    // The explicit length keeps zero bytes, and the numbers keep the machine's byte order.
    return {reinterpret_cast<const char*>(values.begin()), values.size() * sizeof(T)};
}

/// A serializer that appends to the string.
inline qevAudioSerializer appendingTo(std::string& bytes) {
    // Without captures the lambda converts to a plain function pointer. The string therefore
    // travels as the user pointer and must outlive the serializer.
    const auto append = [](void* user, const void* source, size_t size) {
        static_cast<std::string*>(user)->append(static_cast<const char*>(source), size);
        return size;
    };
    return {nullptr, append, nullptr, &bytes};
}

/// What an exported function that takes a serializer writes.
template <typename Handle>
std::string written(qevAudioResult (*write)(Handle, const qevAudioSerializer*), Handle handle) {
    std::string bytes;
    const qevAudioSerializer to = appendingTo(bytes);
    EXPECT_EQ(write(handle, &to), qevAudioSuccess);
    return bytes;
}

template <typename Handle>
qevAudioResult readFrom(std::string bytes,
                        qevAudioResult (*read)(Handle, const qevAudioSerializer*), Handle handle) {
    // The stream points into this function's own copy, which lives until the read has returned.
    qeva::MemoryStream stream{reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()};
    const qevAudioSerializer from{qeva::memoryReadCallback, nullptr, nullptr, &stream};
    return read(handle, &from);
}
