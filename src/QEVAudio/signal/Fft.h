#pragma once

#include "QEVAudio/signal/Samples.h"

#include <memory>

struct PFFFT_Setup;

namespace QevHQ {

/// Fourier transforms of one length. Neither direction scales: there and back gives the signal
/// times the length. Every array is 16-byte aligned and may be both input and output.
///
/// A plan works for one thread at a time.
class Fft {
public:
    enum Kind {
        Real,   ///< A signal or spectrum is `length` floats.
        Complex ///< A signal or spectrum is `length` complex numbers.
    };

    /// Real lengths are multiples of 32, complex ones of 16, without prime factors above 5.
    static bool takesLength(Kind kind, int length);

    Fft() = default;
    /// The plan is empty (false) when the transform can't take the length.
    Fft(Kind kind, int length);

    explicit operator bool() const { return plan_ != nullptr; }
    int length() const { return length_; }

    /// Spectra in the transform's own order, the fastest: for multiplyAdd and inverse only.
    void forward(const float* signal, float* spectrum);
    void inverse(const float* spectrum, float* signal);

    /// sum += a × b × scale, bin by bin, for spectra in the transform's own order.
    void multiplyAdd(const float* a, const float* b, float* sum, float scale = 1.0f) const;

    /// Spectra as complex numbers by rising frequency. Those of real signals end below half the
    /// rate; the (real) value at half the rate stands in the imaginary part of the first.
    void forwardOrdered(const float* signal, float* spectrum);
    void inverseOrdered(const float* spectrum, float* signal);

    /// From one order to the other. These need two arrays.
    void order(const float* spectrum, float* ordered) const;
    void unorder(const float* ordered, float* spectrum) const;

private:
    struct Destroy {
        void operator()(PFFFT_Setup* plan) const;
    };

    std::unique_ptr<PFFFT_Setup, Destroy> plan_;
    int length_ = 0;
    Samples work_; // else the library works on the stack, which long transforms overrun
};

} // namespace QevHQ
