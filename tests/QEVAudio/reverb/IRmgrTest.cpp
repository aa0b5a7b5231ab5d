#include "QEVAudio/reverb/IRmgr.h"

#include <gtest/gtest.h>

namespace QevHQ::OladConv {
namespace {

constexpr float kPartitionsPerSecond = 24000.0f / 1024.0f;

IRheader responseOf(uint32_t partitions) {
    IRheader ir{};
    ir.partitionCount = partitions;
    ir.scale = 1.0f;
    ir.scale = ir.gain(); // which makes the gain 1
    return ir;
}

const IRheader a = responseOf(40), b = responseOf(60), c = responseOf(60);

class IRmgrTest : public testing::Test {
protected:
    void advance(int blocks) {
        for (int i = 0; i < blocks; ++i) responses.updateIrTransition();
    }

    IRmgr responses{kPartitionsPerSecond};
};

TEST_F(IRmgrTest, CutsAResponseShort) {
    const struct {
        float fadeStart, fadeLength;
        int end, partition;
        float gain;
    } cases[] = {
        {0.0f, 0.0f, 40, 39, 1.0f},            // whole
        {5.0f, 0.0f, 40, 39, 1.0f},            // longer than the response
        {0.0f, 0.8533333f, 20, 0, 1.0f},       // 20 partitions
        {0.0f, 0.8533333f, 20, 10, 0.182426f}, // (e^-1.5 − e^-3) ÷ (1 − e^-3)
        {0.8533333f, 2.56f, 40, 10, 1.0f},     // 20 + 60 partitions become 10 + 30
        {0.8533333f, 2.56f, 40, 25, 0.182426f},
        {0.01f, 0.01f, 0, 0, 0.0f}, // shorter than a partition
    };
    for (const auto& [fadeStart, fadeLength, end, partition, gain] : cases) {
        IRmgr cut{kPartitionsPerSecond};
        cut.setNextIR(&a, fadeStart, fadeLength, 1.0f);
        EXPECT_EQ(cut.end(), end) << fadeStart << " " << fadeLength;
        EXPECT_NEAR(cut.partitionGains(partition).current, gain, 1e-5f);
    }
}

TEST_F(IRmgrTest, FadesFromOneResponseToTheNext) {
    responses.setNextIR(&b, 0, 0, 1.0f);
    responses.setNextIR(&a, 0, 0, 1.0f);
    advance(6);
    EXPECT_EQ(responses.end(), 60);
    EXPECT_FLOAT_EQ(responses.partitionGains(39).current, 0.75f);
    EXPECT_FLOAT_EQ(responses.partitionGains(39).next, 0.25f);
    EXPECT_FLOAT_EQ(responses.partitionGains(40).current, 0.5625f); // b alone
    advance(17);
    EXPECT_EQ(responses.current(), &b);
    advance(1);
    EXPECT_EQ(responses.current(), &a);
    EXPECT_FLOAT_EQ(responses.partitionGains(39).current, 1.0f);
    EXPECT_EQ(responses.next(), nullptr);

    responses.setNextIR(&b, 0, 0, 1.0f); // a longer one has to be there soon
    advance(4);
    EXPECT_EQ(responses.current(), &b);
}

TEST_F(IRmgrTest, FadesToAnotherLengthOfTheSameResponse) {
    responses.setNextIR(&a, 0, 0, 1.0f);
    responses.setNextIR(&a, 0, 0.8533333f, 1.0f);
    advance(12);
    EXPECT_NEAR(responses.partitionGains(10).current, 0.5f + 0.5f * 0.182426f, 1e-5f);
    EXPECT_EQ(responses.partitionGains(10).next, 0.0f);
    advance(12);
    EXPECT_EQ(responses.end(), 20);
}

TEST_F(IRmgrTest, LetsTheLastRequestWait) {
    const struct {
        const IRheader *first, *last, *expected;
    } cases[] = {{&c, &a, &a}, {&c, nullptr, nullptr}, {&c, &b, &b}, {nullptr, &b, &b}};
    for (const auto& [first, last, expected] : cases) {
        IRmgr manager{kPartitionsPerSecond};
        manager.setNextIR(&a, 0, 0, 0.0f);
        manager.setNextIR(&b, 0, 0, 0.2f); // 5 blocks
        for (const IRheader* request : {first, last}) manager.setNextIR(request, 0, 0, 0.2f);
        for (int i = 0; i < 5; ++i) manager.updateIrTransition();
        EXPECT_EQ(manager.current(), &b);
        for (int i = 0; i < 5; ++i) manager.updateIrTransition();
        EXPECT_EQ(manager.current(), expected);
    }
}

} // namespace
} // namespace QevHQ::OladConv
