/*
 * Loads a data-set file as one block of memory and describes it by pointers into that block, and
 * writes a set back in the same layout. Reading checks the header, then walks the tables in the
 * file's order: ring sizes, HRIRs, delays, harmonics' HRIRs, magnitudes. The order matters because
 * the size of a table follows from the header and, for HRIRs and delays, from the ring sizes. The
 * caller's record is filled in only when everything has passed.
 */
#include "QEVAudio/hrtf/HRTFDataSetFile.h"

#include <bit>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

static_assert(std::endian::native == std::endian::little, "Tables are used as the file holds them");

namespace QevHQ {
namespace {

/// The first letter takes the highest byte, so files hold the names backwards.
constexpr uint32_t fourLetters(const char (&name)[5]) {
    return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 |
           uint32_t(name[3]);
}

// 120 bytes: the record up to its pointers, which would mean nothing in a file.
constexpr uint32_t kHeaderSize = offsetof(HRTFDataSet, azimuthCounts);
constexpr int64_t kNameSize = 4; ///< Of a table.
constexpr uint32_t kHrtfCode = fourLetters("QevH");
constexpr uint32_t kHrtfMagic = 0xCAFEF00D;
constexpr uint32_t kHrtfVersion = 4;

constexpr uint32_t kHrtfDimensionsId = fourLetters("QXDm");
constexpr uint32_t kHrtfIrId = fourLetters("QXIR");
constexpr uint32_t kHrtfDelayId = fourLetters("QXDL");
constexpr uint32_t kHrtfShId = fourLetters("QXSH");
constexpr uint32_t kHrtfShMagId = fourLetters("QXSM");
// Closes a file. Reading ends with the magnitudes and doesn't ask for it.
constexpr uint32_t kHrtfEndId = fourLetters("QXED");

/// Rows of spherical harmonics for both ears.
int64_t shRowCount(const HRTFDataSet& set) { return 2 * ambisonicChannelCount(set.shOrder); }

/// Hands out an image's tables one after the other.
class Tables {
public:
    Tables(const void* image, int64_t size)
        : position_(static_cast<const char*>(image) + kHeaderSize), left_(size - kHeaderSize) {}

