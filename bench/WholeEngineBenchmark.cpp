// The whole engine as a game runs it: sounds move through the building of the walk, in blocks that
// are paced in real time, while the engine's own thread traces beside them.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sched.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <deque>
#include <numeric>
#include <random>
#include <thread>

#include "Building.h"
#include "Clock.h"
#include "api/sounds/SoundContext.h"
#include "engine/GeometricAudioContext.h"
#include "platform/AllocationCount.h"
#include "platform/DenormalGuard.h"

using namespace qeva;
using building::placedAt;
using building::Point;

namespace {

constexpr int kRate = 48000;
constexpr int kFrames = 512;
constexpr double kBlockSeconds = double(kFrames) / kRate;
constexpr int kSettlingBlocks = 500; ///< longer than the hall rings
constexpr int kMeasuredBlocks = 1000;

// The scene

const std::vector<building::Part> kRooms = building::rooms(0.27f); // 60,000 triangles

/// You stand in the hall, within sight of the corridor, and look around.
constexpr Point kListener{0.5f, 1.6f, -10.0f};
float headAngle(double time) { return float(std::sin(time)); }

/// Of four sounds, two are in the hall and one in each other room. Each goes round an ellipse of
/// its own at about 1 m/s.
Point placeOf(int sound, double time) {
    const building::Room rooms[] = {building::hall, building::dryRoom, building::hall,
                                    building::corridor};
    const auto [low, high, absorption] = rooms[sound % 4];
    const double size = 0.15 + 0.3 * std::fmod(0.618 * sound, 1.0);
    const double width = size * (high.x - low.x), depth = size * (high.z - low.z);
    const double angle = 2.4 * sound + time / depth;
    return {float((low.x + high.x) / 2 + width * std::cos(angle)), 1.5f,
            float((low.z + high.z) / 2 + depth * std::sin(angle))};
}

const std::vector<float> kNoise = [] {
    std::vector<float> samples(kFrames);
    std::mt19937 random(1);
    for (float& sample : samples) sample = std::uniform_real_distribution(-0.1f, 0.1f)(random);
    return samples;
}();

// Measuring

class Series {
public:
    void add(double value) { values_.push_back(value); }
    double sum() const { return std::accumulate(values_.begin(), values_.end(), 0.0); }
    double mean() const { return sum() / double(values_.size()); }
    double worst() const { return notExceededBy(1); }
    /// The value that this share of all stays within.
    double notExceededBy(double share) const {
        std::vector<double> sorted = values_;
        std::ranges::sort(sorted);
        return sorted[size_t(std::ceil(share * double(sorted.size()))) - 1];
    }

private:
    std::vector<double> values_;
};

/// The times of the audio thread's blocks. On a busy machine the clock also counts what other
/// programs do; the thread's own time doesn't, but it overlooks waits for locks.
struct BlockTimes {
    Series clock, own;

    template <typename Work>
    void measure(Work work) {
        const double start = seconds(), ownStart = threadSeconds();
        work();
        own.add(threadSeconds() - ownStart);
        clock.add(seconds() - start);
    }

    void report(benchmark::State& state) const {
        state.SetIterationTime(clock.mean());
        state.counters["% of real time"] = 100 * own.mean() / kBlockSeconds;
        state.counters["worst block ms"] = 1000 * clock.worst();
        state.counters["999 of 1000 ms"] = 1000 * clock.notExceededBy(0.999);
        state.counters["999 of 1000 own ms"] = 1000 * own.notExceededBy(0.999);
    }
};

/// Sleeps until the next of a row of evenly spaced moments. Those that were missed are skipped.
class Pace {
public:
    explicit Pace(double interval) : interval_(interval) {}
    void wait(double intervals = 1) {
        next_ = std::max(next_ + intervals * interval_, seconds());
        std::this_thread::sleep_for(std::chrono::duration<double>(next_ - seconds()));
    }

private:
    const double interval_;
    double next_ = seconds();
};

double heapMegabytes() {
    const struct mallinfo2 heap = mallinfo2();
    return double(heap.uordblks + heap.hblkhd) / 1e6;
}

/// Looks into a scene between its updates, from the thread that calls them.
class SceneWatch {
public:
    SceneWatch(qevAudioScene scene, qevAudioListener listener)
        : scene_(*static_cast<GeometricAudioScene*>(scene)->internal),
          listener_(
              *static_cast<GeometricAudioContext*>(scene->context)
                   ->renderer()
                   .findListener(static_cast<GeometricAudioListener*>(listener)->renderState)) {}

