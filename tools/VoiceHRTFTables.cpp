// Writes the voice renderer's built-in HRTF and its resampling filter, a BuiltInHRTFs.
//
//   VoiceHRTFTables <measured HRTF, a SOFA file> <output>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <exception>
#include <memory>
#include <numbers>
#include <span>
#include <vector>

#include "HarmonicFit.h"
#include "MeasuredHRTF.h"
#include "QEVAudio/hrtf/BuiltInHRTFs.h"
#include "QEVAudio/hrtf/HeadModel.h"
#include "QEVAudio/signal/Direction.h"
#include "QEVAudio/signal/MinimumPhase.h"
#include "WriteTable.h"

namespace {

using namespace QevHQ;

constexpr double kPi = std::numbers::pi;
constexpr int kDesignLength = 2048;

struct Direction {
    float azimuth;
    int elevation;
    double area; ///< The share of the sphere that it stands for.

    Direction mirrored() const { return {-azimuth, elevation, area}; }
    bool isMiddle() const { return azimuth == 0.0f || azimuth == 180.0f; }
    QEV::Vector3<float> vector() const { return directionOf(azimuth, float(elevation)); }
};

/// Those of the built-in sets, in their order. Only the ones in the middle have no mirror image.
std::vector<Direction> rightHalfOfSphere() {
    std::vector<Direction> directions;
    int elevation = -90;
    for (const int count : AZIMUTH_COUNTS) {
        const int steps = std::max(1, count - 1);
        const double area = ringArea(elevation) / (count == 1 ? 1 : 2 * steps);
        for (int k = 0; k < count; ++k) {
            directions.push_back({180.0f * float(k) / float(steps), elevation, area});
        }
        elevation += 10;
    }
    return directions;
}

/// Designs HRIRs of the left ear at one sample rate.
class EarDesigner {
public:
    EarDesigner(const MeasuredHRTF& hrtf, int sampleRate)
        : hrtf_(hrtf), hertzPerBin_(float(sampleRate) / kDesignLength) {}

    /// Without delay; kDesignLength samples.
    Samples response(const Direction& direction) {
        Samples result(kDesignLength);
        designer_.design(magnitudes(direction, kDesignLength).data(), result.data(), kDesignLength);
        return result;
    }

    /// Delays an HRIR as the head model does, for harmonics. From `heldFrom` hertz on, the phase
    /// stays: one that goes on to turn with the direction, ever faster, is more than harmonics can
    /// follow.
    Samples delayed(const Samples& response, float wayToEar, double heldFrom) {
        ComplexSamples bins(kDesignLength / 2);
        float* const data = reinterpret_cast<float*>(bins.data());
        fft_.forwardOrdered(response.data(), data);
        // The first imaginary part is the value at half the rate, which is real.
        bins[0].imag(bins[0].imag() * delay(kDesignLength / 2, wayToEar, heldFrom).real());
        for (int k = 1; k < kDesignLength / 2; ++k) bins[k] *= delay(k, wayToEar, heldFrom);

        Samples result(kDesignLength);
        fft_.inverseOrdered(data, result.data());
        for (float& sample : result) sample /= kDesignLength;
        return result;
    }

    /// At `length` evenly spaced frequencies. Those above half the rate mirror the others.
    std::vector<float> magnitudes(const Direction& direction, int length) const {
        const float hertzPerStep = hertzPerBin_ * float(kDesignLength / length);
        std::vector<float> result =
            hrtf_.spectrum(direction.azimuth, direction.elevation, hertzPerStep, length / 2 + 1);
        for (float& value : result) value = std::exp(value);
        result.resize(length);
        for (int k = 1; k < length / 2; ++k) result[length - k] = result[k];
        return result;
    }

private:
    complex delay(int bin, float wayToEar, double heldFrom) const {
        constexpr double radius = SnowmanConfig().headRadius / kSoundSpeed; // in seconds
        const double hertz = bin * hertzPerBin_;
        const double path = kPi / 2.0 * hertz + wayToEar * std::min(hertz, heldFrom);
        return complex(std::polar(1.0, -2.0 * kPi * radius * path));
    }

