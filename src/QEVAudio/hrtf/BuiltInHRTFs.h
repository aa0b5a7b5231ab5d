#pragma once

#include <cstdint>

namespace QevHQ {

/// The rings of the built-in HRTF data sets, 10 degrees apart from −90 to +90.
inline constexpr int32_t AZIMUTH_COUNTS[19] = {1,  8,  14, 19, 25, 29, 33, 35, 37, 37,
                                               37, 35, 33, 29, 25, 19, 14, 8,  1};
inline constexpr int kBuiltInDirections = 439;
inline constexpr int kBuiltInShOrder = 8;
inline constexpr int kBuiltInShChannels = 81;
inline constexpr int kBuiltInShMagnitudeLength = 256;

/// The tables of one set, laid out as HRTFDataSet describes them.
template <int HrirLength, int ShHrirLength>
struct HRTFTables {
    alignas(64) float data[kBuiltInDirections][2][HrirLength];
    alignas(64) int32_t delay[kBuiltInDirections][2];
    alignas(64) float shData[2][kBuiltInShChannels][ShHrirLength];
    alignas(64) float firstOrderData[2][4][ShHrirLength]; ///< For firstOrderHRTFDataSet.
    alignas(64) float shMagData[2][kBuiltInShChannels][kBuiltInShMagnitudeLength];
};

/// Converts 160 samples to 147: a low-pass in 147 phases of 24 taps. Tap j of phase p stands at
/// p + 147 j.
struct PolyPhaseIR {
    static constexpr int kIn = 160;
    static constexpr int kOut = 147;
    static constexpr int kTaps = 24;
    alignas(64) float taps[kOut * kTaps];
};

/// What tools/VoiceHRTFTables writes when the module is built.
struct BuiltInHRTFs {
    HRTFTables<128, 256> DataSet48000;
    HRTFTables<42, 84> DataSet16000;
    PolyPhaseIR polyPhaseIR;
};

extern "C" const BuiltInHRTFs builtInHRTFs;

} // namespace QevHQ
