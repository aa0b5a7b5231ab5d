/*
 * Drives the bookkeeping that decides how loud each partition of an impulse response plays while
 * responses are swapped or cut. setNextIR() names a response, its length in seconds and a fade
 * time; each updateIrTransition() moves the fade on by one block. The tests then read
 * partitionGains() per layer and end(), the number of partitions still needed. No audio is
 * involved, so the headers alone are enough.
 */
#include "QEVAudio/reverb/IRmgr.h"

#include <gmock/gmock.h>

#include <vector>

namespace QevHQ::OladConv {
namespace {

constexpr float kPartitionsPerSecond = 24000.0f / 1024.0f;

IRheader responseOf(uint32_t partitions) {
    IRheader ir{};
    ir.partitionCount = partitions;
    ir.blockSize = kBlockSize;
    ir.sampleRate = 24000;
    ir.scale = 1.0f;
    ir.scale = ir.gain(); // which makes the gain 1
    return ir;
}

const IRheader a = responseOf(40), b = responseOf(60);

class IRmgrTest : public testing::Test {
protected:
    void advance(int blocks) {
        for (int i = 0; i < blocks; ++i) responses.updateIrTransition();
    }

    /// How loud a partition of a response is, whichever layer plays it.
    static float gainOf(const IRheader& ir, int partition, const IRmgr& manager) {
        // Layers are told apart by the address of the header, so a and b must stay distinct
        // objects. A response that no layer holds counts as silent.
        for (int layer = 0; layer < IRmgr::kLayers; ++layer)
            if (manager.response(layer) == &ir) return manager.partitionGains(partition)[layer];
        return 0.0f;
    }
    float gainOf(const IRheader& ir, int partition) const {
        return gainOf(ir, partition, responses);
    }

    IRmgr responses{kPartitionsPerSecond};
};

TEST_F(IRmgrTest, CutsAResponseShort) {
    const struct {
        float length;
        int end, partition;
        float gain;
    } cases[] = {
        {1.7066667f, 40, 39, 1.0f},      // whole
        {0.8533333f, 20, 0, 1.0f},       // 20 partitions
        {0.8533333f, 20, 10, 0.182426f}, // (e^-1.5 − e^-3) ÷ (1 − e^-3)
        {0.01f, 0, 0, 0.0f},             // shorter than a partition
    };
    for (const auto& [length, end, partition, gain] : cases) {
        // Partition i of a response cut to n partitions gets (e^(−3i/n) − e^−3) ÷ (1 − e^−3),
        // which is 1 at the start and 0 at the cut. 0.8533333 s × 23.4375 partitions per second
        // gives n = 20.
        IRmgr cut{kPartitionsPerSecond};
        cut.setNextIR(&a, length, 1.0f);
        EXPECT_EQ(cut.end(), end) << length;
        EXPECT_NEAR(gainOf(a, partition, cut), gain, 1e-5f);
    }
}

TEST_F(IRmgrTest, FadesFromOneResponseToTheNext) {
    responses.setNextIR(&b, INFINITY, 1.0f);
    // The first response had nothing to fade from and is at full gain at once. This second one
    // takes 1 s, or 23.4 blocks rounded up to 24, so 6 blocks are a quarter of the way.
    responses.setNextIR(&a, INFINITY, 1.0f);
    advance(6);
    EXPECT_EQ(responses.end(), 60);
    EXPECT_FLOAT_EQ(gainOf(b, 39), 0.75f);
    EXPECT_FLOAT_EQ(gainOf(a, 39), 0.25f);
    // Where the other response has no partition, the gain is squared: 0.75 × 0.75.
    EXPECT_FLOAT_EQ(gainOf(b, 40), 0.5625f); // b alone
    advance(17);
    EXPECT_EQ(responses.end(), 60);
    advance(1);
    EXPECT_EQ(responses.end(), 40);
    EXPECT_FLOAT_EQ(gainOf(a, 39), 1.0f);
    EXPECT_FLOAT_EQ(gainOf(b, 39), 0.0f);

    responses.setNextIR(&b, INFINITY, 1.0f); // a longer one has to be there soon
    advance(4);
    EXPECT_FLOAT_EQ(gainOf(b, 0), 1.0f);
    EXPECT_FLOAT_EQ(gainOf(a, 0), 0.0f);
}

TEST_F(IRmgrTest, FadesToAnotherLengthOfTheSameResponse) {
    responses.setNextIR(&a, INFINITY, 1.0f);
    responses.setNextIR(&a, 0.8533333f, 1.0f);
    advance(12);
    // One layer carries both lengths: half of the whole response's 1 and half of the cut one's
    // 0.182426.
    EXPECT_NEAR(gainOf(a, 10), 0.5f + 0.5f * 0.182426f, 1e-5f);
    advance(12);
    EXPECT_EQ(responses.end(), 20);
}

/// Whatever is asked for in the middle of a change, nothing jumps, and the long response is back as
/// soon as ever.
TEST_F(IRmgrTest, TurnsRoundInTheMiddleOfAChange) {
    const struct {
        const IRheader* ir;
        float fadeLength;
    } passages[] = {{&a, 0.3f}, {&b, 0.3f}, {nullptr, 0.0f}};
    for (const auto& [passage, length] : passages) {
        // The passage would need 24 blocks, so each phase interrupts it before it is complete.
        for (int phase = 1; phase < 24; ++phase) {
            IRmgr manager{kPartitionsPerSecond};
            const auto gains = [&] {
                std::vector<float> gains;
                for (int i = 0; i < 60; ++i)
                    for (const IRheader* ir : {&a, &b}) gains.push_back(gainOf(*ir, i, manager));
                return gains;
            };
            manager.setNextIR(&a, 0.3f, 1.0f);
            manager.setNextIR(&b, INFINITY, 1.0f); // what rang in the short response stays quiet
            // Fading in the longer response takes 4 blocks, so after 5 it is alone.
            for (int block = 0; block < 5; ++block) manager.updateIrTransition();
            manager.setNextIR(passage, length, 1.0f);
            for (int block = 0; block < phase; ++block) manager.updateIrTransition();

            const std::vector<float> before = gains();
            manager.setNextIR(&b, INFINITY, 1.0f);
            // Turning round must not change a gain by itself; only the updates that follow may.
            EXPECT_THAT(gains(), testing::Pointwise(testing::FloatNear(1e-6f), before)) << phase;
            for (int block = 0; block < 4; ++block) manager.updateIrTransition();
            EXPECT_FLOAT_EQ(gainOf(b, 0, manager), 1.0f);
            EXPECT_EQ(manager.end(), 60);
        }
    }
}

TEST_F(IRmgrTest, PlaysAThirdResponseInPlaceOfTheOthers) {
    const IRheader third = responseOf(50);
    for (const IRheader* ir : {&a, &b, &third}) responses.setNextIR(ir, INFINITY, 0.2f);
    // 0.2 s are 4.7 blocks, rounded up to 5.
    advance(5);
    EXPECT_FLOAT_EQ(gainOf(third, 0), 1.0f);
    EXPECT_FLOAT_EQ(gainOf(b, 0), 0.0f);
}

} // namespace
} // namespace QevHQ::OladConv
