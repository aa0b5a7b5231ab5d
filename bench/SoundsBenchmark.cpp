/*
 * Renders the same moving sounds twice, once through the public C interface and once by driving
 * the voices, the reverb and the ambisonic decoder directly, to show how much time the interface
 * adds. Both sides take their positions from one function of sound and block number, and the
 * direct side starts with the room of the application's own context. They play in turns, 48 blocks
 * each, and only the application's time is reported as the iteration's.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "Clock.h"
#include "QEVAudio/QEVAudio_HRTFEffect.h"
#include "QEVAudio/ambisonics/AmbisonicStream.h"
#include "QEVAudio/reverb/Reverb.h"

using namespace QevHQ;

namespace {

constexpr int kRate = 48000;
constexpr int kFrames = 512;

/// Where a sound is on its circle around the listener.
QEV::Vector3<float> placeOf(int sound, int block) {
    // The block number becomes a float first, because 512 / 48000 in integers would be 0. Each
    // block adds 0.0107 radians, about 2 cm at a radius of 2 m, and neighbouring sounds are one
    // radian apart.
    const float angle = float(sound) + float(block) * kFrames / kRate; // radians: 2 m/s
    return {2 * std::sin(angle), 0.3f, 2 * std::cos(angle)};
}

/// What an application calls.
class Application {
public:
    explicit Application(int sounds) : sounds_(sounds) {
        const qevAudioSpatializerContextConfiguration configuration{16, uint32_t(sounds), kRate,
                                                                    kFrames};
        qevAudio_CreateContext(&context_, &configuration, 0);
        qevAudio_Enable(context_, qevAudioEnable_EarlyReflections, 1);
        qevAudio_Enable(context_, qevAudioEnable_LateReverberation, 1);
    }
    ~Application() { qevAudio_DestroyContext(context_); }

    // The Application still owns the context, so the reference must not be used after its
    // destruction.
    HRTFContext& shared() {
        void* shared;
        qevAudio_GetInternalContext(context_, &shared);
        return *static_cast<HRTFContext*>(shared);
    }

    void play(int block) {
        for (int sound = 0; sound < sounds_; ++sound) {
            const auto [x, y, z] = placeOf(sound, block);
            // The sign of z is flipped here but not in Renderer::play, which hands the same point
            // straight to the voice.
            qevAudio_SetAudioSourcePos(context_, sound, x, y, -z);
            qevAudio_SpatializeMonoSourceLR(context_, sound, nullptr, left_.data(), right_.data(),
                                            input_.data());
        }
        qevAudio_MixInSharedReverbLR(context_, nullptr, left_.data(), right_.data());
        benchmark::ClobberMemory();
    }

private:
    const int sounds_;
    qevAudioContext_* context_;
    const Samples input_ = Samples(kFrames, 0.1f);
    Samples left_ = Samples(kFrames), right_ = left_;
};

/// The parts of the renderer that such a block can't do without.
class Renderer {
public:
    Renderer(int sounds, const Room& room) {
        context_.sampleRate = kRate;
        context_.blockLength = kFrames;
        context_.reflectionLimit = 6;
        context_.dataSets.init(kRate);
        context_.room = room;
        for (int i = 0; i < sounds; ++i) {
            voices_.push_back(std::make_unique<HRTFEffect>(context_));
            voices_.back()->setBlendLength(256);
            voices_.back()->setReflectionsEnabled(true);
        }
        reverb_ = std::make_unique<Reverb>(context_);
        field_ =
            std::make_unique<AmbisonicStream>(context_, kFrames, 1, QevHQ_AmbisonicFormat::AmbiX);
    }

    void play(int block) {
        for (size_t i = 0; i < voices_.size(); ++i) {
            voices_[i]->setPosition(placeOf(int(i), block));
            voices_[i]->process(input_.data(), left_.data(), right_.data(), &reflections_, kFrames,
                                true);
        }
        reverb_->process(input_.data(), left_.data(), right_.data(), kFrames);
        std::fill(channels_.begin(), channels_.end(), 0.0f);
        // All voices have written their reflections into the one ring by now, so a single drain
        // and a single decoding serve the block, however many sounds there are.
        reflections_.drain(channels_.data(), kFrames);
        field_->processNoninterleaved(channels_.data(), 4, left_.data(), right_.data(), kFrames);
        benchmark::ClobberMemory();
    }

private:
    // Declared first and so destroyed last: the voices, the reverb and the stream below are all
    // constructed from this context.
    HRTFContext context_;
    std::vector<std::unique_ptr<HRTFEffect>> voices_;
    std::unique_ptr<Reverb> reverb_;
    std::unique_ptr<AmbisonicStream> field_;
    AmbisonicAcousticPathRingBuffer reflections_{kRate};
    const Samples input_ = Samples(kFrames, 0.1f);
    // Four channels are what first order needs, (1 + 1) squared, one after another with 512
    // samples each. left_ must stay ahead of right_, which is copied from it.
    Samples left_ = Samples(kFrames), right_ = left_, channels_ = Samples(4 * kFrames);
};

/// Sounds that circle the listener in a room with early reflections and late reverberation.
void movingSounds(benchmark::State& state) {
    const int sounds = int(state.range(0));
    constexpr int blocks = 48; // between two looks at the clock, a dozen bursts of reverberation
    Application application(sounds);
    Renderer renderer(sounds, application.shared().room);
    double playing = 0, rendering = 0;
    int block = 0;
    for (auto _ : state) {
        const double start = seconds();
        for (int i = 0; i < blocks; ++i) application.play(block + i);
        const double played = seconds();
        for (int i = 0; i < blocks; ++i) renderer.play(block + i);
        rendering += seconds() - played;
        playing += played - start;
        state.SetIterationTime(played - start);
        // Carries the motion on: the first iteration plays blocks 0 to 47, the next 48 to 95, on
        // both sides.
        block += blocks;
    }
    const double audio = double(block) * kFrames / kRate;
    // Seconds of sound rendered per second spent: 480 blocks last 5.12 s, so 16 sounds that took
    // 0.1 s give about 819.
    state.counters["sounds per core"] = sounds * audio / playing;
    // If playing took 2 s and rendering 1.5 s, this is 0.25. Noise can push it below zero when the
    // two are close.
    state.counters["share outside the renderer"] = 1 - rendering / playing;
}

BENCHMARK(movingSounds)->ArgName("sounds")->Arg(1)->Arg(16)->Arg(64)->UseManualTime();

} // namespace

BENCHMARK_MAIN();
