/*
 * Times the decoding of interleaved ambisonic blocks to two ears against the bare transforms and
 * products behind it. compareToFloor runs decoder and floor in turns, so that a slow spell of the
 * machine touches both. It returns the decoder's seconds alone, from which the share of a core
 * follows.
 */
#include <cmath>

#include "Floor.h"
#include "QEVAudio/QEVAudio_HRTFContext.h"
#include "QEVAudio/ambisonics/AmbisonicStream.h"

using namespace QevHQ;

namespace {

constexpr int kSampleRate = 48000;
constexpr int kTaps = 256;

/// The least that decoding can cost while nobody moves: each channel's transform, a product for
/// either ear, and two transforms back, for windows that take in a whole block.
class DecodingFloor {
public:
    DecodingFloor(int channels, int frames)
        : channels_(channels), length_(frames + kTaps), fft_(Fft::Real, length_) {
        // Channels lie back to back, length_ apart: 16 channels with 1,024 frames take 16 * (1,024
        // + 256) = 20,480 samples.
        signals_.resize(channels * length_);
        spectra_ = filters_ = signals_;
        ear_.resize(length_);
    }

    void run() {
        for (int at = 0; at < channels_ * length_; at += length_) {
            fft_.forward(&signals_[at], &spectra_[at]);
        }
        for (int ear = 0; ear < 2; ++ear) {
            for (int at = 0; at < channels_ * length_; at += length_) {
                fft_.multiplyAdd(&spectra_[at], &filters_[at], ear_.data());
            }
            fft_.inverse(ear_.data(), ear_.data());
            // Makes the compiler take this ear's result as read, before the next ear overwrites
            // it.
            benchmark::ClobberMemory();
        }
    }

private:
    int channels_, length_;
    Fft fft_;
    Samples signals_, spectra_, filters_, ear_;
};

/// Arguments: the order, the block length, and whether the listener turns with every block.
void decodeBlock(benchmark::State& state) {
    const int order = int(state.range(0)), frames = int(state.range(1));
    const bool turning = state.range(2) != 0;
    HRTFContext context;
    context.dataSets.init(kSampleRate);
    AmbisonicStream stream(context, frames, order, QevHQ_AmbisonicFormat::AmbiX);
    const Samples input(stream.channels() * frames, 0.5f);
    Samples left(frames), right(frames);
    DecodingFloor floor(stream.channels(), frames);

    float angle = 0;
    const auto decode = [&] {
        if (turning) {
            // One radian per second whatever the block length: 256 frames turn the head by 256 /
            // 48,000 = 0.0053 radians.
            angle += float(frames) / kSampleRate;
            context.listener.setOrientation({}, {std::sin(angle), 0.1f, std::cos(angle)},
                                            {0, 1, 0});
        }
        stream.processInterleaved(input.data(), stream.channels(), left.data(), right.data(),
                                  frames);
    };
    const double decoding = compareToFloor(state, decode, [&] { floor.run(); });
    const double blocks = double(state.iterations());
    // Decoding time over the duration of the sound decoded. 1,000 blocks of 256 frames last 5.33
    // s, so 0.0533 s of work reads as 1 %.
    state.counters["% of a core"] = 100 * decoding / (blocks * frames / kSampleRate);
}

BENCHMARK(decodeBlock)
    ->ArgNames({"order", "frames", "turning"})
    ->ArgsProduct({{1, 3}, {256, 1024}, {0, 1}})
    ->UseManualTime();

} // namespace

BENCHMARK_MAIN();
