#pragma once

#include <cmath>
#include <cstdint>

namespace QevHQ {

namespace OladConv {

/// Samples of an impulse response that are transformed together, followed by as many zeros.
inline constexpr int kBlockSize = 1024;
inline constexpr int kSpectrumSize = 2 * kBlockSize;

/// Begins a long impulse response that is stored ready to be multiplied: the spectra of its blocks,
/// one after the other, each channel by channel.
struct alignas(64) IRheader {
    static constexpr uint32_t kHalfFloats = 1; ///< The flag of spectra in half floats.
    static constexpr uint32_t kVersion = 0x00010000;

    char name[32];
    uint32_t blockSize;
    uint32_t partitionCount;
    uint32_t channelCount;
    uint32_t sampleRate;
    float scale;       ///< Adapts the level to the range of half floats.
    uint32_t dataSize; ///< Of the spectra, in bytes.
    uint32_t flags;
    uint32_t version;

    /// What turns a product of a block's spectrum and one of these back into sound, unscaled
    /// transforms provided.
    float gain() const { return 3.6f / scale * std::pow(float(kSpectrumSize), -1.5f); }

    float seconds() const { return float(partitionCount * blockSize) / float(sampleRate); }

    const uint16_t* spectra() const { return reinterpret_cast<const uint16_t*>(this + 1); }
};

} // namespace OladConv

/// A room impulse response in first-order ambisonics, in FuMa channels.
template <int Partitions>
struct RoomResponse {
    OladConv::IRheader header;
    /// In the transform's own order. A half is normal or 0.
    uint16_t spectra[Partitions][4][OladConv::kSpectrumSize];
};

/// The impulse responses of two places: what tools/RoomResponses writes when the module is built.
struct BuiltInRoomResponses {
    RoomResponse<109> s_DenseForest_H24;
    RoomResponse<55> s_ParkingGarage_H24;
};

extern "C" const BuiltInRoomResponses builtInRoomResponses;

} // namespace QevHQ
