/*
 * Checks the life of a table of HRTF sets: starting it chooses a built-in set to suit the host's
 * rate, registering adds a caller's set after checking it, and a separate call selects which one
 * is current. Registering needs a start first, while unloading doesn't.
 */
#include "QEVAudio/QEVAudio_HRTFManager.h"

#include <gtest/gtest.h>

#include <cmath>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"
#include "QEVAudio/signal/Status.h"

namespace QevHQ {
namespace {

TEST(HRTFManager, ChoosesTheBuiltInSetByTheHostsRate) {
    const struct {
        int hostRate, status, setRate;
    } cases[] = {{16000, kSuccess, 16000},
                 {44100, kSuccess, 48000},
                 {15999, kInvalidParameter, 48000}, // stays with what it had
                 {16001, kSuccess, 48000},
                 {48001, kInvalidParameter, 48000}};
    // One manager runs through the rows in order, so a refused rate shows what the row before
    // left. If 15999 came straight after 16000, its set would still be the one of 16000 Hz.
    HRTFManager manager;
    for (const auto& c : cases) {
        EXPECT_EQ(manager.init(c.hostRate), c.status) << c.hostRate;
        EXPECT_EQ(manager.sampleRate(), c.setRate) << c.hostRate;
    }
}

TEST(HRTFManager, HoldsSixtyThreeSetsBesideItsOwn) {
    const UnitHRTFDataSet unit;
    HRTFManager manager;
    EXPECT_EQ(manager.unloadAll(), kSuccess);
    EXPECT_EQ(manager.registerDataSet(&unit.set, nullptr), kNotInitialised);
    manager.init(48000);
    for (int expected = 1; expected <= 63; ++expected) {
        int index = 0;
        ASSERT_EQ(manager.registerDataSet(&unit.set, &index), kSuccess);
        ASSERT_EQ(index, expected);
    }
    // Index 0 is the manager's own set, so 63 more fill a table of 64.
    EXPECT_EQ(manager.registerDataSet(&unit.set, nullptr), kOperationFailed);

    // All registered entries share this pointer, so it tells them from the built-in set but not
    // from each other.
    EXPECT_NE(manager.dataSet().hrirs, unit.set.hrirs) << "Registering doesn't select";
    EXPECT_EQ(manager.setDataSetIndex(63), kSuccess);
    EXPECT_EQ(manager.dataSet().hrirs, unit.set.hrirs);
    EXPECT_EQ(manager.setDataSetIndex(64), kInvalidParameter);
    EXPECT_EQ(manager.setDataSetIndex(-1), kInvalidParameter);
    EXPECT_EQ(manager.dataSet().hrirs, unit.set.hrirs);

    manager.init(44100);
    EXPECT_EQ(manager.dataSet().hrirs, unit.set.hrirs) << "Sets outlive another start";

    // Unloading makes the indices start at 1 again.
    EXPECT_EQ(manager.unloadAll(), kSuccess);
    int index = 0;
    manager.registerDataSet(&unit.set, &index);
    EXPECT_EQ(index, 1);
}

TEST(HRTFManager, RefusesSetsThatCantBeRendered) {
    const UnitHRTFDataSet unit;
    HRTFManager manager;
    manager.init(48000);
    EXPECT_EQ(manager.registerDataSet(nullptr, nullptr), kInvalidParameter);

    HRTFDataSet damaged = unit.set;
    damaged.shMagnitudes = nullptr;
    EXPECT_EQ(manager.registerDataSet(&damaged, nullptr), kInvalidParameter);
    // Each attempt starts from an intact copy with one thing broken, so that a refusal can have no
    // other cause.
    damaged = unit.set;
    damaged.ringCount = 0;
    EXPECT_EQ(manager.registerDataSet(&damaged, nullptr), kInvalidParameter);
    // The bad value is written into the samples themselves, which the copies above share with
    // `unit`, so this needs a data set of its own. It is the last sample, so a check must read to
    // the end to find it.
    UnitHRTFDataSet notFinite;
    notFinite.hrirs.back() = NAN;
    EXPECT_EQ(manager.registerDataSet(&notFinite.set, nullptr), kInvalidParameter);

    // Sources with a radius are heard by filters of this length.
    for (const int length : {0, 2, 16, 224, 240, 255, 256}) {
        HRTFDataSet set = unit.set;
        set.shMagnitudeLength = length;
        // A multiple of 16 isn't enough: 240 = 16 · 3 · 5 passes, but 224 = 32 · 7 doesn't.
        const bool isUsable = length == 16 || length == 240 || length == 256;
        EXPECT_EQ(manager.registerDataSet(&set, nullptr), isUsable ? kSuccess : kInvalidParameter)
            << length;
    }
}

} // namespace
} // namespace QevHQ
