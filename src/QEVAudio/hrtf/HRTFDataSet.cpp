/*
 * Describes the built-in HRTF tables in the form that loaded sets share, and checks whether a set
 * can be used. A set is a small record of pointers, so copying it never copies tables. The checks
 * have an order: isUsable looks at the sizes first, and hasPlausibleTables then relies on them to
 * walk through the data. Row lengths aren't stored but follow from the sample rate, with an
 * exception for the short built-in tables.
 */
#include "QEVAudio/hrtf/HRTFDataSet.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "QEVAudio/hrtf/BuiltInHRTFs.h"
#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/Fft.h"

namespace QevHQ {
namespace {

// Keeps twice this number, one row for each ear, well within an int.
constexpr int kMaxDirections = 0xFFFFF;
constexpr int kMaxShMagnitudeLength = 8096; // longer filters would hold up the audio thread
constexpr float kMaxValue = 1e6f;           // far louder than any filter

template <int HrirLength, int ShHrirLength>
HRTFDataSet describe(const HRTFTables<HrirLength, ShHrirLength>& tables, int sampleRate) {
    HRTFDataSet set = {};
    set.sampleRate = sampleRate;
    set.shOrder = kBuiltInShOrder;
    set.secondShOrder = kBuiltInShOrder;
    set.shMagnitudeLength = kBuiltInShMagnitudeLength;
    set.minElevation = -90.0f;
    set.maxElevation = 90.0f;
    set.azimuthSpan = 180.0f;
    set.ringCount = int(std::size(AZIMUTH_COUNTS));
    set.azimuthCounts = AZIMUTH_COUNTS;
    // Points at the first sample of a flat table: direction by direction, the left ear before the
    // right.
    set.hrirs = tables.data[0][0];
    set.delays = tables.delay[0];
    set.shHrirs = tables.shData[0][0];
    set.shMagnitudes = tables.shMagData[0][0];
    return set;
}

} // namespace

const HRTFDataSet& builtInHRTFDataSet(int sampleRate) {
    static const HRTFDataSet at48000 = describe(builtInHRTFs.DataSet48000, 48000);
    static const HRTFDataSet at16000 = describe(builtInHRTFs.DataSet16000, 16000);
    // Any rate but 16000 gets the 48000 set, so callers have to read the rate from the set and
    // resample.
    return sampleRate == 16000 ? at16000 : at48000;
}

HRTFDataSet firstOrderHRTFDataSet(HRTFDataSet set) {
    const auto useOwnHarmonics = [&](const auto& tables) {
        // The address tells whether the harmonics are built in. Other sets come back unchanged,
        // and after one match the second call finds a different pointer and does nothing.
        if (set.shHrirs != tables.shData[0][0]) return;
        set.shOrder = 1;
        set.shHrirs = tables.firstOrderData[0][0];
    };
    useOwnHarmonics(builtInHRTFs.DataSet48000);
    useOwnHarmonics(builtInHRTFs.DataSet16000);
    return set;
}

bool isUsable(const HRTFDataSet& set) {
    const auto within = [](int value, int low, int high) { return low <= value && value <= high; };
    // The ring count is checked before the loop below uses it to read azimuthCounts. The bounds on
    // the elevations are tested for NaN and infinity alone.
    if (!within(set.sampleRate, 16000, 48000) || !within(set.shOrder, 1, 9) ||
        !within(set.ringCount, 1, 359) || set.shMagnitudeLength > kMaxShMagnitudeLength ||
        !Fft::takesLength(Fft::Complex, set.shMagnitudeLength) ||
        !std::isfinite(set.minElevation) || !std::isfinite(set.maxElevation)) {
        return false;
    }
    // With up to 359 rings of any int size, a 32-bit sum could overflow and pass the limit.
    int64_t directions = 0;
    for (int ring = 0; ring < set.ringCount; ++ring) {
        if (set.azimuthCounts[ring] < 1) return false;
        directions += set.azimuthCounts[ring];
    }
    return directions <= kMaxDirections;
}

// Expects a set that has passed isUsable, as the row counts here are plain ints.
bool hasPlausibleTables(const HRTFDataSet& set) {
    const auto plausible = [](const float* table, int rows, int length) {
        for (int row = 0; row < rows; ++row, table += length) {
            // The test for finite values comes first, because a NaN compares as false and could
            // slip past the peak limit.
            if (!Dsp::isFinite(table, length) || Dsp::getPeakLevelMono(table, length) > kMaxValue) {
                return false;
            }
        }
        return true;
    };
    const int rows = 2 * directionCount(set), shRows = 2 * ambisonicChannelCount(set.shOrder);
    const auto isDelay = [&](int delay) {
        return -set.sampleRate <= delay && delay <= set.sampleRate; // up to a second
    };
    return std::all_of(set.delays, set.delays + rows, isDelay) &&
           plausible(set.hrirs, rows, hrirLength(set)) &&
           plausible(set.shHrirs, shRows, shHrirLength(set)) &&
           plausible(set.shMagnitudes, shRows, set.shMagnitudeLength);
}

int directionCount(const HRTFDataSet& set) {
    return std::accumulate(set.azimuthCounts, set.azimuthCounts + set.ringCount, 0);
}

// 48000 gives 128 taps. 16000 gives 42, the fraction dropped, just as the built-in table has it.
int hrirLength(const HRTFDataSet& set) { return set.sampleRate / 375; }

int shHrirLength(const HRTFDataSet& set) {
    const auto& shortTables = builtInHRTFs.DataSet16000;
    // The formula below would give 85 for 16000, but these tables have rows of 84, and a wrong
    // length would shift every row after the first. Both addresses are needed because
    // firstOrderHRTFDataSet swaps the pointer.
    if (set.shHrirs == shortTables.shData[0][0] || set.shHrirs == shortTables.firstOrderData[0][0])
        return int(std::size(shortTables.shData[0][0]));
    return 2 * set.sampleRate / 375;
}

} // namespace QevHQ
