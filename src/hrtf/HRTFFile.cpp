/*
 * Reads and writes the engine's own file format, both through a qevAudioSerializer, so that paths
 * and memory blocks share one reader and one writer. Reading checks the header, lets the format
 * set up an empty set, then adds shell after shell. The result reaches the caller's set only once
 * the whole of it has passed. Writing goes through the same parts in the same order, so a change
 * to one side needs the same change to the other.
 */
#include <cmath>
#include <cstring>

#include "hrtf/HRTF.h"
#include "platform/Serializer.h"

/// The engine's own HRTF file: a header, the set's format, and each shell as it lies in memory,
/// without the room between filters. All numbers are little-endian.

namespace qeva {

namespace {

// Spelled out as single characters so that there is no terminating zero: its size is 8, the same
// as that of Header::magic, and both the comparison and the copy rely on this.
constexpr char fileMagic[] = {'Q', 'E', 'V', 'A', 'H', 'R', 'T', 'F'};

struct Header {
    char magic[8];
    uint8_t flags;
    uint8_t reserved;
    uint16_t version;
    uint32_t reserved2;
};

struct Format {
    uint32_t representation;
    uint32_t domain;
    uint32_t shellCount;
    uint32_t channelCount;
    uint32_t length;
    uint32_t valuesPerFilter;
    double sampleRate;
};

struct ShellHeader {
    uint32_t sampleCount;
    float radius;
};

// The structs are themselves the layout of the file, so padding would become part of it. In
// Format, six numbers of 4 bytes put sampleRate at offset 24, where a double needs no padding: 24
// + 8 = 32.
static_assert(sizeof(Header) == 16 && sizeof(Format) == 32 && sizeof(ShellHeader) == 8);

// Far above any HRTF. Conversions take scratch for each channel and tap, even without shells.
constexpr uint32_t maxLength = 1 << 16;
constexpr uint32_t maxChannelCount = 1024;

bool readFormat(const qevAudioSerializer& file, HRTF& set, uint32_t& shellCount) {
    Format format;
    if (!readValue(file, format)) return false;
    // Narrowed before the checks, since this is the value that the set will get.
    const float sampleRate = float(format.sampleRate);
    // The numbers are compared before they become enums, which takes SphericalHarmonics and Polar
    // to be the last of theirs. An enumerator added behind them would be refused here until the
    // limit moves.
    if (format.representation > uint32_t(HRTF::Representation::SphericalHarmonics) ||
        format.domain > uint32_t(HRTF::Domain::Polar) || format.length > maxLength ||
        format.channelCount > maxChannelCount || !std::isfinite(sampleRate) || sampleRate <= 0.0f)
        return false;

    // Must come before the check of valuesPerFilter: the set works out its own count from the
    // format, and the file has to agree with it.
    set.reset(format.channelCount, format.length, sampleRate,
              HRTF::Representation(format.representation), HRTF::Domain(format.domain));
    shellCount = format.shellCount;
    const bool canHoldShells = format.channelCount > 0 && format.length > 0;
    return format.valuesPerFilter == set.valuesPerFilter() && (canHoldShells || shellCount == 0);
}

/// Adds the shell only after all of it has arrived.
bool readShell(const qevAudioSerializer& file, HRTF& set) {
    ShellHeader header;
    if (!readValue(file, header) || header.sampleCount == 0) return false;

    const size_t values = set.valuesPerFilter();
    // With at most 1024 channels and fewer than 2^32 samples, this stays below 2^42, which a
    // size_t of 64 bits holds. Only the product with the values per filter needs the overflow
    // check.
    const size_t filterCount = set.channelCount() * size_t(header.sampleCount);
    size_t filterValues;
    if (__builtin_mul_overflow(filterCount, values, &filterValues)) return false;

    HRTF::Rows filters, delays;
    PODArray<HRTF::Direction, 2> directions;
    if (!readRow(file, filterValues, filters) ||
        !readRow(file, set.hasDelays() ? filterCount : 0, delays))
        return false;
    if (set.representation() == HRTF::Representation::Sampled &&
        !readRow(file, header.sampleCount, directions))
        return false;

    // The file packs filters one behind the other, while a shell may leave room between them. So
    // they are copied one at a time, channel by channel and sample by sample, as writeShell puts
    // them out.
    HRTF::Shell& shell = set.editShell(set.addShell(header.radius, header.sampleCount));
    const float* filter = filters.data();
    for (size_t channel = 0; channel < set.channelCount(); ++channel)
        for (size_t s = 0; s < shell.sampleCount; ++s, filter += values)
            std::copy_n(filter, values, shell.filter(channel, s));
    std::copy_n(delays.data(), delays.size(), shell.delays.data());
    std::copy_n(directions.data(), directions.size(), shell.directions.data());
    return true;
}

bool writeShell(const qevAudioSerializer& file, const HRTF& set, const HRTF::Shell& shell) {
    if (!writeValue(file, ShellHeader{uint32_t(shell.sampleCount), shell.radius})) return false;
    for (size_t channel = 0; channel < set.channelCount(); ++channel)
        for (size_t s = 0; s < shell.sampleCount; ++s)
            if (!writeBytes(file, shell.filter(channel, s), set.valuesPerFilter() * sizeof(float)))
                return false;
    // readShell expects one direction per sample for a sampled set and none for harmonics. The
    // size of this array has to match that, or the next shell would be read from the wrong place.
    return writeBytes(file, shell.delays.data(), shell.delays.size() * sizeof(float)) &&
           writeBytes(file, shell.directions.data(),
                      shell.directions.size() * sizeof(HRTF::Direction));
}

} // namespace

bool HRTF::readInternalHRTF(const char* path, HRTF& output) {
    FileStream file(path, FileStream::Mode::Read);
    return file.isOpen() && readInternalHRTF(file.serializer, output);
}

bool HRTF::readInternalHRTF(const unsigned char* data, size_t size, HRTF& output) {
    MemoryStream stream{const_cast<unsigned char*>(data), size};
    return readInternalHRTF({memoryReadCallback, nullptr, nullptr, &stream}, output);
}

bool HRTF::readInternalHRTF(const qevAudioSerializer& file, HRTF& output) {
    Header header;
    if (!file.read || !readValue(file, header) ||
        std::memcmp(header.magic, fileMagic, sizeof(fileMagic)) != 0 || header.version != 1)
        return false;

    HRTF set;
    uint32_t shellCount;
    if (!readFormat(file, set, shellCount)) return false;
    for (uint32_t i = 0; i < shellCount; ++i)
        if (!readShell(file, set)) return false;
    if (!set.isUsable()) return false;
    // Until here, failures leave the caller's set as it was.
    output = std::move(set);
    return true;
}

bool HRTF::writeInternalHRTF(const char* path, const HRTF& set) {
    FileStream file(path, FileStream::Mode::Write);
    // Closing counts as part of writing, because buffered data may fail to reach the disk only
    // then.
    return file.isOpen() && writeInternalHRTF(file.serializer, set) && file.close();
}

// A null buffer is accepted only with a size of 0. In that case, size receives the position that
// the stream has reached after all has been written.
bool HRTF::writeInternalHRTF(unsigned char* buffer, size_t& size, const HRTF& set) {
    if (!buffer && size != 0) return false;
    MemoryStream stream{buffer, size};
    if (!writeInternalHRTF({nullptr, memoryWriteCallback, nullptr, &stream}, set)) return false;
    if (size == 0) size = stream.position;
    return true;
}

bool HRTF::writeInternalHRTF(const qevAudioSerializer& file, const HRTF& set) {
    if (!file.write) return false;
    // Version 1 is the only one that reading accepts. Flags and reserved fields are written as 0,
    // and reading doesn't look at them.
    Header header{{}, 0, 0, 1, 0};
    std::copy_n(fileMagic, sizeof(fileMagic), header.magic);
    const Format format{uint32_t(set.representation()),
                        uint32_t(set.domain()),
                        uint32_t(set.shellCount()),
                        uint32_t(set.channelCount()),
                        uint32_t(set.length()),
                        uint32_t(set.valuesPerFilter()),
                        set.sampleRate()};
    if (!writeValue(file, header) || !writeValue(file, format)) return false;
    for (size_t i = 0; i < set.shellCount(); ++i)
        if (!writeShell(file, set, set.shell(i))) return false;
    return true;
}

} // namespace qeva
