#include "ir/DirectPressure.h"

#include <span>

#include "dsp/BandsAndOrder.h"
#include "dsp/MultibandIIRFilter.h"
#include "ir/ChannelSpectrum.h"
#include "scene/InternalHRTF.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

using math::Vector4;

/// From the head to the source, in the head's frame and in metres.
HRTF::Direction sourceSeenFromHead(const DirectIR& direct,
                                   const math::AffineTransform::Basis& axes) {
    const Vector4 source =
        direct.minDistance > 0.0f ? direct.direction * direct.minDistance : Vector4(0, 0, -1);
    return {dot3(source, axes.x), dot3(source, axes.y), dot3(source, axes.z)};
}

/// Leaves the taps for the source's direction in the thread's `hrtfTaps`: `length` for each ear,
/// with the ear's delay. False when the set has none for it.
bool interpolateEars(const PressureIRRequest& request, size_t length, IRThreadData& thread) {
    const HRTF& set = request.head.hrtf->filters;
    thread.scratch.resize(set.channelCount() * length);
    thread.hrtfTaps.resize(set.channelCount());
    thread.hrtfDelays.resize(set.channelCount());
    for (size_t c = 0; c < set.channelCount(); ++c)
        thread.hrtfTaps[c] = thread.scratch.data() + c * length;

    const size_t tapCount =
        set.interpolate(HRTF::Domain::Time, HRTF::Phase::Minimum, HRTF::Interpolation::Blend,
                        sourceSeenFromHead(request.pair.asyncDirectIR, request.head.axes),
                        thread.hrtfTaps.data(), thread.hrtfDelays.data(), &thread.hrtfThreadData);
    if (tapCount == 0) return false;

    for (size_t ear = 0; ear < earCount; ++ear) {
        float* const taps = thread.hrtfTaps[ear];
        std::fill(taps + tapCount, taps + length, 0.0f);
        if (set.hasDelays()) HRTF::delayTaps(taps, length, thread.hrtfDelays[ear]);
    }
    return true;
}

template <size_t B>
class DirectBuilder {
public:
    using Bands = BandValues<B>;

    /// The harmonics are means, for each band.
    DirectBuilder(const PressureIRRequest& request, const Bands& energy,
                  std::span<const Bands> harmonics, size_t start, IRThreadData& thread)
        : request_(request),
          length_(directPressureLength(request.pair.format)),
          energy_(energy),
          harmonics_(harmonics),
          start_(start),
          thread_(thread) {}

    void build() {
        if (!request_.isBinaural())
            addToHarmonics();
        else if (request_.pair.asyncDirectIR.directionValid &&
                 interpolateEars(request_, length_, thread_))
            addInterpolatedEars();
        else
            addHarmonicsToEars();
    }

private:
    using Shelves = MultibandIIRFilter<float, B>;

    /// The same pulse in all channels, each with the mean of its harmonic over the bands that
    /// sound.
    void addToHarmonics() {
        const Bands isHeard = Bands::combine(
            [](Vector4 energy) { return Vector4(1.0f) & (energy >= silentEnergy); }, energy_);
        const float heardCount = sum(isHeard);
        if (heardCount == 0.0f) return;

        thread_.scratch.resize(length_);
        float* const pulse = thread_.scratch.data();
        designShelves().getIR(pulse, length_);
        for (size_t k = 0; k < std::min(harmonics_.size(), request_.channelCount); ++k) {
            const float weight = sum(harmonics_[k] * isHeard) / heardCount;
            float* const channel = output(k);
            for (size_t i = 0; i < length_; ++i) channel[i] += weight * pulse[i];
        }
    }

    void addInterpolatedEars() {
        const Shelves shelves = designShelves();
        for (size_t ear = 0; ear < earCount; ++ear) {
            typename Shelves::State state;
            const float* const taps = thread_.hrtfTaps[ear];
            float* const channel = output(ear);
            for (size_t i = 0; i < length_; ++i) channel[i] += shelves.process(taps[i], state);
        }
    }

    /// The harmonics stay in the scene's frame: it is the HRTF that has turned. The crossover has
    /// split it, so it needs no shelves.
    void addHarmonicsToEars() {
        constexpr size_t length = Crossover::fftSize;
        if (!(sum(energy_) > silentEnergy)) return;
        struct Scratch {
            ChannelSpectrum sum;
            ChannelSpectrum::Scratch inverse;
        };
        auto& [total, inverse] = thread_.scratchAs<Scratch>();
        const SHHRTF& hrtf = *request_.head.rotatedHRTF;

        for (size_t ear = 0; ear < earCount; ++ear) {
            std::fill_n(total.elements, length, Vector4());
            for (size_t k = 0; k < harmonics_.size(); ++k) {
                const Bands gain = sqrt(energy_) * harmonics_[k];
                const Bands* const filter =
                    reinterpret_cast<const Bands*>(hrtf.coefficients() + k * hrtf.planeSize()) +
                    ear * length;
                for (size_t e = 0; e < length; ++e)
                    total.elements[e] += ChannelSpectrum::fold<B>(filter[e] * gain);
            }
            total.addTo(output(ear), length, request_.crossover, inverse);
        }
    }

    /// A steep shelf reaches far into the bands beside it, so that one silent band would silence
    /// the others. No band is let fall more than 20 dB below a neighbour.
    Shelves designShelves() const {
        constexpr float steepestStep = 0.1f;
        Bands gains = sqrt(energy_);
        for (size_t b = 1; b < B; ++b) gains[b] = std::max(gains[b], steepestStep * gains[b - 1]);
        for (size_t b = B - 1; b-- > 0;) gains[b] = std::max(gains[b], steepestStep * gains[b + 1]);

        Shelves shelves;
        shelves.setGain(gains, request_.bands, request_.pair.format.sampleRate);
        return shelves;
    }

    float* output(size_t channel) { return thread_.irBuffer.channel(channel) + start_; }

    const PressureIRRequest& request_;
    const size_t length_;
    const Bands energy_;
    const std::span<const Bands> harmonics_;
    const size_t start_;
    IRThreadData& thread_;
};

} // namespace

size_t directPressureLength(const FatIRFormat& format) {
    // The more bands, the lower the lowest edge, and the longer it rings. The rest is below −70 dB.
    constexpr float secondsPerBand = 0.003f;
    const float ringing = secondsPerBand * float(format.bandCount) * format.sampleRate;
    return std::max(Crossover::fftSize, size_t(ringing));
}

void addDirectPressure(const PressureIRRequest& request, size_t start, IRThreadData& thread) {
    const DirectIR& direct = request.pair.asyncDirectIR;
    dispatchBandsAndOrder(direct.bandCount, direct.shOrder, [&]<size_t B, size_t L>() {
        const FatIRSample<B, L, true> total = direct.total<B, L>();
        DirectBuilder<B>(request, total.energy, total.harmonics.elements, start, thread).build();
    });
}

} // namespace qeva
