/*
 * Turns measured impulse responses into log-magnitude spectra on rings of equal elevation, and
 * interpolates between them on request. The constructor does all the preparation: it transforms
 * the responses, takes out their mean power and fades the lows towards zero, which stands for the
 * mean level only once that power is gone. A request first blends neighbouring azimuths at the
 * file's own bins, then resamples the result to the caller's frequencies.
 */
#include "MeasuredHRTF.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>
#include <string>

#include "QEVAudio/signal/Fft.h"
#include "SofaFile.h"

namespace {

constexpr int kFftLength = 1024;
constexpr int kBins = kFftLength / 2 + 1;
constexpr int kLowestElevation = -40;

// In Hz: where the loudspeaker begins to play, and where the recorder's filter begins to cut.
constexpr float kSilentUpTo = 150.0f;
constexpr float kMeasuredFrom = 300.0f;
constexpr float kMeasuredUpTo = 20000.0f;

MeasuredHRTF::Spectrum logMagnitudes(QevHQ::Fft& fft, const float* response, size_t length) {
    QevHQ::Samples bins(kFftLength);
    std::copy_n(response, length, bins.begin());
    fft.forwardOrdered(bins.data(), bins.data());
    MeasuredHRTF::Spectrum spectrum(kBins);
    // The transform packs two real values in front: 0 Hz, then half the sampling rate. Pairs of
    // real and imaginary parts follow.
    spectrum.front() = std::fabs(bins[0]);
    spectrum.back() = std::fabs(bins[1]);
    for (int k = 1; k < kBins - 1; ++k) spectrum[k] = std::hypot(bins[2 * k], bins[2 * k + 1]);
    // The floor keeps the logarithm of an empty bin finite, at about -11.5.
    for (float& value : spectrum) value = std::log(std::max(value, 1e-5f));
    return spectrum;
}

/// a at x = 0, b at x = 1
MeasuredHRTF::Spectrum mix(const MeasuredHRTF::Spectrum& a, const MeasuredHRTF::Spectrum& b,
                           float x) {
    MeasuredHRTF::Spectrum mixed(a.size());
    for (size_t k = 0; k < a.size(); ++k) mixed[k] = a[k] + x * (b[k] - a[k]);
    return mixed;
}

} // namespace

MeasuredHRTF::MeasuredHRTF(const char* path) {
    const SofaFile file = loadSofaFile(path);
    hertzPerBin_ = file->DataSamplingRate.values[0] / kFftLength;
    const size_t length = std::min(file->N, unsigned(kFftLength));
    QevHQ::Fft fft(QevHQ::Fft::Real, kFftLength);
    for (size_t i = 0; i < file->M; ++i) {
        const float elevation = file->SourcePosition.values[i * file->C + 1];
        const float* const leftEar = file->DataIR.values + i * file->R * file->N;
        rings_[int(std::lround(elevation))].push_back(logMagnitudes(fft, leftEar, length));
    }

    // The map is sorted, so its first key is the lowest elevation. From -40 to 90 in steps of 10
    // there are 14 rings.
    if (rings_.size() != 14 || rings_.begin()->first != kLowestElevation) {
        throw std::runtime_error(std::string("Unexpected directions in ") + path);
    }
    divideByMeanPower();
    flattenLows();
}

void MeasuredHRTF::divideByMeanPower() {
    std::vector<double> power(kBins);
    double sphere = 0.0;
    for (const auto& [elevation, ring] : rings_) {
        sphere += ringArea(elevation);
        for (const Spectrum& spectrum : ring) {
            // A ring's area is split among its spectra, so that closely measured rings don't
            // outweigh others.
            const double area = ringArea(elevation) / double(ring.size());
            for (int k = 0; k < kBins; ++k) power[k] += area * std::exp(2.0 * spectrum[k]);
        }
    }
    for (auto& [elevation, ring] : rings_) {
        for (Spectrum& spectrum : ring) {
            // Dividing by the summed area, not by 4π, gives the mean over the measured part only.
            // Half the logarithm of a power is that of a magnitude.
            for (int k = 0; k < kBins; ++k) spectrum[k] -= float(std::log(power[k] / sphere) / 2.0);
        }
    }
}

void MeasuredHRTF::flattenLows() {
    for (auto& [elevation, ring] : rings_) {
        for (Spectrum& spectrum : ring) {
            for (int k = 0; k < kBins; ++k) {
                const float hertz = float(k) * hertzPerBin_;
                // Scaling a logarithm towards 0 brings the gain towards 1: at 225 Hz the share is
                // 0.5, and half the deviation is left.
                const float share = (hertz - kSilentUpTo) / (kMeasuredFrom - kSilentUpTo);
                spectrum[k] *= std::clamp(share, 0.0f, 1.0f);
            }
        }
    }
}

MeasuredHRTF::Spectrum MeasuredHRTF::spectrum(float azimuth, int elevation, float hertzPerBin,
                                              int bins) const {
    const Spectrum measured = onRing(azimuth, elevation);
    Spectrum result(bins);
    for (int k = 0; k < bins; ++k) {
        // Higher frequencies repeat the value at kMeasuredUpTo. In a file at 44100 Hz, that is
        // place 464.4, between bins 464 and 465.
        const float place = std::min(float(k) * hertzPerBin, kMeasuredUpTo) / hertzPerBin_;
        const int i = int(place);
        result[k] = std::lerp(measured[i], measured[i + 1], place - float(i));
    }
    return result;
}

MeasuredHRTF::Spectrum MeasuredHRTF::onRing(float azimuth, int elevation) const {
    if (elevation < kLowestElevation) {
        // Nothing was measured there. Towards the pole, all azimuths approach their mean.
        const Ring& lowest = rings_.at(kLowestElevation);
        Spectrum mean(kBins);
        // A running mean: the first step replaces the zeros, and step i moves the mean by 1 / (i +
        // 1) of the difference.
        for (size_t i = 0; i < lowest.size(); ++i) mean = mix(mean, lowest[i], 1.0f / float(i + 1));
        // 0 on the lowest ring and 1 at the pole, where azimuth no longer matters; -60 gives 0.4.
        const float towardsPole =
            float(elevation - kLowestElevation) / float(-90 - kLowestElevation);
        return mix(onRing(azimuth, kLowestElevation), mean, towardsPole);
    }
    const Ring& ring = rings_.at(elevation);
    // Rings run to the left, azimuth to the right: 90 becomes 270, which is place 54 on a ring of
    // 72.
    const float toTheLeft = std::fmod(360.0f - azimuth, 360.0f);
    const float place = toTheLeft / 360.0f * float(ring.size());
    const size_t i = size_t(place);
    // The remainders close the ring, so that its last spectrum blends into its first.
    return mix(ring[i % ring.size()], ring[(i + 1) % ring.size()], place - float(i));
}

double ringArea(int elevation) {
    const auto height = [](int degrees) {
        return std::sin(std::clamp(degrees, -90, 90) * std::numbers::pi / 180.0);
    };
    // Between two heights, a unit sphere has an area of 2π times their difference. Clamping turns
    // the rings at the poles into caps, so those from -90 to 90 add up to 4π.
    return 2.0 * std::numbers::pi * (height(elevation + 5) - height(elevation - 5));
}
