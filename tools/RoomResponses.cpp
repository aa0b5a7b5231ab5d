// Writes the impulse responses of the built-in rooms, a BuiltInRoomResponses. They are synthesised.
//
//   RoomResponses <output>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <exception>
#include <memory>
#include <numbers>
#include <numeric>

#include "QEVAudio/reverb/BuiltInRoomResponses.h"
#include "QEVAudio/signal/Fft.h"
#include "QEVAudio/signal/HalfFloats.h"
#include "RoomArrivals.h"
#include "WriteTable.h"

namespace {

using namespace QevHQ;
using OladConv::kBlockSize;
using OladConv::kSpectrumSize;

constexpr int kSampleRate = 24000;
constexpr int kChannels = 4;
constexpr int kDesignLength = 1 << 18; // longer than any response

/// From 0 below `from` to 1 above `to`.
double rise(double value, double from, double to) {
    const double way = std::clamp((value - from) / (to - from), 0.0, 1.0);
    return 0.5 - 0.5 * std::cos(std::numbers::pi * way);
}

/// What a band lets through. Together they let through all that a room can send back.
double bandGain(int band, double hertz) {
    constexpr auto& centres = Arrival::kBandCentres;
    const auto riseBetween = [&](int lower, int upper) {
        return rise(std::log(hertz), std::log(centres[lower]), std::log(centres[upper]));
    };
    double gain = hertz * hertz / (hertz * hertz + 40.0 * 40.0);
    if (band > 0) gain *= riseBetween(band - 1, band);
    if (band < Arrival::kBands - 1) gain *= 1.0 - riseBetween(band, band + 1);
    return gain * (1.0 - rise(hertz, 11000.0, 12000.0));
}

/// Encodes arrivals as the four channels of first-order ambisonics.
class Renderer {
public:
    Renderer() {
        constexpr int bins = kDesignLength / 2;
        for (int band = 0; band < Arrival::kBands; ++band) {
            gains_[band].resize(bins);
            for (int bin = 1; bin < bins; ++bin) {
                gains_[band][bin] =
                    float(bandGain(band, double(bin) * kSampleRate / kDesignLength));
            }
        }
    }

    Samples render(const std::vector<Arrival>& arrivals, int channel) {
        Samples sum(kDesignLength);
        for (int band = 0; band < Arrival::kBands; ++band) {
            Samples signal(kDesignLength);
            for (const Arrival& arrival : arrivals) add(arrival, channel, band, signal);
            fft_.forwardOrdered(signal.data(), signal.data());
            for (int i = 0; i < kDesignLength; ++i) sum[i] += signal[i] * gains_[band][i / 2];
        }
        fft_.inverseOrdered(sum.data(), sum.data());
        return sum;
    }

private:
    static void add(const Arrival& arrival, int channel, int band, Samples& signal) {
        const double share =
            channel == 0 ? std::numbers::sqrt2 / 2 : arrival.direction[channel - 1];
        const double amplitude = arrival.amplitudes[band] * share;
        const double sample = arrival.seconds * kSampleRate;
        const size_t before = size_t(sample);
        const double way = sample - double(before);
        signal[before] += float(amplitude * (1.0 - way));
        signal[before + 1] += float(amplitude * way);
    }

    Fft fft_{Fft::Real, kDesignLength};
    std::array<Samples, Arrival::kBands> gains_;
};

/// Lets each block of a response begin and end softly. The convolver changes the rate in the
/// spectrum, where a hard edge rings across the end of the transform: heard as a tick.
void fadeBlocks(Samples& response) {
    constexpr int fade = 8;
    for (int i = 0; i < int(response.size()); ++i) {
        const int place = i % kBlockSize;
        const int fromEdge = std::min(place, kBlockSize - 1 - place);
        response[i] *= float(rise(fromEdge, -1, fade));
    }
}

/// Halves have no place for smaller numbers.
float dropSubnormal(float value) { return std::fabs(value) < 0x1p-14f ? 0.0f : value; }

template <int Partitions>
void write(const char* name, float scale, Renderer& renderer, const std::vector<Arrival>& arrivals,
           RoomResponse<Partitions>& response) {
    response.header = {.name = {},
                       .blockSize = kBlockSize,
                       .partitionCount = Partitions,
                       .channelCount = kChannels,
                       .sampleRate = kSampleRate,
                       .scale = scale,
                       .dataSize = sizeof response.spectra,
                       .flags = OladConv::IRheader::kHalfFloats,
                       .version = OladConv::IRheader::kVersion};
    std::snprintf(response.header.name, sizeof response.header.name, "%s", name);

    std::array<Samples, kChannels> field;
    for (int channel = 0; channel < kChannels; ++channel) {
        field[channel] = renderer.render(arrivals, channel);
        field[channel].resize(Partitions * kBlockSize);
        fadeBlocks(field[channel]);
    }

    // The energy of a sound, heard from all sides, is 8 times that of the direct sound. W is stored
    // 3 dB lower.
    const double energy =
        2.0 * std::inner_product(field[0].begin(), field[0].end(), field[0].begin(), 0.0);
    // The convolver transforms back at the host's rate, so twice the length.
    const double level = std::sqrt(8.0 / energy) / (2.0 * kSpectrumSize * response.header.gain());

    Fft fft(Fft::Real, kSpectrumSize);
    for (int partition = 0; partition < Partitions; ++partition) {
        for (int channel = 0; channel < kChannels; ++channel) {
            Samples block(kSpectrumSize);
            const float* const samples = &field[channel][partition * kBlockSize];
            std::transform(samples, samples + kBlockSize, block.begin(),
                           [&](float sample) { return float(sample * level); });
            fft.forward(block.data(), block.data());
            std::transform(block.begin(), block.end(), block.begin(), dropSubnormal);
            Dsp::convertFloatsToHalfsIEEE(block.data(), response.spectra[partition][channel],
                                          kSpectrumSize);
        }
    }
}

template <int Partitions>
constexpr double seconds(const RoomResponse<Partitions>&) {
    return double(Partitions * kBlockSize) / kSampleRate;
}

} // namespace

int main(int argc, char** argv) try {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: %s <output>\n", argv[0]);
        return 1;
    }
    const auto responses = std::make_unique<BuiltInRoomResponses>();
    auto& [forest, garage] = *responses;
    Renderer renderer;
    write("DenseForest", 14.401042f, renderer, forestArrivals(seconds(forest)), forest);
    write("ParkingGarage", 1.3707013f, renderer, garageArrivals(seconds(garage)), garage);

    writeTable(argv[1], *responses);
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
