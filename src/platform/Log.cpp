#include "platform/Log.h"

#include <cstdarg>
#include <cstdio>

#include "qevAudio.h"

namespace {

constexpr size_t bufferSize = 1024;

} // namespace

// Each line is written by one call, so that lines of several threads don't mix.

void qevAudioInternal_Log(const char* reporter, const char* format, ...) {
    char message[bufferSize];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, bufferSize, format, arguments);
    va_end(arguments);
    std::printf("%s: %s\n", reporter, message);
}

void qevAudioShared_Log(const char* format, ...) {
    char message[bufferSize];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, bufferSize, format, arguments);
    va_end(arguments);
    std::puts(message);
}
