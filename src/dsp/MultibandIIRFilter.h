#pragma once

#include "dsp/FrequencyBands.h"
#include "math/SIMDArray.h"

namespace qeva {

/// Gives a sound a gain in each of 4, 8 or 12 frequency bands, as walls, air and directivity leave
/// it: a chain of second-order shelves, one at each edge between two bands.
///
/// Its phase follows that of `MultibandCrossover`, whatever the gains. So the sound doesn't cancel
/// in a cross-fade with one that was split, scaled and summed.
template <typename T, size_t Bands>
class MultibandIIRFilter {
public:
    /// What the shelves remember of one stream; a new one has heard silence.
    class State {
        friend MultibandIIRFilter;
        struct Signal {
            T last{}, beforeLast{};
        };
        /// The input, then what each shelf made of it.
        Signal signals[Bands];
    };

    /// Amplitude gains, lowest band first. An inner band stands out from both of its neighbours by
    /// at most a factor of 5; more is beyond a shelf's reach.
    void setGain(const math::SIMDArray<T, Bands, 4>& gains, const FrequencyBands& bands,
                 T sampleRate);

    T process(T sample, State& state) const {
        typename State::Signal* signal = state.signals;
        for (const Shelf& shelf : shelves_) {
            const typename State::Signal &x = signal[0], &y = signal[1];
            // The past is summed first: the next shelf then waits for one product and one sum.
            const T output = shelf.b0 * sample + ((shelf.b1 * x.last + shelf.b2 * x.beforeLast) -
                                                  (shelf.a1 * y.last + shelf.a2 * y.beforeLast));
            *signal = {sample, signal->last};
            ++signal;
            sample = output;
        }
        *signal = {sample, signal->last};
        return sample;
    }

    /// The first n samples of the impulse response.
    void getIR(T* output, size_t n) const;

private:
    struct Shelf {
        T b0, b1, b2, a1, a2;
    };

    Shelf shelves_[Bands - 1] = {};
};

extern template class MultibandIIRFilter<float, 4>;
extern template class MultibandIIRFilter<float, 8>;
extern template class MultibandIIRFilter<float, 12>;

} // namespace qeva
