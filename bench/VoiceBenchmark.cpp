/*
 * Measures what one moving voice costs per block, with and without reflections, against the
 * convolution floor. Each iteration renders 16 blocks with the voice and then runs the floor for
 * as many blocks of the same length. Both times add up over the whole run, so the final ratio is
 * one of totals, and the voice's angle carries on from one iteration to the next.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "Clock.h"
#include "ConvolutionFloor.h"
#include "QEVAudio/QEVAudio_HRTFEffect.h"

using namespace QevHQ;

namespace {

constexpr int kSampleRate = 48000;
constexpr int kBlocks = 16; // between two looks at the clock

/// One voice on a circle around the listener, refreshed in every block.
void movingVoice(benchmark::State& state) {
    const int frames = int(state.range(0));
    const bool reflections = state.range(1) != 0;
    HRTFContext context;
    context.blockLength = frames;
    context.dataSets.init(kSampleRate);
    for (Room::Bands& bands : context.room.bandReflectance) bands.fill(1.0f);
    context.room.reflectance.fill(0.9f);
    HRTFEffect voice(context);
    voice.setBlendLength(ConvolutionFloor::kBlendLength);
    voice.setReflectionsEnabled(reflections);
    AmbisonicAcousticPathRingBuffer ring(kSampleRate);

    const Samples input(frames, 0.5f);
    Samples left(frames), right(frames), field(4 * frames);
    ConvolutionFloor floor;
    double rendering = 0, least = 0;
    float angle = 0;
    for (auto _ : state) {
        const double start = seconds();
        for (int block = 0; block < kBlocks; ++block) {
            // The step grows with the block, so the speed is the same for both sizes: 256 frames
            // turn the voice by 0.0053 radians, 1024 by 0.0213.
            angle += float(frames) / kSampleRate; // radians: 2 m/s
            voice.setPosition({2.0f * std::sin(angle), 0.3f, 2.0f * std::cos(angle)});
            voice.process(input.data(), left.data(), right.data(), &ring, frames, true);
            benchmark::ClobberMemory();
        }
        const double rendered = seconds();
        for (int block = 0; block < kBlocks; ++block) floor.run(frames, true);
        least += seconds() - rendered;
        rendering += rendered - start;
        state.SetIterationTime(rendered - start);
        // Comes after the last clock reading, so emptying the ring is charged to neither the voice
        // nor the floor.
        ring.drain(field.data(), frames);
    }
    const double blocks = double(state.iterations()) * kBlocks;
    state.counters["ns per block"] = rendering / blocks * 1e9;
    // Seconds of sound per second of rendering: 1000 blocks of 256 frames last 5.33 s, so
    // rendering them in 0.01 s gives about 533 voices.
    state.counters["voices per core"] = blocks * frames / kSampleRate / rendering;
    state.counters["ratio to floor"] = rendering / least;
}

BENCHMARK(movingVoice)
    ->ArgNames({"frames", "reflections"})
    ->ArgsProduct({{256, 1024}, {0, 1}})
    ->UseManualTime();

} // namespace

BENCHMARK_MAIN();
