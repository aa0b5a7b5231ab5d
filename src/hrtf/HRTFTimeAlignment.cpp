#include <algorithm>
#include <cmath>
#include <numbers>

#include "hrtf/HRTF.h"

namespace qeva {

namespace {

/// Turns the phase of bins so that interaural time differences only matter where a listener hears
/// them. Low orders of harmonics can follow how phases of low frequencies turn with the direction.
/// Of high frequencies they can't, and would lose their level.
class DelayRemoval {
public:
    DelayRemoval(size_t fftSize, float sampleRate, float edge, float otherEdge) : size_(fftSize) {
        const auto [low, high] = std::minmax(edge, otherEdge);
        const auto cyclesPerSample = [=](float frequency) {
            const float cycles = frequency / sampleRate;
            return cycles > 0.0f ? std::min(cycles, 0.5f) : 0.0f;
        };
        low_ = cyclesPerSample(low);
        bandBegin_ = size_t(std::ceil(low_ * float(fftSize)));
        bandEnd_ = size_t(std::ceil(cyclesPerSample(high) * float(fftSize)));
        // Room for what moves ahead: one period of the lower edge.
        const float half = float(fftSize / 2);
        commonDelay_ = low > 0.0f ? std::min(sampleRate / low, half) : half;
    }

    /// Takes a filter's own delay, in samples, out of its spectrum: not at all below the band,
    /// wholly above it. Then delays it like all others.
    void apply(float delay, float* spectrum) const {
        for (size_t bin = 1; bin < size_ / 2; ++bin) {
            const float angle = advance(bin) * delay - frequency(bin) * commonDelay_;
            const float cosine = std::cos(angle), sine = std::sin(angle);
            float& re = spectrum[2 * bin];
            float& im = spectrum[2 * bin + 1];
            const float turned = cosine * re - sine * im;
            im = sine * re + cosine * im;
            re = turned;
        }
    }

private:
    static constexpr float turn = 2.0f * std::numbers::pi_v<float>;

    float frequency(size_t bin) const { return float(bin) / float(size_) * turn; }

    /// In radians for each sample of delay.
    float advance(size_t bin) const {
        if (bin < bandBegin_) return 0.0f;
        if (bin >= bandEnd_) return frequency(bin);
        // The phase that the delay leaves falls from that of the lower edge to 0.
        return frequency(bin) - turn * low_ * float(bandEnd_ - bin) / float(bandEnd_ - bandBegin_);
    }

    size_t size_;
    float low_;                  ///< the lower edge, in cycles per sample
    size_t bandBegin_, bandEnd_; ///< bins
    float commonDelay_;          ///< samples
};

} // namespace

bool HRTF::convertToSHTimeAligned(HRTF& output, const SHConversion& conversion,
                                  ThreadLocalData& scratch) const {
    if (domain_ != Domain::Spectrum) return false;
    HRTF magnitudes, aligned;
    if (!convertDomainInternal(magnitudes, Domain::Magnitude, Phase::Minimum, scratch) ||
        !magnitudes.convertDomainInternal(aligned, Domain::Spectrum, Phase::Minimum, scratch))
        return false;

    const DelayRemoval removal(fftSize_, sampleRate_, conversion.lowFrequency,
                               conversion.highFrequency);
    for (size_t i = 0; i < aligned.shellCount(); ++i) {
        const Rows& delays = magnitudes.shell(i).delays;
        Shell& shell = aligned.editShell(i);
        for (size_t channel = 0; channel < channelCount_; ++channel)
            for (size_t sample = 0; sample < shell.sampleCount; ++sample)
                removal.apply(delays.row(channel)[sample], shell.filter(channel, sample));
    }
    return aligned.convertToSHNaiveLeastSquares(output, conversion);
}

} // namespace qeva