    /// Those that still ring out count too.
    size_t renderPairCount() const { return listener_.renderPairs.size(); }

    /// Changes when a source comes, goes or changes its pair.
    size_t membership() const {
        size_t sum = 0;
        for (const PropagationPair* pair : scene_.syncCopy.pairs)
            for (const PairSource& member : pair->sources)
                sum += std::hash<double>()(member.sourceId * 1e6 + pair->poolIndex);
        return sum;
    }

    /// Just before an update, when the last background half has had the most time to end.
    void sample() {
        pairs_.add(scene_.syncCopy.pairs.size());
        renderPairs_.add(double(renderPairCount()));
        firstHalf_.add(scene_.syncTime);
        firstQuality_.add(scene_.syncCopy.quality);
        if (scene_.isUpdating) return;
        secondHalf_.add(scene_.propagationTime + scene_.renderTime);
        secondQuality_.add(scene_.asyncCopy.quality);
    }

    void report(benchmark::State& state) const {
        state.counters["pairs"] = pairs_.mean();
        state.counters["render pairs"] = renderPairs_.mean();
        state.counters["1st half ms"] = 1000 * firstHalf_.mean();
        state.counters["1st half quality"] = firstQuality_.mean();
        state.counters["2nd half ms"] = 1000 * secondHalf_.mean();
        state.counters["2nd half quality"] = secondQuality_.mean();
    }

private:
    const Scene& scene_;
    const ListenerRenderState& listener_;
    Series pairs_, renderPairs_, firstHalf_, firstQuality_, secondHalf_, secondQuality_;
};

// Numbered sounds

/// Without the building they have no room at all.
class NumberedSounds {
public:
    explicit NumberedSounds(int count) : playing_(size_t(count)) {
        const qevAudioSpatializerContextConfiguration configuration{16, uint32_t(count), kRate,
                                                                    kFrames};
        qevAudio_CreateContext(&context_, &configuration, 0);
        std::iota(playing_.begin(), playing_.end(), 0);
        started_ = count;
    }
    ~NumberedSounds() { qevAudio_DestroyContext(context_); }

    SceneWatch enterBuilding() {
        qevAudio_Enable(context_, qevAudioEnable_LateReverberation, 1);
        for (const building::Part& room : kRooms) rooms_.push_back(add(room));
        qevAudio_AudioGeometrySetTransform(add(building::door()).geometry,
                                           building::doorOpenBy(1).values);
        return {context_->traced.scene, context_->traced.listener};
    }

    /// From any thread.
    void uploadRoomsAgain() const {
        for (size_t i = 0; i < kRooms.size(); ++i) upload(kRooms[i], rooms_[i]);
    }

    /// The oldest sound gives its number to a new one, which starts somewhere else.
    void replaceOldest() {
        const auto oldest = std::ranges::min_element(playing_);
        qevAudio_ResetAudioSource(context_, int(oldest - playing_.begin()));
        *oldest = started_++;
    }

    /// As a mixer does it: each sound is placed just before it is rendered.
    void play() {
        const float angle = headAngle(time_);
        qevAudio_SetListenerVectors(context_, kListener.x, kListener.y, kListener.z,
                                    -std::sin(angle), 0, -std::cos(angle), 0, 1, 0);
        for (int number = 0; number < int(playing_.size()); ++number) {
            const auto [x, y, z] = placeOf(playing_[number], time_);
            qevAudio_SetAudioSourcePos(context_, number, x, y, z);
            qevAudio_SpatializeMonoSourceLR(context_, number, nullptr, left_, right_,
                                            kNoise.data());
        }
        playRoom();
    }