    /// Points `table` at the next `count` numbers; false when the image doesn't hold them all.
    template <typename T>
    bool next(int64_t count, const T*& table) {
        // The name's 4 bytes are stepped over together with the numbers: 7 ring sizes take 4 + 28
        // = 32 bytes.
        const int64_t size = kNameSize + count * int64_t(sizeof(T));
        // Without the first test, a negative count would pass as a small size and move the
        // position backwards.
        if (count < 0 || size > left_) return false;
        table = reinterpret_cast<const T*>(position_ + kNameSize);
        position_ += size;
        left_ -= size;
        return true;
    }

private:
    const char* position_;
    int64_t left_;
};

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

template <typename T>
bool write(FILE* file, const T* values, size_t count) {
    return std::fwrite(values, sizeof(T), count, file) == count;
}

template <typename T>
bool writeTable(FILE* file, uint32_t name, const T* values, int64_t count) {
    return write(file, &name, 1) && write(file, values, size_t(count));
}

/// The built-in rows at 16000 Hz are a sample shorter than those of files.
bool writeShHrirs(FILE* file, const HRTFDataSet& set) {
    const int stored = shHrirLength(set);
    // 85 samples at 16000 Hz and 256 at 48000 Hz. The difference to `stored` may be 0 or 1, as
    // `silence` holds no more.
    const int written = 2 * set.sampleRate / 375;
    const float silence[1] = {};
    bool good = write(file, &kHrtfShId, 1);
    for (int64_t row = 0; row < shRowCount(set); ++row) {
        // After a failure the loop runs on, but writes nothing more.
        good = good && write(file, set.shHrirs + row * stored, stored) &&
               write(file, silence, written - stored);
    }
    return good;
}

} // namespace

int readHRTFDataSetMemory(const void* image, long size, HRTFDataSet* set) {
    // Must come before the copy, which reads a whole header.
    if (size < long(kHeaderSize)) return kFileDamaged;
    HRTFDataSet read = {};
    std::memcpy(&read, image, kHeaderSize);
    if (read.headerSize != kHeaderSize || read.code != kHrtfCode || read.magic != kHrtfMagic ||
        read.version != kHrtfVersion) {
        return kFileDamaged;
    }

    Tables tables(image, size);
    // The ring sizes have to be in place before isUsable can look at them, and usable before the
    // directions are counted from them.
    if (!tables.next(read.ringCount, read.azimuthCounts) || !isUsable(read)) return kFileDamaged;

    const int64_t rows = 2 * directionCount(read);
    const int64_t shRows = shRowCount(read);
    // Each table is known to lie within the image before hasPlausibleTables reads its numbers.
    if (!tables.next(rows * hrirLength(read), read.hrirs) || !tables.next(rows, read.delays) ||
        !tables.next(shRows * shHrirLength(read), read.shHrirs) ||
        !tables.next(shRows * read.shMagnitudeLength, read.shMagnitudes) ||
        !hasPlausibleTables(read)) {
        return kFileDamaged;
    }
    *set = read;
    return kFileSuccess;
}

int readHRTFDataSet(const char* path, HRTFDataSet* set) {
    const File file(std::fopen(path, "rb"), std::fclose);
    if (!file) return kFileNotAccessible;
    std::fgetc(file.get()); // a folder can be opened, too, but not read
    if (std::ferror(file.get()) || std::fseek(file.get(), 0, SEEK_END) != 0)
        return kFileNotAccessible;
    // An empty file gets this far with a size of 0 and is then refused as damaged.
    const long size = std::ftell(file.get());
    if (size < 0) return kFileNotAccessible;
    std::rewind(file.get());

    // A block from new[] has the alignment that the tables need. Without std::nothrow, a lack of
    // memory would throw instead of giving a status.
    std::unique_ptr<char[]> image(new (std::nothrow) char[size_t(size)]);
    if (!image) return kFileTooLarge;
    const size_t read = std::fread(image.get(), 1, size_t(size), file.get());
    // Passes on the bytes that were really read, so a short read counts as a shorter image.
    const int status = readHRTFDataSetMemory(image.get(), long(read), set);
    // From here on the set's pointers keep the block in use. On a refusal, it is freed on return.
    if (status == kFileSuccess) image.release();
    return status;
}

// Goes back 124 bytes from the ring sizes to the start of the block that readHRTFDataSet
// allocated. Only a set from there may come here, and only once.
void discardHRTFDataSet(const HRTFDataSet& set) {
    // The first table stands behind the header.
    delete[](reinterpret_cast<const char*>(set.azimuthCounts) - kNameSize - kHeaderSize);
}

int writeHRTFDataSet(const char* path, const HRTFDataSet& set, int sampleRate) {
    // Refused before the file is opened, since opening it for writing would empty an existing one.
    if (sampleRate != set.sampleRate || (sampleRate != 48000 && sampleRate != 16000)) {
        return kFileNotAccessible;
    }
    File file(std::fopen(path, "wb"), std::fclose);
    if (!file) return kFileNotAccessible;

    // The set may come without a valid file header, so a copy gets the values that reading insists
    // on.
    HRTFDataSet header = set;
    header.headerSize = kHeaderSize;
    header.code = kHrtfCode;
    header.magic = kHrtfMagic;
    header.version = kHrtfVersion;
    header.reserved = 0;

    const int64_t rows = 2 * directionCount(set);
    const bool good = write(file.get(), reinterpret_cast<const char*>(&header), kHeaderSize) &&
                      writeTable(file.get(), kHrtfDimensionsId, set.azimuthCounts, set.ringCount) &&
                      writeTable(file.get(), kHrtfIrId, set.hrirs, rows * hrirLength(set)) &&
                      writeTable(file.get(), kHrtfDelayId, set.delays, rows) &&
                      writeShHrirs(file.get(), set) &&
                      writeTable(file.get(), kHrtfShMagId, set.shMagnitudes,
                                 shRowCount(set) * set.shMagnitudeLength) &&
                      write(file.get(), &kHrtfEndId, 1);
    // Closing comes first in the condition, so the file is closed even after a failed write. It
    // also writes out what is still buffered, so its result counts.
    return std::fclose(file.release()) == 0 && good ? kFileSuccess : kFileNotAccessible;
}

} // namespace QevHQ
