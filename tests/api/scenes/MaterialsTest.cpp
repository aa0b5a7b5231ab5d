/*
 * Checks the three properties of a material, absorption, transmission and scattering, as seen
 * through the public calls and as the bands derived from them. Points are set, reset and read back
 * by property number, and the bands are read straight after creation.
 */
#include <gtest/gtest.h>

#include "api/World.h"
#include "engine/AudioContext.h"
#include "scene/GeometricAudioMaterial.h"

namespace {

TEST(Materials, TellWhatTheyDoAtAFrequency) {
    qeva::AudioMaterial material;
    qeva::AudioMaterial::getDefaultMaterial(material);
    const auto at1000Hz = [&](uint32_t property) {
        // None of the expected values is -1, so a call that reports success without writing would
        // show.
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
    // The properties are numbered 0 to 2, so 3 is the first that is refused.
    EXPECT_EQ(qevAudio_MaterialGetFrequency(&material, 3, 1000, &value),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_MaterialGetFrequency(&material, 0, 1000, nullptr),
              qevAudioError_InvalidParam);
}

TEST(Materials, KeepTheirPointsAsGiven) {
    World world;
    qevAudioMaterial material;
    ASSERT_EQ(qevAudio_CreateMaterial(world.context, &material), qevAudioSuccess);
    using Points = std::vector<std::pair<float, float>>;
    // Asks for the count first, then fetches each point by its index, in the order the material
    // keeps them.
    const auto points = [&](uint32_t property) {
        size_t count = 0;
        EXPECT_EQ(qevAudio_MaterialGetFrequencyCount(material, property, &count), qevAudioSuccess);
        Points all(count);
        for (size_t i = 0; i < count; ++i)
            qevAudio_MaterialGetFrequencyData(material, property, i, &all[i].first, &all[i].second);
        return all;
    };

    // The points are set from high to low but come back in rising order, with the default point at
    // 1000 between them. The 1.5 is kept as it is and not cut to 1.
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 2000, 1.5f);
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 500, 0.2f);
    // A reset leaves no points at all; it doesn't bring the default back.
    qevAudio_MaterialReset(material, qevAudioMaterialProperty_Scattering);
    EXPECT_EQ(points(qevAudioMaterialProperty_Absorption),
              (Points{{500, 0.2f}, {1000, 0.1f}, {2000, 1.5f}}));
    EXPECT_EQ(points(qevAudioMaterialProperty_Transmission), (Points{{1000, 0}}));
    EXPECT_EQ(points(qevAudioMaterialProperty_Scattering), Points());

    EXPECT_EQ(qevAudio_DestroyMaterial(material), qevAudioSuccess);
    EXPECT_EQ(world.context->getMaterialCount(), 0u);
}

// An application's ray function may return one that no update has seen.
TEST(Materials, HaveTheirBandsFromTheStart) {
    World world;
    qevAudioMaterial material;
    ASSERT_EQ(qevAudio_CreateMaterial(world.context, &material), qevAudioSuccess);
    const auto& bands = static_cast<qeva::GeometricAudioMaterial*>(material)->inBands<4>();
    // The default absorption of 0.1 holds in the last band too: 1 - 0.1 = 0.9.
    EXPECT_FLOAT_EQ(bands.reflection[3], 0.9f);
    EXPECT_FLOAT_EQ(bands.scattering[3], 0.5f);
}

} // namespace
