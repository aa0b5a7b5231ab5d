/*
 * Loads a set in one forward pass over a serializer. The entry point picks the form to read, the
 * requested one if files store it and the spectra otherwise, and tells Reader through the
 * representation and domain of an empty set. Reader sizes that set from the header, then walks the
 * shells, reading the wanted block and seeking past the others. Positions are relative throughout,
 * so each block has to consume exactly its size or all that follows is misread. Forms that aren't
 * stored are converted at the end.
 */
#include <cmath>

#include "hrtf/HRTF.h"
#include "math/SphericalHarmonicsRotation.h"
#include "platform/Serializer.h"

/// The older files of measured HRTFs. They have neither a name nor a version at their start, and
/// hold the same two ears three times: as spectra, as magnitudes with delays, and as an expansion
/// of the logarithmic magnitudes in spherical harmonics for each bin. All numbers are
/// little-endian, and counts are signed.

namespace qeva {

namespace {

using Representation = HRTF::Representation;
using Domain = HRTF::Domain;

// Read as one value, so the fields have to stay in the order of the file.
struct Header {
    int32_t unused;
    int32_t shellCount;
    int32_t unused2;
    int32_t length;
    int32_t binCount;
    int32_t sampleRate;
};

// Has to follow the last shell. A wrong step in the skipping before it shows up here.
constexpr int32_t trailer = 2489;
constexpr int32_t maxLength = 1 << 16;

/// Reads that one of the three forms which the set's representation and domain name.
class Reader {
public:
    Reader(const qevAudioSerializer& file, HRTF& set) : file_(file), set_(set) {}

    bool read() {
        Header header;
        // Checked before the casts to size_t below, which would turn negative numbers into huge
        // sizes.
        if (!readValue(file_, header) || header.shellCount < 0 || header.length < 2 ||
            header.length > maxLength || header.sampleRate <= 0)
            return false;
        set_.reset(2, size_t(header.length), float(header.sampleRate), set_.representation(),
                   set_.domain());
        binCount_ = int64_t(set_.fftSize() / 2 + 1);
        // The sizes of blocks derive from the bin count, so it has to agree with the transform
        // that the set chose for this length: 257 bins for 512 floats.
        if (header.binCount != binCount_) return false;

        for (int32_t i = 0; i < header.shellCount; ++i)
            if (!readShell(i == 0)) return false;
        int32_t last;
        return readValue(file_, last) && last == trailer;
    }

private:
    /// The coefficients of one bin.
    struct Expansion {
        // Only the first (order + 1)² coefficients are filled; the rest are indeterminate and must
        // not be read.
        int32_t order;
        float coefficients[(math::SHRotation::maxOrder + 1) * (math::SHRotation::maxOrder + 1)];
    };

    // In 64 bits, as an order of 65535 has 2^32 coefficients.
    static constexpr int64_t coefficientCount(int32_t order) {
        return (int64_t(order) + 1) * (int64_t(order) + 1);
    }

    // The terms of the long condition stand in the order of the file and stop at the first
    // failure. Each skip has to match its reader: spectra take 16 bytes per value, for two ears
    // with real and imaginary floats, and magnitudes take 8, plus 8 per direction for two
    // integers.
    bool readShell(bool first) {
        const Domain wanted = set_.domain();
        const bool sampled = set_.representation() == Representation::Sampled;
        int32_t unusedCount;
        if (!readCount(directionCount_) || (sampled && directionCount_ == 0)) return false;
        const int64_t values = binCount_ * directionCount_;

        return (sampled ? readDirections() : skip(12 * int64_t(directionCount_))) &&
               readCount(unusedCount) && skip(12 * int64_t(unusedCount)) &&
               (wanted == Domain::Spectrum ? readSpectra() : skip(16 * values)) &&
               (wanted == Domain::Magnitude ? readMagnitudes()
                                            : skip(8 * (directionCount_ + values))) &&
               // Two expansions that nothing uses stand before those of the bins.
               (!sampled && first ? readExpansions() : skipExpansions(2 + 2 * binCount_, 4)) &&
               skip(24 * values) && skipExpansions(4 * binCount_, 8);
    }

