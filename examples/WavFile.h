#pragma once

#include <string>
#include <vector>

/// Reads a mono file at 48000 Hz, of 16-bit or float samples. Throws a std::runtime_error that says
/// what is wrong with another one.
std::vector<float> readMonoWavFile(const std::string& path);

/// Writes interleaved samples as 16 bits at 48000 Hz, all of them quieter if any is beyond full
/// level. False when that fails.
bool writeStereoWavFile(const std::string& path, const std::vector<float>& samples);