    /// What a mixer does even while no sound plays.
    void playRoom() {
        qevAudio_MixInSharedReverbLR(context_, nullptr, left_, right_);
        time_ += kBlockSeconds;
    }

private:
    struct Surface {
        qevAudioAudioGeometry* geometry;
        qevAudioMaterial material;
    };

    Surface add(const building::Part& part) {
        Surface surface;
        qevAudio_CreateAudioGeometry(context_, &surface.geometry);
        qevAudio_CreateAudioMaterial(context_, &surface.material);
        part.setProperties(surface.material);
        upload(part, surface);
        return surface;
    }
    static void upload(const building::Part& part, Surface surface) {
        qevAudioMeshGroup group;
        const qevAudioMesh mesh = part.describe(surface.material, group);
        qevAudio_AudioGeometryUploadMesh(surface.geometry, &mesh);
    }

    qevAudioContext_* context_;
    std::vector<Surface> rooms_;
    std::vector<int> playing_; ///< the sound that each number plays
    int started_;
    double time_ = 0;
    float left_[kFrames], right_[kFrames];
};

/// What no render pair can do without: a split into four bands, and a first-order network.
class Networks {
public:
    Networks() {
        transform_.update(1);
        crossover_.setBands(FrequencyBands(4, 40, 15000), kRate);
        field_.resize(4, kFrames);
    }

    void provide(size_t count) {
        const Bands fromAllSides[4] = {Bands(0.28f)};
        while (networks_.size() < count)
            networks_.emplace_back().reverb.updateParameters<4>(
                Bands(2.0f), Bands(1.0f), fromAllSides, transform_, kRate, 0.02f);
    }

    void play(size_t count) {
        const DenormalGuard guard;
        field_.silence(4, kFrames);
        for (size_t i = 0; i < count; ++i) {
            crossover_.split(kNoise.data(), kFrames, networks_[i].split, bands_);
            networks_[i].reverb.process<4>(bands_, field_, 0, kFrames);
        }
    }

private:
    using Bands = math::SIMDArray<float, 4>;
    struct Network {
        MultibandCrossover<float, 4>::State split{};
        NestedAllPassReverb reverb;
    };

