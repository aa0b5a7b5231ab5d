#pragma once

#include <gmock/gmock.h>

#include "plugin/XAQGlobalState.h"

/// Leaves the layer, of which there is one in a process, as it is when the module has been loaded.
class LayerTest : public testing::Test {
protected:
    static constexpr int rate = 48000;
    static constexpr int frames = 64;

    ~LayerTest() override {
        for (XAQSpatializerInstance& voice : s_xaq_globals.voices)
            XAQ_FreeSpatializerInstance(&voice);
        for (XAQAmbisonicInstance* slot : slots) XAQ_FreeAmbisonicInstance(slot);
        XAQ_DeleteSpatializerContext();
        s_xaq_globals.room.reset();
        reflectionSystemEnabled = false;
    }

    static qevAudioResult initialise(int voices = 4, int length = frames, int sampleRate = rate) {
        return XAQ_InitSpatializerContext(sampleRate, length, 0, 10000, voices, 0);
    }

    static void enableRoom(bool earlyReflections, bool reverb = false) {
        XAQ_EnableEarlyReflections(
            {earlyReflections, reverb, 3, {4, 3, 5}, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, {1, 250}});
    }

    /// The one that is returned is freed after the test.
    XAQAmbisonicInstance* takeSlot(int order) {
        XAQAmbisonicInstance* slot = nullptr;
        XAQ_GetAvailableAmbisonicInstance(&slot, order);
        if (slot) slots.push_back(slot);
        return slot;
    }

    std::vector<float> input = std::vector<float>(frames, 0.5f);
    std::vector<float> left = std::vector<float>(frames, 9.0f);
    std::vector<float> right = std::vector<float>(frames, 9.0f);
    std::vector<float> stereo = std::vector<float>(2 * frames, 9.0f);
    std::vector<XAQAmbisonicInstance*> slots;
};
