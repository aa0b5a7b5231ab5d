#pragma once

#include "math/FFTPlan.h"
#include "math/SIMDArray.h"

namespace qeva::math {

/// The Fourier transform of N real values, in either direction and unscaled: there and back is N
/// times the signal.
///
/// A spectrum takes as much room as its signal: Re 0, Re N/2, then Re k, Im k for k = 1 … N/2 − 1.
///
/// Arrays begin at a 16-byte boundary. Output and input may be the same array; otherwise the input
/// is kept. `work` is as large as either and overlaps neither. Without it a transform takes that
/// room from the stack up to 64 KiB, and from the allocation hooks beyond. So the audio thread must
/// bring its own for more than 16,384 floats, or 1,365 elements of 12 bands.
template <typename T>
struct FFTRealBase;

template <>
struct FFTRealBase<float> {
    class Setup : public FFTPlan {
    public:
        /// Makes the tables for a length, unless they are there already. Takes 1, 2, 4, 8, 16 and
        /// the multiples of 32 without other primes than 2, 3 and 5, if they have no more than 13
        /// factors, as all up to 3 million do. Any other length fails and leaves this unbuilt.
        bool build(int length);

        /// Without `ordered`, a spectrum is what the lanes hold: pairs of vectors, four real parts
        /// and four imaginary parts. The first pair begins with Re 0 and Re N/2, all else is one
        /// bin to a lane, in an order that stays with the transforms. Lengths below 32 are always
        /// ordered.
        void forward(const float* samples, float* spectrum, Vector4* work = nullptr,
                     bool ordered = true) const;
        void inverse(const float* spectrum, float* samples, Vector4* work = nullptr,
                     bool ordered = true) const;
    };
};

/// The signals of 4, 8 or 12 bands at once, forward only. An element holds one value of every band.
template <size_t B>
struct FFTRealBase<SIMDArray<float, B, 4>> {
    using Element = SIMDArray<float, B, 4>;

    class Setup : public FFTPlan {
    public:
        /// As above, but takes the even lengths without other primes than 2, 3 and 5.
        bool build(int length);

        void forward(const Element* samples, Element* spectrum, Element* work = nullptr) const;
    };
};

/// A real transform made for one length; unbuilt if that can't be had.
template <typename T>
struct FFTReal {
    explicit FFTReal(int length) { setup.build(length); }

    typename FFTRealBase<T>::Setup setup;
};

} // namespace qeva::math
