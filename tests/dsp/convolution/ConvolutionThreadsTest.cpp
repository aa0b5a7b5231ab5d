/*
 * Uses the engine from several threads: one replaces responses while another renders, workers
 * share the rendering, and instances end while workers may be busy with them. The rendering thread
 * must not allocate, which a counter per thread shows. When a response arrives is left to chance,
 * so the first test checks bounds, while the second compares with the direct convolution and the
 * last only has to get through.
 */
#include <atomic>
#include <chrono>
#include <span>
#include <thread>

#include "ConvolutionFixture.h"

namespace {

using qeva::AudioBuffer;
using qeva::Convolution;

/// Counts the allocations of the thread that made it.
class ThreadAllocations {
public:
    // The allocator is replaced for all threads, but each raises a count of its own, and only that
    // of the constructing thread is reset here.
    ThreadAllocations() {
        count = 0;
        qeva::Allocator::allocator = [](size_t bytes) {
            ++count;
            return std::malloc(bytes);
        };
    }
    ~ThreadAllocations() { qeva::Allocator::allocator = std::malloc; }

    static inline thread_local size_t count = 0;
};

TEST(ConvolutionThreads, ExchangesResponsesWhileTheAudioRuns) {
    ThreadAllocations allocations;
    Convolver convolver;
    const auto response = [](float gain) {
        return Impulses{{0, gain}, {1000, gain}, {3000, gain}, {20000, gain}};
    };
    const Samples ones(441, 1.0f);
    convolver.setIR(response(1));
    // These 44100 samples outlast the response and the delay, so the output has settled at 4, and
    // the buffer has its size before allocations are compared.
    for (int i = 0; i < 100; ++i) convolver.play(ones);

    std::atomic<bool> stop = false;
    std::thread writer([&] {
        for (int i = 0; !stop; ++i) convolver.setIR(response(float(1 + i % 2)), 0.001f);
    });
    // From a mix of these two a constant input makes something between 4 and 8.
    const size_t before = allocations.count;
    float lowest = 100, highest = 0;
    LargestError offCentre;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    const auto waiting = [&] {
        return highest - lowest < 1 && std::chrono::steady_clock::now() < deadline;
    };
    // Plays at least 3000 blocks, then goes on until the output has varied by 1 or 20 seconds are
    // over, since the writer may be slow to get a turn.
    for (int i = 0; i < 3000 || waiting(); ++i) {
        convolver.play(ones);
        for (const float sample : std::span(convolver.buffer.channel(0), ones.size())) {
            lowest = std::min(lowest, sample);
            highest = std::max(highest, sample);
            offCentre.add(sample - 6);
        }
    }
    EXPECT_GE(highest - lowest, 1) << "no other response came through";
    EXPECT_EQ(allocations.count, before);
    // Others come and go meanwhile, so many that the tables of both kinds grow.
    for (size_t i = 1; i <= 20; ++i) {
        EXPECT_EQ(convolver.engine.newContext({}), i);
        for (int k = 0; k < 20; ++k) convolver.engine.newInstance(convolver.context, {});
        convolver.play(ones);
        // Number 0 is the one that plays, and the first round already makes 1 to 20.
        EXPECT_TRUE(convolver.engine.deleteInstance(convolver.context, i));
    }
    EXPECT_TRUE(convolver.engine.deleteContext(1));
    stop = true;
    // The writer uses the convolver and must end before it does. The checks above don't return
    // early, because destroying a thread that wasn't joined ends the program.
    writer.join();
    EXPECT_LT(offCentre.value(), 2 + 1e-4);
}

TEST(ConvolutionThreads, WorkersRenderTheSame) {
    const Samples noise = whiteNoise(60000);
    const Impulses impulses = {{0, 1}, {300, 1}, {2000, 1}, {5000, 1}, {30000, 1}};
    for (size_t blockLength : {100, 1024}) {
        Convolver convolver;
        convolver.setIR(impulses);
        Samples output;
        // Also when their number changes while a frame is under way.
        for (size_t part = 0; part < 6; ++part) {
            // Goes through 0, 1 and 2 twice. As 10000 ÷ 128 = 78.125, the first change comes
            // inside a partition.
            convolver.engine.setThreadCount(part % 3);
            const auto start = noise.begin() + 10000 * part;
            const Samples played = convolver.play({start, start + 10000}, blockLength);
            output.insert(output.end(), played.begin(), played.end());
        }
        expectConvolved(noise, impulses, output);
    }
}

TEST(ConvolutionThreads, InstancesMayEndWhileWorkersRenderThem) {
    CountingAllocator counting;
    Convolution engine;
    engine.setThreadCount(2);
    const size_t context = engine.newContext({.sampleRate = 48000});
    AudioBuffer ir, buffer;
    ir.resize(1, 48000);
    std::fill_n(ir.channel(0), ir.frames(), 1.0f);
    for (int i = 0; i < 30; ++i) {
        size_t instances[4];
        for (size_t& instance : instances) {
            instance = engine.newInstance(context, {});
            engine.setIR(context, instance, ir, {});
        }
        buffer.resize(1, 1024);
        std::fill_n(buffer.channel(0), 1024, 1.0f);
        for (size_t instance : instances) {
            const Convolution::InstanceBuffer element{instance, &buffer, &buffer};
            // Relies on the numbers 0 to 3, which clearInstances brings back for each round: the
            // lengths are 1024, 896, 768 and 640.
            engine.convolve(context, &element, 1, 1024 - 128 * instance);
            // Odd rounds delete each instance right after its block, even ones leave all four to
            // clearInstances.
            if (i % 2) engine.deleteInstance(context, instance);
        }
        engine.clearInstances(context);
    }
}

} // namespace
