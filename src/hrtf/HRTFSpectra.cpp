#include <algorithm>
#include <cmath>
#include <limits>

#include "hrtf/HRTF.h"

namespace qeva {
namespace {

/// Readies the scratch for real transforms of n floats and returns room for one. They need the
/// alignment that it has; callers' arrays may begin anywhere.
float* beginTransform(HRTF::ThreadLocalData& scratch, size_t n) {
    scratch.realFFT.build(int(n));
    scratch.transformBuffer.resize(1, n);
    return scratch.transformBuffer.data();
}

/// The spectrum of n taps, of which only the first `length` are given.
float* transformTaps(const float* taps, size_t length, size_t n, HRTF::ThreadLocalData& scratch) {
    float* work = beginTransform(scratch, n);
    std::copy_n(taps, length, work);
    std::fill(work + length, work + n, 0.0f);
    scratch.realFFT.forward(work, work);
    return work;
}

/// Where a spectrum of n floats holds bin n / 2; a single float holds nothing but bin 0.
constexpr size_t topBin(size_t n) { return n > 1; }

// The steps below are for spectra of n floats. `out` may be `in`.

void takeMagnitudes(const float* in, float* out, size_t n) {
    const float bottom = std::fabs(in[0]), top = std::fabs(in[topBin(n)]);
    for (size_t k = 1; k < n / 2; ++k)
        out[k] = std::sqrt(in[2 * k] * in[2 * k] + in[2 * k + 1] * in[2 * k + 1]);
    out[0] = bottom;
    out[n / 2] = top;
}

void takePolarMagnitudes(const float* in, float* out, size_t n) {
    const float top = in[topBin(n)];
    out[0] = in[0];
    for (size_t k = 1; k < n / 2; ++k) out[k] = in[2 * k];
    out[n / 2] = top;
}

void toPolar(const float* in, float* out, size_t n) {
    out[0] = std::fabs(in[0]);
    out[topBin(n)] = std::fabs(in[topBin(n)]);
    for (size_t i = 2; i < n; i += 2) {
        const float re = in[i], im = in[i + 1];
        out[i] = std::sqrt(re * re + im * im);
        out[i + 1] = std::atan2(im, re);
    }
}

void fromPolar(const float* in, float* out, size_t n) {
    out[0] = in[0];
    out[topBin(n)] = in[topBin(n)];
    for (size_t i = 2; i < n; i += 2) {
        const float magnitude = in[i], phase = in[i + 1];
        out[i] = magnitude * std::cos(phase);
        out[i + 1] = magnitude * std::sin(phase);
    }
}

void takeLogarithms(float* magnitudes, size_t count) {
    for (size_t k = 0; k < count; ++k) magnitudes[k] = std::log10(magnitudes[k]);
}

void takePowers(const float* logarithms, float* magnitudes, size_t count) {
    // Sums over harmonics can be far louder than any filter.
    for (size_t k = 0; k < count; ++k)
        magnitudes[k] = std::pow(10.0f, std::min(logarithms[k], HRTF::maxLogarithm));
}

/// The phases that let a filter with these magnitudes pass the sound on as early as possible. They
/// are the Hilbert transform of the log magnitude, found by folding the real cepstrum onto positive
/// times. Returns a spectrum with the phases for imaginary parts, or null if all is silent.
const float* findMinimumPhases(const float* magnitudes, size_t n, HRTF::ThreadLocalData& scratch) {
    // Bins without sound count as much as the quietest one: their logarithms would be infinite.
    float quietest = std::numeric_limits<float>::infinity();
    for (size_t k = 0; k <= n / 2; ++k)
        if (magnitudes[k] >= std::numeric_limits<float>::min())
            quietest = std::min(quietest, magnitudes[k]);
    if (std::isinf(quietest)) return nullptr;
    const auto logarithm = [&](size_t k) {
        return std::log(std::max(quietest, magnitudes[k])) / float(n);
    };

    float* work = beginTransform(scratch, n);
    work[0] = logarithm(0);
    work[topBin(n)] = logarithm(n / 2);
    for (size_t k = 1; k < n / 2; ++k) {
        work[2 * k] = logarithm(k);
        work[2 * k + 1] = 0.0f;
    }
    scratch.realFFT.inverse(work, work);
    // What is narrower than a bin, as the dip at 0 Hz of measured HRTFs, reaches across the middle
    // and would be heard as an echo there: the cepstrum fades out before.
    for (size_t i = 1; i < n / 2; ++i) work[i] *= std::min(2.0f, 4.0f - 8.0f * float(i) / float(n));
    std::fill(work + n / 2 + 1, work + n, 0.0f);
    scratch.realFFT.forward(work, work);
    return work;
}

} // namespace

void HRTF::timeToFrequencyComplex(const float* time, float* spectrum,
                                  ThreadLocalData& scratch) const {
    std::copy_n(transformTaps(time, length_, fftSize_, scratch), fftSize_, spectrum);
}

void HRTF::frequencyComplexToTime(const float* spectrum, float* time,
                                  ThreadLocalData& scratch) const {
    float* work = beginTransform(scratch, fftSize_);
    std::copy_n(spectrum, fftSize_, work);
    scratch.realFFT.inverse(work, work);
    const float scale = 1.0f / float(fftSize_);
    for (size_t i = 0; i < fftSize_; ++i) time[i] = work[i] * scale;
}

template <bool Logarithms>
void HRTF::frequencyMagnitudeToComplex(const float* magnitudes, float* spectrum, size_t n,
                                       Phase phase, ThreadLocalData& scratch) const {
    const size_t half = n / 2;
    if (Logarithms)
        takePowers(magnitudes, spectrum, half + 1);
    else if (magnitudes != spectrum)
        std::copy_n(magnitudes, half + 1, spectrum);

    // From the top down, no bin overwrites a magnitude that is still to be read.
    const float top = spectrum[half];
    if (phase == Phase::Linear) {
        for (size_t k = half; k-- > 1;) {
            spectrum[2 * k] = k % 2 ? -spectrum[k] : spectrum[k];
            spectrum[2 * k + 1] = 0.0f;
        }
        if (n > 1) spectrum[1] = half % 2 ? -top : top;
        return;
    }

    // Fits can leave magnitudes below 0.
    for (size_t k = 0; k <= half; ++k) spectrum[k] = std::max(0.0f, spectrum[k]);
    const float* phases = findMinimumPhases(spectrum, n, scratch);
    if (!phases) {
        std::fill_n(spectrum, n, 0.0f);
        return;
    }
    for (size_t k = half; k-- > 1;) {
        const float magnitude = spectrum[k], angle = phases[2 * k + 1];
        spectrum[2 * k] = magnitude * std::cos(angle);
        spectrum[2 * k + 1] = magnitude * std::sin(angle);
    }
    spectrum[topBin(n)] = std::max(0.0f, top);
}

template void HRTF::frequencyMagnitudeToComplex<false>(const float*, float*, size_t, Phase,
                                                       ThreadLocalData&) const;
template void HRTF::frequencyMagnitudeToComplex<true>(const float*, float*, size_t, Phase,
                                                      ThreadLocalData&) const;

void HRTF::hilbertEnvelope(const float* time, float* envelope, ThreadLocalData& scratch) const {
    // The Hilbert transform turns every bin back by a quarter of a circle.
    float* work = transformTaps(time, length_, fftSize_, scratch);
    work[0] = work[topBin(fftSize_)] = 0.0f;
    for (size_t i = 2; i < fftSize_; i += 2) {
        const float re = work[i];
        work[i] = work[i + 1];
        work[i + 1] = -re;
    }
    scratch.realFFT.inverse(work, work);

    const float scale = 1.0f / float(fftSize_);
    for (size_t i = 0; i < length_; ++i) {
        const float turned = work[i] * scale;
        envelope[i] = std::sqrt(time[i] * time[i] + turned * turned);
    }
}

void HRTF::convertFilter(Domain from, Domain to, Phase phase, const float* in, float* out,
                         ThreadLocalData& scratch) const {
    const size_t n = fftSize_;
    const size_t bins = n / 2 + 1;
    if (from == to) {
        if (in != out) std::copy_n(in, valuesPerFilter(to), out);
        return;
    }

    // Each domain has one way into a spectrum and one out of it. Magnitudes that are there already
    // are taken without the detour.
    const float* spectrum = out;
    switch (from) {
        case Domain::Time:
            timeToFrequencyComplex(in, out, scratch);
            break;
        case Domain::Spectrum:
            spectrum = in;
            break;
        case Domain::Magnitude:
            if (to == Domain::LogMagnitude) {
                if (in != out) std::copy_n(in, bins, out);
                return takeLogarithms(out, bins);
            }
            frequencyMagnitudeToComplex<false>(in, out, n, phase, scratch);
            break;
        case Domain::LogMagnitude:
            if (to == Domain::Magnitude) return takePowers(in, out, bins);
            frequencyMagnitudeToComplex<true>(in, out, n, phase, scratch);
            break;
        case Domain::Polar:
            if (hasDelays(to)) {
                takePolarMagnitudes(in, out, n);
                if (to == Domain::LogMagnitude) takeLogarithms(out, bins);
                return;
            }
            fromPolar(in, out, n);
            break;
    }
    switch (to) {
        case Domain::Time:
            return frequencyComplexToTime(spectrum, out, scratch);
        case Domain::Spectrum:
            return;
        case Domain::Magnitude:
            return takeMagnitudes(spectrum, out, n);
        case Domain::LogMagnitude:
            takeMagnitudes(spectrum, out, n);
            return takeLogarithms(out, bins);
        case Domain::Polar:
            return toPolar(spectrum, out, n);
    }
}

} // namespace qeva
