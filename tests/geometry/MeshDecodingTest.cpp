/*
 * Decodes vertex coordinates stored as unsigned integers or half floats and compares them with the
 * exact floats expected. A helper passes the numbers as vertices without any triangles and
 * flattens the result again.
 */
#include "geometry/MeshDecoding.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

namespace {

using namespace qeva;

/// The coordinates that these numbers become, three to a vertex.
template <typename T>
std::vector<float> decode(qevAudioScalarType type, const std::vector<T>& numbers) {
    const qevAudioMeshGroup noGroup{};
    math::SimpleTriangleMesh mesh;
    // The division drops an incomplete last vertex, so callers pass a multiple of three numbers.
    EXPECT_TRUE(decodeMesh(
        {numbers.data(), 0, numbers.size() / 3, 0, type, numbers.data(), 0, 0, 0, &noGroup, 0},
        mesh));
    std::vector<float> coordinates;
    for (const math::Vector4& vertex : mesh.vertices) {
        coordinates.insert(coordinates.end(), {vertex.x(), vertex.y(), vertex.z()});
        EXPECT_EQ(vertex.w(), 0);
    }
    return coordinates;
}

TEST(MeshDecoding, UnsignedCoordinatesKeepTheirWholeRange) {
    using Floats = std::vector<float>;
    // The largest value of each type would be -1 if it were read as signed. Those of 32 and 64
    // bits don't fit a float's 24 bits of precision and round up to the next power of two.
    EXPECT_EQ(decode<uint8_t>(qevAudioScalarType_UInt8, {0, 1, 0xFF}), (Floats{0, 1, 255}));
    EXPECT_EQ(decode<uint16_t>(qevAudioScalarType_UInt16, {0, 1, 0xFFFF}), (Floats{0, 1, 65535}));
    EXPECT_EQ(decode<uint32_t>(qevAudioScalarType_UInt32, {0, 1, ~0u}), (Floats{0, 1, 0x1p32f}));
    EXPECT_EQ(decode<uint64_t>(qevAudioScalarType_UInt64, {0, 1, ~0ul}), (Floats{0, 1, 0x1p64f}));
}

TEST(MeshDecoding, EveryHalfFloatIsExact) {
    // All 65536 patterns plus two, as 65538 is a multiple of three; the last two wrap around to 0
    // and 1.
    std::vector<uint16_t> halves(0x10002);
    std::iota(halves.begin(), halves.end(), 0);
    const std::vector<float> floats = decode(qevAudioScalarType_Float16, halves);
    EXPECT_EQ(floats[0x0001], 0x1p-24f);
    EXPECT_EQ(floats[0x3C00], 1.0f);
    EXPECT_EQ(floats[0x7BFF], 65504.0f);
    // The loop over the steps ends at 0x7BFF, the last finite value, so infinity is checked here.
    EXPECT_EQ(floats[0x7C00], INFINITY);

    // From 0, each is one step above the last; the step doubles with every exponent from 2 on.
    for (int half = 0; half < 0x7BFF; ++half)
        ASSERT_EQ(floats[half + 1] - floats[half], std::ldexp(1.0f, std::max(half >> 10, 1) - 25));
    for (int half = 0; half <= 0x7C00; ++half) ASSERT_EQ(floats[0x8000 + half], -floats[half]);
    for (int half = 0x7C01; half < 0x8000; ++half)
        ASSERT_TRUE(std::isnan(floats[half]) && std::isnan(floats[0x8000 + half]));
}

} // namespace