    // The file holds all x, then all y, then all z. Axes are swapped on the way: (1, 0, 0) there
    // becomes (0, 0, -1) here.
    bool readDirections() {
        HRTF::Rows axes;
        if (!readRow(file_, 3 * size_t(directionCount_), axes)) return false;

        const float* x = axes.data();
        const float* y = x + directionCount_;
        const float* z = y + directionCount_;
        directions_.clear();
        for (int32_t s = 0; s < directionCount_; ++s)
            directions_.addNew(HRTF::Direction{-y[s], z[s], -x[s]});
        return true;
    }

    // The first direction's length stands for the radius of the whole shell, so there has to be at
    // least one; readShell refuses sampled shells without any.
    HRTF::Shell& addSampledShell() {
        const HRTF::Direction& d = directions_[0];
        const float radius = std::sqrt(d[0] * d[0] + d[1] * d[1] + d[2] * d[2]);
        HRTF::Shell& shell = set_.editShell(set_.addShell(radius, directions_.size()));
        shell.directions = directions_;
        return shell;
    }

    /// Bin by bin, each with its value for every direction.
    bool readBins(HRTF::Rows& bins) {
        return readRow(file_, size_t(binCount_) * size_t(directionCount_), bins);
    }

    // Transposes from bins to filters: with 3 directions, bin 2 of direction 1 is value 2 * 3 + 1
    // = 7 of its block.
    bool readSpectra() {
        HRTF::Rows real[2], imaginary[2];
        for (size_t ear = 0; ear < 2; ++ear)
            if (!readBins(real[ear]) || !readBins(imaginary[ear])) return false;

        HRTF::Shell& shell = addSampledShell();
        const size_t half = set_.fftSize() / 2;
        for (size_t ear = 0; ear < 2; ++ear) {
            for (size_t s = 0; s < shell.sampleCount; ++s) {
                float* spectrum = shell.filter(ear, s);
                const float* re = real[ear].data() + s;
                const float* im = imaginary[ear].data() + s;
                spectrum[0] = re[0];
                // The top bin's real part goes where bin 0 would have its imaginary part. The
                // imaginary parts of both are dropped.
                spectrum[1] = re[half * shell.sampleCount];
                for (size_t k = 1; k < half; ++k) {
                    spectrum[2 * k] = re[k * shell.sampleCount];
                    spectrum[2 * k + 1] = im[k * shell.sampleCount];
                }
            }
        }
        return true;
    }

    bool readMagnitudes() {
        PODArray<int32_t, 2> delays, differences;
        HRTF::Rows magnitudes[2];
        if (!readRow(file_, size_t(directionCount_), delays) ||
            !readRow(file_, size_t(directionCount_), differences) || !readBins(magnitudes[0]) ||
            !readBins(magnitudes[1]))
            return false;

        HRTF::Shell& shell = addSampledShell();
        for (size_t s = 0; s < shell.sampleCount; ++s) {
            // The ear that is farther away hears the difference later.
            const float delay = float(delays[s]), difference = float(differences[s]);
            // A delay of 20 with a difference of 5 gives the ears 20 and 25; with -5 it gives 25
            // and 20.
            shell.delays.row(0)[s] = delay - std::min(difference, 0.0f);
            shell.delays.row(1)[s] = delay + std::max(difference, 0.0f);
            for (size_t ear = 0; ear < 2; ++ear)
                for (size_t k = 0; k < size_t(binCount_); ++k)
                    shell.filter(ear, s)[k] = magnitudes[ear][k * shell.sampleCount + s];
        }
        return true;
    }

