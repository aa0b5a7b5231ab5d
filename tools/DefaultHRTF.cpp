// Writes the propagation engine's built-in HRTF, in spherical harmonics.
//
//   DefaultHRTF <measured HRTF, a SOFA file> <output>

#include "hrtf/DefaultHRTF.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

#include "SofaFile.h"
#include "hrtf/HRTF.h"

using qeva::HRTF;

namespace {

constexpr size_t kLength = 256;
constexpr float kSampleRate = 48000.0f;
constexpr size_t kOrder = 3;

/// Nothing was measured below this elevation, in degrees.
constexpr float kLowestElevation = -40.0f;
/// How many directions take its place there, 10 degrees from ring to ring.
constexpr int kRingsBelow[] = {46, 36, 25, 13, 1};

/// Azimuth counts from the front to the left, both in degrees.
HRTF::Direction toDirection(float azimuth, float elevation) {
    constexpr float radians = std::numbers::pi_v<float> / 180.0f;
    const float level = std::cos(elevation * radians);
    return {-level * std::sin(azimuth * radians), std::sin(elevation * radians),
            -level * std::cos(azimuth * radians)};
}

void check(bool succeeded, const char* step) {
    if (!succeeded) throw std::runtime_error(std::string("Can't ") + step);
}

/// Some files keep the time between the ears apart from the responses, in samples: for each
/// measurement, or once for all.
void addSeparateDelays(const MYSOFA_HRTF& file, size_t measurement, HRTF::Rows& delays,
                       size_t sample) {
    const MYSOFA_ARRAY& separate = file.DataDelay;
    if (separate.elements == 0) return;
    const float scale = kSampleRate / file.DataSamplingRate.values[0];
    float earliest = INFINITY;
    for (size_t ear = 0; ear < file.R; ++ear) {
        const size_t response = measurement * file.R + ear;
        float& delay = delays.row(ear)[sample];
        delay += scale * separate.values[response % separate.elements];
        earliest = std::min(earliest, delay);
    }
    for (size_t ear = 0; ear < file.R; ++ear) {
        float& delay = delays.row(ear)[sample];
        delay -= earliest;
        check(delay < kLength / 2, "use such a long time between the ears");
    }
}

/// The measured directions, and below them copies of the nearest ones. Magnitudes, and the time
/// between the ears.
HRTF loadMeasuredSet(const char* path) {
    const SofaFile file = loadSofaFile(path);
    struct Sample {
        HRTF::Direction direction;
        size_t measurement;
    };
    std::vector<Sample> samples;
    for (size_t i = 0; i < file->M; ++i) {
        const float* position = file->SourcePosition.values + i * file->C;
        samples.push_back({toDirection(position[0], position[1]), i});
    }
    const auto nearest = [&, count = file->M](const HRTF::Direction& to) {
        const auto closeness = [&](const Sample& sample) {
            const HRTF::Direction& d = sample.direction;
            return d[0] * to[0] + d[1] * to[1] + d[2] * to[2];
        };
        size_t best = 0;
        for (size_t i = 1; i < count; ++i)
            if (closeness(samples[i]) > closeness(samples[best])) best = i;
        return best;
    };
    float elevation = kLowestElevation;
    for (const int count : kRingsBelow) {
        elevation -= 10.0f;
        for (int i = 0; i < count; ++i) {
            const float azimuth = 360.0f * float(i) / float(count);
            // From the pole, the whole lowest ring is equally far. The front keeps it symmetrical.
            const size_t copied = nearest(toDirection(azimuth, kLowestElevation));
            samples.push_back({toDirection(azimuth, elevation), copied});
        }
    }

    HRTF set(file->R, file->N, file->DataSamplingRate.values[0], HRTF::Representation::Sampled,
             HRTF::Domain::Time);
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, samples.size()));
    for (size_t s = 0; s < samples.size(); ++s) {
        shell.directions[s] = samples[s].direction;
        for (size_t ear = 0; ear < file->R; ++ear) {
            const size_t response = samples[s].measurement * file->R + ear;
            std::copy_n(file->DataIR.values + response * file->N, file->N, shell.filter(ear, s));
        }
    }

    HRTF magnitudes;
    check(set.convertFormat(magnitudes, kLength, kSampleRate, HRTF::Representation::Sampled,
                            HRTF::Domain::Magnitude, HRTF::Phase::Minimum, {}, nullptr),
          "convert the measured HRTF");
    HRTF::Rows& delays = magnitudes.editShell(0).delays;
    for (size_t s = 0; s < samples.size(); ++s)
        addSeparateDelays(*file, samples[s].measurement, delays, s);
    return magnitudes;
}

HRTF makeDefaultSet(const HRTF& measured) {
    HRTF equalized, harmonics;
    check(measured.equalize(equalized, HRTF::Equalization::DiffuseField), "equalise the HRTF");
    // Equalising leaves the two ears 1 together; each should be.
    const std::vector<float> twice(kLength / 2 + 1, 2.0f);
    check(equalized.applyEQCurve(twice.data()), "set the HRTF's level");
    // The loudspeaker left the lowest bin silent. Waves that long pass a head as if there were
    // none.
    HRTF::Shell& shell = equalized.editShell(0);
    for (size_t ear = 0; ear < equalized.channelCount(); ++ear)
        for (size_t s = 0; s < shell.sampleCount; ++s) shell.filter(ear, s)[0] = 1.0f;
    check(equalized.convertFormat(harmonics, kLength, kSampleRate,
                                  HRTF::Representation::SphericalHarmonics, HRTF::Domain::Spectrum,
                                  HRTF::Phase::Minimum, {.order = kOrder}, nullptr),
          "convert the HRTF to harmonics");
    return harmonics;
}

} // namespace

int main(int argc, char** argv) try {
    if (argc != 3) {
        std::fprintf(stderr, "Usage: %s <measured HRTF.sofa> <output>\n", argv[0]);
        return 1;
    }
    const HRTF hrtf = makeDefaultSet(loadMeasuredSet(argv[1]));
    size_t size = 0;
    check(HRTF::writeInternalHRTF(nullptr, size, hrtf) && size == sizeof(qeva::defaultHRTFData),
          "make an HRTF of the declared size");
    check(HRTF::writeInternalHRTF(argv[2], hrtf), "write the HRTF");
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
