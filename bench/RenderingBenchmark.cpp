// Hearing a scene by paths and networks, at 48 kHz in blocks of 512. Every pair has direct sound,
// four reflections and a reverberation, and all of them move: each block follows a synchronous half
// of an update, and every fifth a background half.

#include "Floor.h"
#include "render/HandMadeScene.h"
#include "scene/InternalHRTF.h"

using namespace qeva;

namespace {

constexpr size_t frames = 512;
// 512 / 48000 s, about 10.7 ms: the time in which one core has to deliver a block.
constexpr double blockSeconds = frames / double(signals::rate);

// A scene whose pairs and listener move on with every step, by a clock that counts blocks instead
// of reading the time. A run is therefore the same however fast the machine is. The constructor
// takes the first step, so a new scene can be rendered at once.
struct MovingScene : HandMadeScene {
    MovingScene(size_t pairCount, size_t bands, size_t directOrder, size_t reverbOrder,
                const Layout& layout = {Layout::Type::SphericalHarmonics, 16})
        : HandMadeScene(bands, directOrder, reverbOrder, layout),
          output(layout.channelCount() * frames) {
        for (size_t p = 0; p < pairCount; ++p) setDecay(addPair(), 1.2f, 0.1f, {0.6f, 0, 0.8f});
        step();
    }

    // Sets everything for the next block and advances the clock. The phase runs on by 1 for each
    // direction drawn, five for a pair, so paths and pairs are spread out instead of moving as
    // one.
    void move() {
        const float time = float(double(block++) * blockSeconds);
        float phase = time;
        for (PropagationPair& pair : pairs) {
            const auto direction = [&] {
                phase += 1;
                // Of length one at any phase: 0.64 from x and z together, and 0.36 from y.
                return Vector4(0.8f * std::sin(phase), 0.6f, 0.8f * std::cos(phase));
            };
            setDirect(pair, 1, direction(), 0.02f + 0.003f * std::sin(phase));
            // Without this, the four reflections of the last block would still be there when the
            // new ones are added.
            pair.earlyIR.reset();
            for (uint32_t key = 1; key <= 4; ++key)
                addReflection(pair, key, 0.1f, direction(),
                              0.02f + 0.01f * float(key) + 0.001f * std::cos(phase));
        }
        // A turn about the vertical axis by one radian a second.
        scene.listeners[0].transform.basis = {
            {std::cos(time), 0, -std::sin(time)}, {0, 1, 0}, {std::sin(time), 0, std::cos(time)}};
    }
    void step() {
        move();
        updateSync();
        // move() has counted the block already, so this holds after the first step and every fifth
        // one from there. The constructor's step thus includes a background half.
        if (block % 5 == 1) updateAsync();
    }
    void render() {
        std::fill(output.begin(), output.end(), 0.0f);
        renderBlock(input.data(), frames, output.data());
    }

    const signals::Samples input = signals::noise(frames);
    signals::Samples output;
    size_t block = 0;
};

template <typename Work>
double timeOf(Work work) {
    const double start = seconds();
    work();
    return seconds() - start;
}

/// The floor is the band splits and networks alone, with their gains at rest.
template <size_t B>
void movingPairs(benchmark::State& state) {
    constexpr size_t pairCount = 16;
    const size_t directOrder = size_t(state.range(0)), reverbOrder = size_t(state.range(1));
    // The still scene takes no step after its constructor, which leaves its gains at rest. It has
    // as many pairs and the same reverberation as the moving one.
    MovingScene moving(pairCount, B, directOrder, reverbOrder), still(pairCount, B, 0, reverbOrder);
    AudioBuffer field;
    const auto splitAndReverberate = [&] {
        // 36 channels are the (5 + 1)² harmonics of the highest reverberation order registered
        // below.
        field.silence(36, frames);
        for (const Shared<RenderPair>& pair : still.listener().renderPairs) {
            pair->ring.write(still.input.data(), frames);
            // The ring may hand out the block in several runs. first and count tell where in the
            // field each belongs.
            pair->ring.forEachRun<B>([&](const auto* run, size_t first, size_t count) {
                pair->reverb.process<B>(run, field, first, count);
            });
        }
    };

    double worked = 0, least = 0;
    // The step is left out of the time. The floor runs in the same iteration as the rendering, so
    // a disturbance of the machine tends to hit both.
    for (auto _ : state) {
        moving.step();
        const double time = timeOf([&] { moving.render(); });
        least += timeOf(splitAndReverberate);
        worked += time;
        state.SetIterationTime(time);
    }
    state.counters["ratio to floor"] = worked / least;
    // 16 ms of work in 100 blocks are 1.6 / (100 * 0.01067 * 16), about 0.09 % of a core.
    state.counters["% of a core for each pair"] =
        100 * worked / (double(state.iterations()) * blockSeconds * pairCount);
}
BENCHMARK(movingPairs<4>)->Args({3, 1})->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(movingPairs<12>)->Args({5, 5})->UseManualTime()->Unit(benchmark::kMicrosecond);

/// What a turning binaural listener costs more than one in harmonics, its updates included.
void ears(benchmark::State& state) {
    MovingScene binaural(1, 4, 3, 1, {ChannelLayout::Type::Binaural, 2}), harmonic(1, 4, 3, 1);
    const auto hrtf = makeShared<InternalHRTF>();
    hrtf->build(nullptr, binaural.scene.crossover, 3);
    // Given to the listener after the constructor's first step. The HRTF is built with this
    // scene's own crossover.
    binaural.scene.listeners[0].hrtf = hrtf;

    const auto block = [](MovingScene& scene) {
        // The returned closure refers to the scene and does not copy it, so both scenes have to
        // live until the comparison ends.
        return [&scene] {
            scene.step();
            scene.render();
        };
    };
    const double worked = compareToFloor(state, block(binaural), block(harmonic));
    // 1 - 1 / ratio is the part of the work beyond the floor: a ratio of 1.25 leaves 0.2 of it.
    // The counter is read here, so compareToFloor has to run first.
    state.counters["% of a core added"] = 100 * worked *
                                          (1 - 1 / state.counters["ratio to floor"]) /
                                          (double(state.iterations()) * blockSeconds);
}
BENCHMARK(ears)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// No hold of the render lock is longer than the whole synchronous half, or than the background
/// half's time for one pair.
void updatesOf64Pairs(benchmark::State& state) {
    constexpr size_t pairCount = 64;
    MovingScene scene(pairCount, 4, 3, 1);
    double background = 0;
    for (auto _ : state) {
        scene.render();
        scene.move();
        // Only the synchronous half counts as the iteration's time. The background half is summed
        // apart and runs after every block here, not after every fifth.
        state.SetIterationTime(timeOf([&] { scene.updateSync(); }));
        background += timeOf([&] { scene.updateAsync(); });
    }
    state.counters["background µs for each pair"] =
        1e6 * background / double(state.iterations() * pairCount);
}
BENCHMARK(updatesOf64Pairs)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);

void newPair(benchmark::State& state) {
    const RenderFormat format(FrequencyBands(4, 40, 15000), 3, 1);
    // The new pair is a temporary, so the time includes letting go of it again.
    for (auto _ : state) benchmark::DoNotOptimize(makeShared<RenderPair>(format, signals::rate, 2));
}
BENCHMARK(newPair)->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
