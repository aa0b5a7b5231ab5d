#pragma once

#include <cstddef>
#include <cstdint>

/// A measured head-related transfer function (HRTF): what two ears make of a sound from every
/// direction, as impulse responses (HRIRs).
///
/// Directions lie on rings of equal elevation, from the lowest to the highest, evenly spaced. A
/// ring runs from azimuth 0, in front, over the right side to 180, behind; the left side is its
/// mirror image. A ring of one direction is a pole. All tables count directions ring by ring.
///
/// The record owns nothing; it is copied by value. Its fields up to `reservedHeader` are the header
/// of a data-set file, byte for byte.
struct HRTFDataSet {
    uint32_t headerSize;
    uint32_t code;
    uint32_t magic;
    uint32_t version;
    uint32_t reserved;
    int32_t sampleRate;
    int32_t shOrder;
    int32_t secondShOrder; ///< Not read.
    /// A multiple of 16 without prime factors above 5, up to 8096.
    int32_t shMagnitudeLength;
    float minElevation; ///< Of the first ring, in degrees.
    float maxElevation; ///< Of the last ring.
    float minAzimuth;   ///< Not read.
    float azimuthSpan;  ///< Not read.
    int32_t ringCount;
    uint8_t reservedHeader[64];

    const int32_t* azimuthCounts; ///< Directions on each ring.
    const float* hrirs;           ///< For each direction a left row, then a right row.
    const int32_t* delays;        ///< For each direction left, then right, in samples.

    /// The same HRTF as a sum of spherical harmonics (ambiX): a row for each channel, first those
    /// of the left ear. Impulse responses, and magnitudes of evenly spaced frequencies.
    const float* shHrirs;
    const float* shMagnitudes;
};

static_assert(offsetof(HRTFDataSet, azimuthCounts) == 120, "The header of a data-set file");

namespace QevHQ {

inline constexpr int kHrtfSampleRateDefault = 48000;
inline constexpr int kHrtfLengthDefault = 128;   ///< Taps of an HRIR at the default rate.
inline constexpr int kShHrtfLengthDefault = 256; ///< Taps of a harmonic's HRIR there.
inline constexpr int kMaxShOrder = 8;            ///< The highest order that is rendered.

/// The HRTF that comes with the renderer: at 16000 Hz, or else at 48000 Hz.
const HRTFDataSet& builtInHRTFDataSet(int sampleRate);

/// The set as ambisonic fields of first order are heard through it. The built-in sets have
/// harmonics of their own for that: with the first four of the others, such a field is dull ahead
/// and behind.
HRTFDataSet firstOrderHRTFDataSet(HRTFDataSet set);

/// Whether the fields and the rings of a set from outside make sense. Everything that reads a set
/// relies on it.
bool isUsable(const HRTFDataSet& set);

/// Whether the HRIRs, delays and magnitudes of a usable set are all such as a filter can have.
bool hasPlausibleTables(const HRTFDataSet& set);

/// Directions on all rings.
int directionCount(const HRTFDataSet& set);

/// Samples in a row of `hrirs`, and in one of `shHrirs`: 128 and 256 at 48000 Hz, fewer at lower
/// rates.
int hrirLength(const HRTFDataSet& set);
int shHrirLength(const HRTFDataSet& set);

/// Ambisonic channels up to an order.
constexpr int ambisonicChannelCount(unsigned int order) { return int((order + 1) * (order + 1)); }

} // namespace QevHQ
