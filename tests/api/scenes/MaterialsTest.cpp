#include <gtest/gtest.h>

#include "dsp/AudioMaterial.h"
#include "qevAudio.h"

namespace {

TEST(Materials, TellWhatTheyDoAtAFrequency) {
    qeva::AudioMaterial material;
    qeva::AudioMaterial::getDefaultMaterial(material);
    const auto at1000Hz = [&](uint32_t property) {
        float value = -1;
        EXPECT_EQ(qevAudio_MaterialGetFrequency(&material, property, 1000, &value),
                  qevAudioSuccess);
        return value;
    };
    EXPECT_EQ(at1000Hz(0), 0.1f); // absorption
    EXPECT_EQ(at1000Hz(1), 0.0f); // transmission
    EXPECT_EQ(at1000Hz(2), 0.5f); // scattering

    float value;
    EXPECT_EQ(qevAudio_MaterialGetFrequency(nullptr, 0, 1000, &value), qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_MaterialGetFrequency(&material, 3, 1000, &value),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_MaterialGetFrequency(&material, 0, 1000, nullptr),
              qevAudioError_InvalidParam);
}

} // namespace
