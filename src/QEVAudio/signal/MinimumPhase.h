#pragma once

#include "QEVAudio/signal/Fft.h"

namespace QevHQ {

/// Designs minimum-phase filters, which have given magnitudes and pass the sound on as early as
/// these allow.
///
/// The phase of such a filter is the Hilbert transform of its log magnitude. It is found by folding
/// the real cepstrum to positive times.
class MinimumPhaseDesigner {
public:
    MinimumPhaseDesigner() = default;
    /// For spectra of `length` bins; empty (false) when a complex transform can't take the length.
    explicit MinimumPhaseDesigner(int length);

    explicit operator bool() const { return bool(fft_); }
    int length() const { return fft_.length(); }

    /// Reads the linear magnitudes of bins 0 to length ÷ 2 and writes the filter's first `taps`
    /// samples, with zeros after the first `length`. Allocates nothing.
    void design(const float* magnitudes, float* filter, int taps);

private:
    Fft fft_;
    ComplexSamples work_;
};

/// The real parts become ln |magnitude|, finite for 0 too; the imaginary parts stay.
void absLog(const float* magnitudes, complex* spectrum, int n);

/// Makes the n bins of a real signal's spectrum, n even, from the magnitudes of bins 0 to n ÷ 2 and
/// their phases, which are the imaginary parts times `phaseScale`. The bins above mirror them.
void magPhaseToComplexInPlace(complex* spectrum, const float* magnitudes, float phaseScale, int n);

} // namespace QevHQ
