/*
 * Maps the properties of a context to its settings. Two tables tie a property to a member and its
 * limits, one for floats and one for 64-bit counts, and both reading and writing search them.
 * Values outside the limits are moved to the nearest one, while NaN and properties without a row
 * are refused. The band count and the orders come from the constructor and can be read here but
 * not set.
 */
#include "engine/InternalSettings.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "dsp/BandsAndOrder.h"
#include "scene/Tuning.h"

namespace qeva {

namespace {

struct Number {
    qevAudioContextProperty property;
    Atomic<float> UpdateSettings::*value;
    float lowest;
    float highest = FLT_MAX;
};

// A lowest value of FLT_EPSILON keeps a setting above zero, where the other rows allow zero
// itself.
constexpr Number numbers[] = {
    {qevAudioContextProperty_QualityScale, &UpdateSettings::qualityScale, FLT_EPSILON},
    {qevAudioContextProperty_TimeBudgetFraction, &UpdateSettings::timeBudgetFraction, FLT_EPSILON,
     1},
    {qevAudioContextProperty_GainScale, &UpdateSettings::gainScale, 0},
    {qevAudioContextProperty_SyncTimeBudget, &UpdateSettings::syncTimeBudget, 0},
    {qevAudioContextProperty_UpdateInterval, &UpdateSettings::updateInterval, 0},
};

struct Count {
    qevAudioContextProperty property;
    Atomic<uint64_t> UpdateSettings::*value;
    uint64_t highest = UINT64_MAX;
};

constexpr Count counts[] = {
    {qevAudioContextProperty_ThreadCount, &UpdateSettings::threadCount, tuning::maxWorkerCount},
    {qevAudioContextProperty_DirectRayCount, &UpdateSettings::directRayCount},
    {qevAudioContextProperty_ListenerRayCount, &UpdateSettings::listenerRayCount},
    {qevAudioContextProperty_ListenerMaxPathSegments, &UpdateSettings::listenerMaxPathSegments},
    {qevAudioContextProperty_SourceRayCount, &UpdateSettings::sourceRayCount},
    {qevAudioContextProperty_SourceMaxPathSegments, &UpdateSettings::sourceMaxPathSegments},
};

template <typename Row, size_t n>
const Row* find(const Row (&table)[n], qevAudioContextProperty property) {
    const Row* row =
        std::find_if(table, table + n, [&](const Row& row) { return row.property == property; });
    return row == table + n ? nullptr : row;
}

// Drops the fraction and returns no less than 1: 7.9 gives 7, and 0.4 or -3 give 1. From 2^64 on
// the result is the largest count, because converting such a float would be undefined.
uint64_t atLeastOne(float value) {
    constexpr float tooMany = 0x1p64f;
    return value < tooMany ? uint64_t(std::max(value, 1.0f)) : UINT64_MAX;
}

/// The numbers of bands that per-band code exists for.
size_t supportedBandCount(uint64_t count) {
    return withBandCount(count, []<size_t B>() { return B; });
}

size_t supportedSHOrder(uint64_t order) { return std::min<uint64_t>(order, highestSHOrder); }

} // namespace

// The larger order is taken from the two members before it, so they must stay declared ahead of
// it.
InternalSettings::InternalSettings(const qevAudioContextConfiguration& configuration)
    : bands(supportedBandCount(configuration.frequencyBandCount), 40, 15000),
      directSHOrder(supportedSHOrder(configuration.directSHOrder)),
      reverbSHOrder(supportedSHOrder(configuration.reverbSHOrder)),
      maxSHOrder(std::max(directSHOrder, reverbSHOrder)),
      sampleRate(float(configuration.sampleRate)) {
    live.flags = configuration.flags;
}

bool InternalSettings::getProperty(qevAudioContextProperty property, float& value) const {
    if (const Number* number = find(numbers, property)) {
        value = live.*number->value;
        return true;
    }
    if (const Count* count = find(counts, property)) {
        // A float holds whole numbers exactly up to 2^24, so larger counts may come back rounded.
        value = float(live.*count->value);
        return true;
    }
    switch (property) {
        case qevAudioContextProperty_FrequencyBandCount:
            value = float(bands.size());
            return true;
        case qevAudioContextProperty_DirectSHOrder:
            value = float(directSHOrder);
            return true;
        case qevAudioContextProperty_ReverbSHOrder:
            value = float(reverbSHOrder);
            return true;
    }
    return false;
}

bool InternalSettings::setProperty(qevAudioContextProperty property, float value) {
    // NaN fails every comparison, so it would pass the clamp unchanged and turn into the highest
    // count.
    if (std::isnan(value)) return false;
    if (const Number* number = find(numbers, property)) {
        live.*number->value = std::clamp(value, number->lowest, number->highest);
        return true;
    }
    if (const Count* count = find(counts, property)) {
        live.*count->value = std::min(atLeastOne(value), count->highest);
        return true;
    }
    return false;
}

} // namespace qeva
