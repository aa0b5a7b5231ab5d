#pragma once

#include <benchmark/benchmark.h>

#include "QEVAudio/signal/Fft.h"

/// The least that a voice can cost: nothing but its transforms and products of 256 points.
///
/// Each 128 samples take one transform, and for both ears a product and a transform back; these
/// twice while filters blend. A new response takes two transforms.
class ConvolutionFloor {
public:
    static constexpr int kBlendLength = 256;

    void run(int frames, bool moving) {
        if (moving) {
            for (int ear = 0; ear < 2; ++ear) fft_.forward(signal_.data(), filter_.data());
        }
        for (int done = 0; done < frames; done += 128) {
            fft_.forward(signal_.data(), spectrum_.data());
            const int results = moving && done < kBlendLength ? 4 : 2;
            for (int i = 0; i < results; ++i) {
                fft_.multiplyAdd(spectrum_.data(), filter_.data(), result_.data(), 0.0f);
                fft_.inverse(result_.data(), result_.data());
            }
        }
        benchmark::DoNotOptimize(result_.data());
        benchmark::ClobberMemory();
    }

private:
    QevHQ::Fft fft_{QevHQ::Fft::Real, 256};
    QevHQ::Samples signal_ = QevHQ::Samples(256);
    QevHQ::Samples spectrum_ = signal_, filter_ = signal_, result_ = signal_;
};
