/*
 * Measures what a plugin layer adds to the renderer beneath it. A bus and 64 circling sources play
 * blocks through the module while the wall clock runs over the whole loop. The renderer's own
 * counters are read before and after, and the difference between the two times is the layer's
 * share.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "Clock.h"
#include "module/GameMixer.h"
#include "plugin/HalvetSpatializerReflection.h"
#include "plugin/XAQ_Global.h"

namespace {

/// A game with many moving sources and one bus, played block by block through the built module. The
/// floor is the time that the renderer itself counts; what is left is the layer's own.
void gameMixer(benchmark::State& state) {
    constexpr int sourceCount = 64, frames = 1024;
    const Module module;
    Bus bus(module, frames);
    bus.set(HalvetSpatializerReflection::Parameter_Reverb, float(state.range(0)));
    std::vector<std::unique_ptr<Source>> sources;
    for (int i = 0; i < sourceCount; ++i)
        sources.push_back(std::make_unique<Source>(module, frames));

    std::vector<float> sound(2 * frames, 0.1f), output(2 * frames);
    float angle = 0;
    const auto playBlock = [&] {
        angle += float(frames) / 48000; // radians
        for (int i = 0; i < sourceCount; ++i) {
            // Sources keep one radian apart on a circle of radius 4, at a height of 0.5.
            sources[i]->place(4 * std::sin(angle + float(i)), 0.5f, 4 * std::cos(angle + float(i)));
            sources[i]->process(sound.data(), output.data(), frames, 2, 2);
        }
        bus.process(sound.data(), output.data(), frames, 2, 2);
    };
    // Played ahead of the clock, so that what happens only in the first block isn't measured.
    playBlock(); // takes the voices

    qevAudioContext_* context = FROM(module, GetGlobalAudioContext)();
    // The counters keep running totals in microseconds, so only the difference of two readings
    // means anything.
    const auto rendererSeconds = [&] {
        double sum = 0;
        for (const int counter :
             {qevAudioPerformanceCounter_Spatialization, qevAudioPerformanceCounter_SharedReverb}) {
            uint64_t calls;
            double microseconds;
            FROM(module, qevAudio_GetPerformanceCounter)(context, counter, &calls, &microseconds);
            sum += microseconds * 1e-6;
        }
        return sum;
    };
    const double before = rendererSeconds(), start = seconds();
    for (auto _ : state) playBlock();
    // The clock is read before the counters, just as it was started after them, so that reading
    // them isn't timed.
    const double total = seconds() - start, renderer = rendererSeconds() - before;

    const double played = double(state.iterations()) * frames / 48000;
    state.counters["% of real time"] = 100 * total / played;
    // 100 blocks play 2.133 s. If they take 0.2133 s, 0.16 s of it in the renderer, the results
    // are 10 %, 2.5 % and a ratio of 1.33.
    state.counters["% the layer's own"] = 100 * (total - renderer) / played;
    state.counters["ratio to floor"] = total / renderer;
}

BENCHMARK(gameMixer)->ArgName("late reverberation")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
