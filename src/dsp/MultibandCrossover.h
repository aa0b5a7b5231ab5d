#pragma once

#include "dsp/FrequencyBands.h"
#include "math/SIMDArray.h"

namespace qeva {

template <typename T, size_t Bands, size_t Lanes = 4>
class MultibandCrossover;

/// Splits a signal into 4, 8 or 12 frequency bands, one in each SIMD lane. Neighbouring bands meet
/// at −6 dB in fourth-order Linkwitz-Riley slopes.
template <size_t Bands>
class MultibandCrossover<float, Bands, 4> {
public:
    using BandVector = math::SIMDArray<float, Bands, 4>;

    /// What the filters remember of one stream; a new one has heard silence.
    class State {
        friend MultibandCrossover;
        struct Signal {
            BandVector last, beforeLast;
        };
        /// The input, then what each filter made of it.
        Signal signals[2 * (Bands - 1) + 1];
    };

    /// Bands beyond those of the layout repeat its last edge. A running State carries on.
    void setBands(const FrequencyBands& bands, float sampleRate);

    /// Writes one band vector for each input sample.
    void split(const float* input, size_t frames, State& state, BandVector* output) const;

private:
    /// A second-order Butterworth filter at one edge, low-pass in the lanes of the bands below it
    /// and high-pass in those above: b0, b1, b0 over 1, a1, a2. Only the numerators differ.
    struct Section {
        BandVector b0, b1;
        math::SIMDScalar<float, 4> a1, a2;
    };

    Section sections_[Bands - 1];
};

extern template class MultibandCrossover<float, 4, 4>;
extern template class MultibandCrossover<float, 8, 4>;
extern template class MultibandCrossover<float, 12, 4>;

} // namespace qeva
