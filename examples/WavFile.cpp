/*
 * Reads mono WAV files into floats and writes stereo ones with 16-bit samples. The reader loads
 * the whole file and walks its chunks: it remembers the format from one, and returns at the first
 * chunk of sound, so the format has to come before it. The writer puts out one header and the
 * samples in a single pass. Both copy numbers as raw bytes, which fits the little-endian file only
 * on a little-endian machine.
 */
#include "WavFile.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace {

constexpr uint32_t sampleRate = 48000;
constexpr uint16_t integerSamples = 1, floatSamples = 3, extensible = 0xFFFE;

// Mirrors the format chunk byte for byte: 16 bytes without padding. Changing a field's size or
// order breaks both reading and writing.
struct Format {
    uint16_t type;
    uint16_t channels;
    uint32_t sampleRate;
    uint32_t bytesPerSecond;
    uint16_t bytesPerFrame;
    uint16_t bitsPerSample;
};

template <typename Sample>
std::vector<Sample> samplesOf(const char* data, size_t size) {
    // Bytes that don't fill a whole sample are dropped.
    std::vector<Sample> samples(size / sizeof(Sample));
    if (!samples.empty()) std::memcpy(samples.data(), data, samples.size() * sizeof(Sample));
    return samples;
}

} // namespace

std::vector<float> readMonoWavFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("can't open " + path);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    // The size is checked before the comparison at 8, which would throw another kind of exception
    // on a shorter file.
    if (bytes.compare(0, 4, "RIFF") || bytes.size() < 12 || bytes.compare(8, 4, "WAVE"))
        throw std::runtime_error(path + " is no WAV file");

    // Zeros make a file whose sound comes before its format fail the check for mono.
    Format format{};
    for (size_t chunk = 12; chunk + 8 <= bytes.size();) {
        uint32_t size;
        std::memcpy(&size, &bytes[chunk + 4], sizeof size);
        const char* const data = bytes.data() + chunk + 8;
        // A chunk may claim more than the file holds, as when it was cut short. Then only what is
        // there is used.
        const size_t available = std::min<size_t>(size, bytes.size() - chunk - 8);
        if (!bytes.compare(chunk, 4, "fmt ")) {
            std::memcpy(&format, data, std::min(available, sizeof format));
            constexpr size_t subformat = 24; // where an extensible header keeps the type
            // If the header is too short for this, the type stays extensible and is refused at the
            // sound.
            if (format.type == extensible && available >= subformat + sizeof format.type)
                std::memcpy(&format.type, data + subformat, sizeof format.type);
        } else if (!bytes.compare(chunk, 4, "data")) {
            if (format.channels != 1 || format.sampleRate != sampleRate)
                throw std::runtime_error(path + " isn't mono at 48000 Hz");
            if (format.type == floatSamples && format.bitsPerSample == 32)
                return samplesOf<float>(data, available);
            if (format.type != integerSamples || format.bitsPerSample != 16)
                throw std::runtime_error(path + " has neither 16-bit nor float samples");
            std::vector<float> samples;
            // Maps -32768 to -1 and 32767 to just below 1.
            for (const int16_t sample : samplesOf<int16_t>(data, available))
                samples.push_back(float(sample) / 32768.0f);
            return samples;
        }
        // Chunks start at even offsets, so one of 5 bytes takes 8 + 5 + 1 = 14.
        chunk += 8 + size_t(size) + size % 2;
    }
    throw std::runtime_error(path + " holds no sound");
}

bool writeStereoWavFile(const std::string& path, const std::vector<float>& samples) {
    const Format format{integerSamples, 2, sampleRate, sampleRate * 4, 4, 16};
    const uint32_t formatSize = sizeof format, dataSize = uint32_t(samples.size() * 2);
    // Counts all that follows this number: "WAVE", two chunk headers of 8 bytes, the format and
    // the sound, so 36 bytes more than the sound alone.
    const uint32_t size = 4 + 8 + formatSize + 8 + dataSize;

    std::ofstream file(path, std::ios::binary);
    const auto write = [&](const auto& value) {
        file.write(reinterpret_cast<const char*>(&value), sizeof value);
    };
    file << "RIFF";
    write(size);
    file << "WAVEfmt ";
    write(formatSize);
    write(format);
    file << "data";
    write(dataSize);
    // Starting at 1 leaves quieter sounds as they are. A peak of 2 halves every sample, which
    // keeps them within 16 bits.
    float peak = 1.0f;
    for (const float sample : samples) peak = std::max(peak, std::fabs(sample));
    for (const float sample : samples) write(int16_t(std::lrint(sample / peak * 32767.0f)));
    // A stream stays failed after an error, so this one check also covers the opening and the
    // writes above.
    return bool(file.flush());
}