    // Fills a single shell of radius 1 from the first shell of the file; expansions of later
    // shells are skipped.
    bool readExpansions() {
        ArrayList<Expansion> expansions;
        int32_t order = 0;
        for (int64_t i = 0; i < 2 + 2 * binCount_; ++i) {
            Expansion e;
            // The order is checked before the coefficients are read, since their array has fixed
            // room.
            if (!readCount(e.order) || e.order > int32_t(math::SHRotation::maxOrder) ||
                !readBytes(file_, e.coefficients, size_t(coefficientCount(e.order)) * 4))
                return false;
            expansions.addNew(e);
            // The shell takes the highest order of all expansions, as bins may differ in theirs.
            order = std::max(order, e.order);
        }

        const size_t count = size_t(coefficientCount(order));
        HRTF::Shell& shell = set_.editShell(set_.addShell(1.0f, count));
        std::fill_n(shell.delays.data(), shell.delays.size(), 0.0f);
        // The file's frame differs from ours by more than a rotation of harmonics with their phase
        // can say. These blocks, applied to the coefficients as they are, are what the files
        // expect.
        const math::SHRotation turn(size_t(order), {0, 0, -1, 0, 1, 0, 1, 0, 0});
        HRTF::Rows unturned;
        unturned.resize(1, shell.filters.extent(1));
        for (size_t ear = 0; ear < 2; ++ear) {
            // Clears what the other ear left. A bin of order 1 in a shell of order 3 sets 4 of its
            // 16 coefficients, and the others have to be 0.
            std::fill_n(unturned.data(), unturned.size(), 0.0f);
            for (size_t k = 0; k < size_t(binCount_); ++k) {
                // The two unused expansions come first, then all bins of ear 0, then those of ear
                // 1. With 257 bins, ear 1 begins at 259.
                const Expansion& e = expansions[2 + ear * size_t(binCount_) + k];
                for (size_t j = 0; j < size_t(coefficientCount(e.order)); ++j)
                    unturned[j * shell.stride + k] = e.coefficients[j];
            }
            turn.apply(unturned.data(), shell.filters.row(ear), shell.stride, shell.stride);
        }
        return true;
    }

    // Orders vary, so each has to be read to know how far to seek. Their limit keeps the product
    // far within 64 bits.
    bool skipExpansions(int64_t count, int64_t valueSize) {
        for (int64_t i = 0; i < count; ++i) {
            int32_t order;
            if (!readCount(order) || order > UINT16_MAX ||
                !skip(valueSize * coefficientCount(order)))
                return false;
        }
        return true;
    }

    bool readCount(int32_t& count) { return readValue(file_, count) && count >= 0; }
    bool skip(int64_t size) { return file_.seek(file_.user, size) >= 0; }

    const qevAudioSerializer& file_;
    HRTF& set_;
    // Wide so that products with the direction count are computed in 64 bits.
    int64_t binCount_ = 0;
    int32_t directionCount_ = 0;
    ArrayList<HRTF::Direction> directions_;
};

} // namespace

bool HRTF::readHeaderlessHRTF(const char* path, HRTF& output, Representation representation,
                              Domain domain) {
    FileStream file(path, FileStream::Mode::Read);
    return file.isOpen() && readHeaderlessHRTF(file.serializer, output, representation, domain);
}

bool HRTF::readHeaderlessHRTF(const qevAudioSerializer& file, HRTF& output,
                              Representation representation, Domain domain) {
    if (!file.read || !file.seek || representation > Representation::SphericalHarmonics)
        return false;
    // Sampled sets exist as spectra and magnitudes, harmonics only as logarithmic magnitudes.
    const bool stored = representation == Representation::Sampled
                            ? domain == Domain::Spectrum || domain == Domain::Magnitude
                            : domain == Domain::LogMagnitude;
    HRTF set;
    if (stored) {
        set.setRepresentation(representation);
        set.setDomain(domain);
    } else {
        // Spectra are the form that still has its phases, so other domains can be derived from
        // them.
        set.setDomain(Domain::Spectrum);
    }
    if (!Reader(file, set).read() || !set.isUsable()) return false;

    if (!stored) {
        HRTF converted;
        // Length and sample rate stay as they are; only representation and domain change.
        if (!set.convertFormat(converted, set.length(), set.sampleRate(), representation, domain,
                               Phase::Minimum, SHConversion{}, nullptr))
            return false;
        set = std::move(converted);
    }
    // The caller's set is replaced only here, so a failure leaves it as it was.
    output = std::move(set);
    return true;
}

} // namespace qeva
