/*
 * Correlates the envelopes of the filters by way of their spectra. In each sample the first
 * channel is the reference, the correlation's peak gives the lag of each other one, and the lags
 * are then shifted so that none is negative. The envelopes lie in rows of the object, so its
 * measurements must not overlap.
 */
#include "hrtf/DelayMeter.h"

#include <algorithm>

namespace qeva {

DelayMeter::DelayMeter(const HRTF& set) : set_(set), fft_(int(2 * set.fftSize())) {
    // Rows begin where transforms need it for short filters too.
    envelopes_.resize(2, std::max<size_t>(2 * set.fftSize(), 4));
}

void DelayMeter::measure(const HRTF::Shell& shell, HRTF::Rows& delays,
                         HRTF::ThreadLocalData& scratch) {
    if (set_.channelCount() == 0) return;
    std::fill_n(delays.row(0), shell.sampleCount, 0.0f);
    if (set_.channelCount() == 1) return;

    for (size_t sample = 0; sample < shell.sampleCount; ++sample) {
        findEnvelope(shell.filter(0, sample), envelopes_.row(0), scratch);
        float earliest = 0.0f;
        for (size_t channel = 1; channel < set_.channelCount(); ++channel) {
            findEnvelope(shell.filter(channel, sample), envelopes_.row(1), scratch);
            const float lag = findLag(envelopes_.row(0), envelopes_.row(1));
            delays.row(channel)[sample] = lag;
            earliest = std::min(earliest, lag);
        }
        // With a lag of −3 for the second of two channels, the delays become 3 and 0.
        for (size_t channel = 0; channel < set_.channelCount(); ++channel)
            delays.row(channel)[sample] -= earliest;
    }
}

void DelayMeter::findEnvelope(const float* filter, float* row, HRTF::ThreadLocalData& scratch) {
    set_.convertFilter(set_.domain(), HRTF::Domain::Time, HRTF::Phase::Minimum, filter, row,
                       scratch);
    set_.hilbertEnvelope(row, row, scratch);
    // The zeros keep shifted envelopes from wrapping around onto each other's ends.
    std::fill(row + set_.length(), row + 2 * set_.fftSize(), 0.0f);
    fft_.setup.forward(row, row);
}

float DelayMeter::findLag(const float* reference, float* envelope) {
    const size_t size = 2 * set_.fftSize();
    // The first two values are real and stand alone; the others are complex pairs, multiplied by
    // the conjugate of the reference.
    envelope[0] *= reference[0];
    envelope[1] *= reference[1];
    for (size_t i = 2; i < size; i += 2) {
        const float re = envelope[i], im = envelope[i + 1];
        envelope[i] = re * reference[i] + im * reference[i + 1];
        envelope[i + 1] = im * reference[i] - re * reference[i + 1];
    }
    fft_.setup.inverse(envelope, envelope);

    // Silent filters match nowhere. The upper half holds the shifts to earlier times.
    const float* peak = std::max_element(envelope, envelope + size);
    if (!(*peak > 0.0f)) return 0.0f;
    const size_t shift = peak - envelope;
    // In a row of 512, a peak at 509 is a shift of −3.
    return shift < size / 2 ? float(shift) : float(shift) - float(size);
}

} // namespace qeva
