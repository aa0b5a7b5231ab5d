/*
 * Computes each output as b0 × input + b1 × previous input − a1 × previous output. The constructor
 * derives the coefficients; the two previous values stay in the object between calls, so blocks
 * join seamlessly and each signal needs a filter of its own.
 */
#include "QEVAudio/signal/IIR1Filter.h"

#include <algorithm>

namespace QevHQ::Dsp {

IIR1Filter::IIR1Filter(FilterMode mode, float amount) {
    const float x = std::max(0.0f, std::min(1.0f, amount));
    switch (mode) {
        case FilterMode::Off:
            break;
        case FilterMode::LowPass: {
            // Amount 0.5 puts the pole at 0.75; b0 + b1 is then 0.25, as is 1 + a1, hence gain 1
            // at 0 Hz.
            const float pole = 1.0f - (1.0f - x) * (1.0f - x);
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
            // Amount 0 passes the input through, 1 delays it by one sample.
            b0_ = a1_ = (1.0f - x) / (1.0f + x);
            b1_ = 1.0f;
            break;
    }
}

void IIR1Filter::processBuffer(const float* in, float* out, int n) {
    IIR1Filter filter = *this; // `out` can't point to it, so its state stays in registers
    for (int i = 0; i < n; ++i) {
        const float input = in[i];
        const float fromInput = filter.b0_ * input + filter.b1_ * filter.previousIn_;
        filter.previousOut_ = fromInput - filter.a1_ * filter.previousOut_;
        filter.previousIn_ = input;
        out[i] = filter.previousOut_;
    }
    *this = filter;
}

} // namespace QevHQ::Dsp