    const MeasuredHRTF& hrtf_;
    float hertzPerBin_;
    MinimumPhaseDesigner designer_{kDesignLength};
    Fft fft_{Fft::Real, kDesignLength};
};

/// Cuts an HRIR and lets its end fade out.
template <size_t Length>
void cut(const Samples& response, float (&taps)[Length]) {
    constexpr int fade = Length / 8;
    constexpr int whole = Length - fade;
    std::copy_n(response.begin(), Length, taps);
    for (int i = 0; i < fade; ++i) {
        taps[whole + i] *= float(0.5 + 0.5 * std::cos(kPi * (i + 0.5) / fade));
    }
}

/// The right ear's harmonics are those of the left one in a mirror.
template <size_t Channels, size_t Length>
void writeBothEars(const std::vector<std::vector<float>>& left,
                   float (&table)[2][Channels][Length]) {
    for (size_t channel = 0; channel < Channels; ++channel) {
        const size_t order = size_t(std::sqrt(double(channel)));
        const float mirror = channel < order * (order + 1) ? -1.0f : 1.0f;
        for (size_t i = 0; i < Length; ++i) {
            table[0][channel][i] = left[channel][i];
            table[1][channel][i] = left[channel][i] * mirror;
        }
    }
}

template <int HrirLength, int ShHrirLength>
void writeSet(const MeasuredHRTF& hrtf, int sampleRate,
              HRTFTables<HrirLength, ShHrirLength>& tables) {
    // The measured head is wider than that of the model. The delay from the front leaves room for
    // the ear that is reached first.
    const float radius = 0.081f / kSoundSpeed * float(sampleRate);
    constexpr int frontalDelay = 45;

    EarDesigner leftEar(hrtf, sampleRate);
    HarmonicFit responses(kBuiltInShOrder), magnitudes(kBuiltInShOrder), firstOrder(1);
    const std::vector<Direction> directions = rightHalfOfSphere();
    for (size_t i = 0; i < directions.size(); ++i) {
        for (const int ear : {0, 1}) {
            // The right ear hears what the left one hears from the other side.
            const Direction direction = ear == 0 ? directions[i] : directions[i].mirrored();
            const Samples response = leftEar.response(direction);
            const float way = wayToEar(-direction.vector().x);
            cut(response, tables.data[i][ear]);
            tables.delay[i][ear] = frontalDelay + int(std::lround(radius * way));

            if (ear == 1 && direction.isMiddle()) continue;
            const auto add = [&](HarmonicFit& fit, double heldFrom) {
                const Samples delayed = leftEar.delayed(response, way, heldFrom);
                fit.add(direction.vector(), direction.area, std::span(delayed).first(ShHrirLength));
            };
            add(responses, 1500.0); // above, the ears compare levels, not phases
            // Fields of first order would lose what lies ahead and behind from 700 Hz on.
            add(firstOrder, 700.0);
            magnitudes.add(direction.vector(), direction.area,
                           leftEar.magnitudes(direction, kBuiltInShMagnitudeLength));
        }
    }
    writeBothEars(responses.solve(), tables.shData);
    writeBothEars(firstOrder.solve(), tables.firstOrderData);
    writeBothEars(magnitudes.solve(), tables.shMagData);
}

/// A low-pass at 0.92 of half the lower rate, windowed after Kaiser.
void writePolyPhaseIR(PolyPhaseIR& filter) {
    constexpr double cutoff = double(PolyPhaseIR::kOut) / PolyPhaseIR::kIn;
    constexpr double beta = 10.0;
    constexpr double centre = (std::size(PolyPhaseIR().taps) - 1) / 2.0;
    for (size_t i = 0; i < std::size(filter.taps); ++i) {
        const double x = double(i) - centre; // never 0
        const double angle = kPi * cutoff * x / PolyPhaseIR::kOut;
        const double inWindow = std::sqrt(1.0 - x * x / (centre * centre));
        filter.taps[i] =
            float(cutoff * std::sin(angle) / angle * std::cyl_bessel_i(0.0, beta * inWindow) /
                  std::cyl_bessel_i(0.0, beta));
    }
}

} // namespace

int main(int argc, char** argv) try {
    if (argc != 3) {
        std::fprintf(stderr, "Usage: %s <measured HRTF.sofa> <output>\n", argv[0]);
        return 1;
    }
    const MeasuredHRTF hrtf(argv[1]);
    const auto tables = std::make_unique<BuiltInHRTFs>(); // all gaps are 0
    writeSet(hrtf, 48000, tables->DataSet48000);
    writeSet(hrtf, 16000, tables->DataSet16000);
    writePolyPhaseIR(tables->polyPhaseIR);

    writeTable(argv[2], *tables);
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
