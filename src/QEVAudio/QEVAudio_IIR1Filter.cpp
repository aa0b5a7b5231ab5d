/*
 * Derives the coefficients of a first-order filter from an amount, then runs it sample by sample,
 * with its state carried over from block to block.
 */
#include "QEVAudio/QEVAudio_IIR1Filter.h"

#include <algorithm>

namespace QevHQ::Dsp {

IIR1Filter::IIR1Filter(FilterMode mode, float amount) {
    const float x = std::max(0.0f, std::min(1.0f, amount));
    switch (mode) {
        case FilterMode::Off:
            break;
        case FilterMode::LowPass: {
            const float pole = 1.0f - (1.0f - x) * (1.0f - x);
            // Keeps the gain at 0 Hz at 1: an amount of 0.5 gives a pole of 0.75 and b0 of 1/7.
            b0_ = (1.0f - pole) / (1.0f + pole);
            b1_ = pole * b0_;
            a1_ = -pole;
            break;
        }
        case FilterMode::HighPass:
            b0_ = (2.0f - x * x) / 2.0f;
            b1_ = -b0_;
            a1_ = x * x - 1.0f;
            break;
        case FilterMode::AllPass:
            b0_ = a1_ = (1.0f - x) / (1.0f + x);
            b1_ = 1.0f;
            break;
    }
}

void IIR1Filter::processBuffer(const float* in, float* out, int n) {
    for (int i = 0; i < n; ++i) {
        // Read before out is written, so both may be the same buffer.
        const float input = in[i];
        previousOut_ = b0_ * input + b1_ * previousIn_ - a1_ * previousOut_;
        previousIn_ = input;
        out[i] = previousOut_;
    }
}

} // namespace QevHQ::Dsp
