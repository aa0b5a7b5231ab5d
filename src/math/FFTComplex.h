#pragma once

#include "math/FFTPlan.h"

namespace qeva::math {

/// The Fourier transform of N complex values, in either direction and unscaled: there and back is N
/// times the values. Each value is a real and an imaginary float side by side.
///
/// What FFTRealBase says about arrays holds here too. They have 2N floats, so the audio thread must
/// bring its own `work` for more than 8,192 values.
template <typename T>
struct FFTComplexBase;

template <>
struct FFTComplexBase<float> {
    class Setup : public FFTPlan {
    public:
        /// Makes the tables for a length, unless they are there already. Takes 1, 2, 4, 8 and
        /// multiples of 16, with the same limits to their factors as for FFTRealBase.
        bool build(int length);

        /// Without `ordered`, a spectrum is what the lanes hold: pairs of vectors, four real parts
        /// and four imaginary parts. Lane l of pair p has bin 4(⌊p/4⌋ + (p mod 4) × N/16) + l.
        void forward(const float* values, float* spectrum, Vector4* work = nullptr,
                     bool ordered = true) const;
        void inverse(const float* spectrum, float* values, Vector4* work = nullptr,
                     bool ordered = true) const;
    };
};

} // namespace qeva::math