    ReverbSHTransform transform_;
    MultibandCrossover<float, 4> crossover_;
    std::deque<Network> networks_;
    Bands bands_[kFrames];
    AudioBuffer field_;
};

void numberedSounds(benchmark::State& state) {
    const int count = int(state.range(0));
    NumberedSounds withoutRoom(count);
    const double heapBefore = heapMegabytes();
    NumberedSounds sounds(count);
    SceneWatch watch = sounds.enterBuilding();
    Pace pace(kBlockSeconds);
    for (int block = 0; block < kSettlingBlocks; ++block, pace.wait()) sounds.play();
    state.counters["MB"] = heapMegabytes() - heapBefore;

    Networks networks;
    BlockTimes blocks, floor;
    int allocatingBlocks = 0;
    for (auto _ : state) {
        for (int block = 0; block < kMeasuredBlocks; ++block, pace.wait(0.5)) {
            watch.sample();
            const size_t membership = watch.membership();
            size_t allocations;
            blocks.measure([&] {
                const AllocationCount counted;
                sounds.play();
                allocations = counted.sinceStart();
            });
            allocatingBlocks += allocations > 0 && membership == watch.membership();

            // Half a block later, so that it too finds the caches as a sleep leaves them.
            networks.provide(watch.renderPairCount());
            pace.wait(0.5);
            floor.measure([&] {
                withoutRoom.play();
                networks.play(watch.renderPairCount());
            });
        }
        blocks.report(state);
    }
    watch.report(state);
    state.counters["ratio to floor"] = blocks.own.sum() / floor.own.sum();
    state.counters["blocks that allocate with the same pairs"] = allocatingBlocks;
}

/// New sounds start four in one block, every `interval` blocks, while another thread uploads the
/// building again and again.
void replaceSounds(NumberedSounds& sounds, int count, int interval, SceneWatch& watch, Pace& pace,
                   BlockTimes& blocks) {
    const std::jthread uploader([&](std::stop_token stop) {
        for (Pace uploads(0.1); !stop.stop_requested(); uploads.wait()) sounds.uploadRoomsAgain();
    });
    for (int block = 0; block < count / 4 * interval; ++block, pace.wait()) {
        watch.sample();
        blocks.measure([&] {
            if (block % interval == 0)
                for (int i = 0; i < 4; ++i) sounds.replaceOldest();
            sounds.play();
        });
    }
}

/// Four sounds start about twice a second.
void numberedSoundsStart(benchmark::State& state) {
    constexpr int interval = 50;
    NumberedSounds sounds(int(state.range(0)));
    SceneWatch watch = sounds.enterBuilding();
    Pace pace(kBlockSeconds);
    for (int block = 0; block < kSettlingBlocks; ++block, pace.wait()) sounds.play();

    BlockTimes blocks;
    for (auto _ : state) {
        replaceSounds(sounds, 4 * kMeasuredBlocks / interval, interval, watch, pace, blocks);
        blocks.report(state);
    }
    watch.report(state);
}

/// All sounds start in one block: 0.1 s after a level has begun, and then each second, as after a
/// respawn. Every level finds new memory.
void numberedSoundsStartTogether(benchmark::State& state) {
    const int count = int(state.range(0));
    BlockTimes blocks, starts;
    for (auto _ : state) {
        for (int level = 0; level < 8; ++level) {
            malloc_trim(0);
            NumberedSounds sounds(count);
            sounds.enterBuilding();
            Pace pace(kBlockSeconds);
            for (int block = 0; block < 10; ++block, pace.wait()) sounds.playRoom();
            for (int block = 0; block < 300; ++block, pace.wait()) {
                const bool isStart = block % 100 == 0;
                (isStart ? starts : blocks).measure([&] {
                    for (int i = 0; isStart && i < count; ++i) sounds.replaceOldest();
                    sounds.play();
                });
            }
        }
        blocks.report(state);
    }
    state.counters["start ms"] = 1000 * starts.own.mean();
    state.counters["worst start ms"] = 1000 * starts.own.worst();
}

/// Four sounds start in every eighth block, a thousand in all: dozens of pairs ring out at once.
void numberedSoundsComeAndGo(benchmark::State& state) {
    const double heapBefore = heapMegabytes();
    NumberedSounds sounds(int(state.range(0)));
    SceneWatch watch = sounds.enterBuilding();
    Pace pace(kBlockSeconds);
    BlockTimes blocks;

    const auto settle = [&] {
        for (int block = 0; block < kSettlingBlocks; ++block, pace.wait()) sounds.play();
    };
    const auto replace = [&](int count) { replaceSounds(sounds, count, 8, watch, pace, blocks); };

    for (auto _ : state) {
        settle();
        replace(100);
        settle();
        state.counters["MB after 100"] = heapMegabytes() - heapBefore;
        replace(900);
        settle();
        state.counters["MB after 1000"] = heapMegabytes() - heapBefore;
        blocks.report(state);
    }
    watch.report(state);
}

// The scene family

/// All defaults, but for the sample rate: a binaural listener, and convolution for the first pairs.
class Game {
public:
    explicit Game(int count) : sources_(size_t(count)) {
        qevAudioContextConfiguration configuration;
        qevAudio_InitializeContextConfiguration(&configuration);
        configuration.sampleRate = kRate;
        qevAudio_CreateContext2(&context_, &configuration);
        qevAudio_CreateScene(context_, &scene_, nullptr);
        for (const building::Part& room : kRooms) room.addTo(context_, scene_);
        qevAudio_ObjectSetTransform(building::door().addTo(context_, scene_),
                                    building::doorOpenBy(1).values);
        qevAudio_CreateListener(context_, &listener_, nullptr);
        qevAudio_SceneAddListener(scene_, listener_);
        for (qevAudioSource& source : sources_) {
            qevAudio_CreateSource(context_, &source, nullptr);
            qevAudio_SceneAddSource(scene_, source);
        }
    }
    ~Game() { qevAudio_DestroyContext2(context_); }

