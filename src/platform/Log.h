#pragma once

/// Writes the line "reporter: message" to the standard output. The reporter is the exported name of
/// the function that speaks; the message keeps its first 1023 bytes.
void qevAudioInternal_Log(const char* reporter, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
