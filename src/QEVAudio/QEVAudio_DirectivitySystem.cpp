/*
 * Turns a table of a talker's levels by angle and octave into two results: short filters that
 * colour a pair of HRIRs, and gains for four broad bands. Setup designs everything once at the
 * table's angles and keeps the filters as spectra, so a later query only blends the two rows
 * around its angle. The filters are relative to the sound on axis, the band gains to the mean over
 * the angles, so one can't stand in for the other.
 */
#include "QEVAudio/QEVAudio_DirectivitySystem.h"

#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/MinimumPhase.h"

#include <algorithm>
#include <cmath>

namespace QevHQ {

namespace {

constexpr int kBands = 8;
constexpr int kTaps = 128;
constexpr float kDegreesPerRow = 15.0f;

/// A talker's levels in dB in the octave bands from 125 Hz to 16 kHz, on axis and at every further
/// 15 degrees.
constexpr float kDirectivityResponse[][kBands] = {
    {50.2f, 56.0f, 57.4f, 55.0f, 51.2f, 46.3f, 46.4f, 38.0f},
    {51.0f, 56.7f, 58.0f, 54.8f, 50.2f, 44.6f, 45.4f, 37.9f},
    {50.1f, 55.8f, 57.5f, 54.3f, 51.1f, 45.6f, 44.7f, 37.5f},
    {49.8f, 55.5f, 57.4f, 53.6f, 50.4f, 44.7f, 43.3f, 35.7f},
    {49.6f, 55.2f, 57.3f, 53.5f, 48.7f, 42.4f, 40.6f, 33.6f},
    {49.1f, 54.4f, 56.7f, 53.6f, 46.5f, 41.0f, 39.4f, 32.9f},
    {48.6f, 53.7f, 55.8f, 53.4f, 44.2f, 40.0f, 37.7f, 30.8f},
    {48.1f, 52.9f, 54.6f, 52.5f, 43.6f, 37.3f, 34.9f, 27.9f},
    {47.5f, 52.1f, 53.0f, 50.4f, 43.3f, 33.6f, 31.4f, 23.8f},
    {47.1f, 51.5f, 51.9f, 48.0f, 41.9f, 31.8f, 28.6f, 20.2f},
    {46.7f, 51.1f, 51.4f, 47.1f, 38.2f, 29.6f, 24.9f, 16.3f},
    {46.6f, 51.0f, 51.4f, 48.1f, 36.2f, 25.3f, 21.4f, 14.5f},
    {46.6f, 50.9f, 51.5f, 48.7f, 38.1f, 27.4f, 20.1f, 11.3f},
};

float fromDecibels(float level) { return std::pow(10.0f, level / 20.0f); }

/// The magnitudes of bins 0 to kTaps ÷ 2 relative to those on axis, with 125 Hz at 1.
std::array<float, kTaps / 2 + 1> magnitudes(const float* levels, int sampleRate) {
    float relative[kBands];
    for (int band = 0; band < kBands; ++band) {
        relative[band] =
            levels[band] - kDirectivityResponse[0][band] - (levels[0] - kDirectivityResponse[0][0]);
    }
    std::array<float, kTaps / 2 + 1> result;
    result[0] = 1.0f;
    for (int k = 1; k <= kTaps / 2; ++k) {
        // At 16000 Hz bin 1 lies at 125 Hz, octave 0; a lower rate would start below the first
        // band. At 48000 Hz it lies at 375 Hz, octave 1.58, a bit over halfway from band 1 to band
        // 2.
        const float octave = std::log2(float(k) * (float(sampleRate) / kTaps) / 125.0f);
        // Above 16 kHz the line through the last two bands goes on.
        const int band = std::min(int(octave), kBands - 2);
        const float level =
            relative[band] + (octave - float(band)) * (relative[band + 1] - relative[band]);
        // Caps bands that fall off less than 125 Hz does: at 60 degrees 500 Hz drops by 0.1 dB and
        // 125 Hz by 0.6, so the +0.5 dB left over becomes 1.
        result[k] = std::min(1.0f, fromDecibels(level));
    }
    return result;
}

/// Where an angle lies in the table: between a row and the next.
struct Row {
    explicit Row(float angle) {
        const float position = std::min(180.0f, std::fabs(angle)) / kDegreesPerRow;
        // 180 degrees gives position 12, the last row; index stops at 11 with weight 1, so that
        // index + 1 exists. An angle of -100 takes a third of row 6 and two thirds of row 7.
        index = std::min(int(position), int(std::size(kDirectivityResponse)) - 2);
        weightOfNext = position - float(index);
    }

    int index;
    float weightOfNext;
};

} // namespace

void DirectivitySystem::initialize(int sampleRate) {
    static_assert(std::size(kDirectivityResponse) == kAngles);
    fft_ = Fft(Fft::Real, 2 * kTaps);
    for (Samples* buffer : {&filter_, &signal_, &product_}) buffer->resize(2 * kTaps);

    MinimumPhaseDesigner designer(kTaps);
    for (int row = 0; row < kAngles; ++row) {
        const float* levels = kDirectivityResponse[row];
        Samples& filter = filters_[row];
        filter.assign(2 * kTaps, 0.0f);
        designer.design(magnitudes(levels, sampleRate).data(), filter.data(), kTaps);
        // Brings back the 125 Hz difference that magnitudes() took out, as one gain for the whole
        // filter: -3.6 dB or about 0.66 at 180 degrees.
        Dsp::ampMono(filter.data(), filter.data(), kTaps,
                     fromDecibels(levels[0] - kDirectivityResponse[0][0]));
        fft_.forward(filter.data(), filter.data());
    }

    for (int band = 0; band < 4; ++band) {
        const auto level = [band](int row) {
            const float* octaves = &kDirectivityResponse[row][2 * band];
            return (octaves[0] + octaves[1]) / 2.0f;
        };
        float mean = 0.0f;
        for (int row = 0; row < kAngles; ++row) mean += level(row) / kAngles;
        for (int row = 0; row < kAngles; ++row) {
            // The mean is taken in dB with equal weight for each row. For the lowest band it is
            // about 51.1 dB, so the front at 53.1 gets a gain near 1.26 and the back at 48.75 one
            // near 0.77.
            bandGains_[row][band] = fromDecibels(level(row) - mean);
        }
    }
}

void DirectivitySystem::applyDirectivityFilter(float angle, float* left, float* right, int n) {
    const Row row(angle);
    Dsp::blendMono(filters_[row.index].data(), filters_[row.index + 1].data(), filter_.data(),
                   2 * kTaps, 1.0f - row.weightOfNext, row.weightOfNext);
    for (float* response : {left, right}) {
        std::copy_n(response, n, signal_.begin());
        // Clears what the previous response left here. 128 samples through 128 taps make 255,
        // which fit into the 256 of the transform, so no tail wraps round onto the start.
        std::fill(signal_.begin() + n, signal_.end(), 0.0f);
        std::fill(product_.begin(), product_.end(), 0.0f);
        fft_.forward(signal_.data(), signal_.data());
        fft_.multiplyAdd(signal_.data(), filter_.data(), product_.data(), 1.0f / (2 * kTaps));
        fft_.inverse(product_.data(), product_.data());
        std::copy_n(product_.begin(), n, response);
    }
}

void DirectivitySystem::calculateDirectivityFactor(float angle, float* gains) const {
    const Row row(angle);
    Dsp::blendMono(bandGains_[row.index].data(), bandGains_[row.index + 1].data(), gains, 4,
                   1.0f - row.weightOfNext, row.weightOfNext);
}

} // namespace QevHQ