    SceneWatch watch() const { return {scene_, listener_}; }

    void update(double step) {
        time_ += step;
        qevAudio_ListenerSetTransform(listener_, placedAt(kListener, headAngle(time_)).values);
        for (int i = 0; i < int(sources_.size()); ++i)
            qevAudio_SourceSetTransform(sources_[i], placedAt(placeOf(i, time_)).values);
        qevAudio_SceneUpdateAsync(scene_, float(step));
    }

    void play(const std::vector<float>& sound) {
        for (const qevAudioSource source : sources_)
            qevAudio_SourceWriteInterleaved(source, 1, kFrames, sound.data());
        float stereo[2 * kFrames] = {};
        qevAudio_ListenerReadInterleaved(listener_, 2, kFrames, stereo);
    }

private:
    qevAudioPropagationContext context_;
    qevAudioScene scene_;
    qevAudioListener listener_;
    std::vector<qevAudioSource> sources_;
    double time_ = 0;
};

/// A game's thread updates the scene 60 times a second; the audio thread only writes and reads.
void playScene(benchmark::State& state, const std::vector<float>& sound) {
    const double heapBefore = heapMegabytes();
    Game game(int(state.range(0)));
    SceneWatch watch = game.watch();
    std::atomic<bool> hasSettled = false;
    std::jthread gameThread([&](std::stop_token stop) {
        constexpr double step = 1.0 / 60;
        for (Pace pictures(step); !stop.stop_requested(); pictures.wait()) {
            if (hasSettled) watch.sample();
            game.update(step);
        }
    });

    Pace pace(kBlockSeconds);
    for (int block = 0; block < kSettlingBlocks; ++block, pace.wait()) game.play(kNoise);
    if (&sound != &kNoise) // what it has heard falls by 120 dB
        for (int block = 0; block < 2 * kSettlingBlocks; ++block, pace.wait()) game.play(sound);
    hasSettled = true;
    BlockTimes blocks;
    int allocatingBlocks = 0;
    for (auto _ : state) {
        for (int block = 0; block < kMeasuredBlocks; ++block, pace.wait()) {
            blocks.measure([&] {
                const AllocationCount counted;
                game.play(sound);
                allocatingBlocks += counted.sinceStart() > 0;
            });
        }
        blocks.report(state);
    }
    gameThread.request_stop();
    gameThread.join();
    watch.report(state);
    state.counters["MB"] = heapMegabytes() - heapBefore;
    state.counters["blocks that allocate"] = allocatingBlocks;
}

void sceneFamily(benchmark::State& state) { playScene(state, kNoise); }
/// Everybody has spoken, and falls silent.
void silentCrowd(benchmark::State& state) { playScene(state, std::vector<float>(kFrames)); }

/// One run each. Its time is that of a mean block, which lasts 10.67 ms.
void inRealTime(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("sources")->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(numberedSounds)->Apply(inRealTime)->Arg(1)->Arg(16)->Arg(64);
BENCHMARK(numberedSoundsStart)->Apply(inRealTime)->Arg(16)->Arg(64);
BENCHMARK(numberedSoundsStartTogether)->Apply(inRealTime)->Arg(24);
BENCHMARK(numberedSoundsComeAndGo)->Apply(inRealTime)->Arg(16)->Arg(64);
BENCHMARK(sceneFamily)->Apply(inRealTime)->Arg(1)->Arg(16)->Arg(64);
BENCHMARK(silentCrowd)->Apply(inRealTime)->Arg(64);

} // namespace

int main(int argc, char** argv) {
    // This is the audio thread. Threads that it starts don't inherit its priority.
    const sched_param priority{.sched_priority = 10};
    const bool isRealTime = sched_setscheduler(0, SCHED_FIFO | SCHED_RESET_ON_FORK, &priority) == 0;
    benchmark::AddCustomContext("audio thread",
                                isRealTime ? "real-time priority" : "refused real-time priority");
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
