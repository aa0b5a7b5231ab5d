/*
 * Translates channel numbers and levels between FuMa and ambiX, and evaluates the harmonics in
 * ambiX order before picking them out in the order of the format asked for.
 */
#include "QEVAudio/ambisonics/AmbisonicFormat.h"

#include <numbers>

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "math/AmbisonicCoefficients.h"

namespace QevHQ {
namespace {

// Each order's channels stay within that order's own range (0, 1 to 3, 4 to 8, 9 to 15), so a
// field cut off after any full order never maps outside itself.
constexpr int kFumaChannelMapping[] = {0, 3, 1, 2, 6, 7, 5, 8, 4, 12, 13, 11, 14, 10, 15, 9};

} // namespace

int ambiXChannel(QevHQ_AmbisonicFormat format, int channel) {
    const bool isMapped = format == QevHQ_AmbisonicFormat::FuMa && channel < 16;
    return isMapped ? kFumaChannelMapping[channel] : channel;
}

float ambiXGain(QevHQ_AmbisonicFormat format, int channel) {
    const bool isFumaW = format == QevHQ_AmbisonicFormat::FuMa && channel == 0;
    return isFumaW ? std::numbers::sqrt2_v<float> : 1.0f;
}

void calculateAmbisonicGains(QEV::Vector3<float> direction, QevHQ_AmbisonicFormat format, int order,
                             float* gains) {
    const int channels = ambisonicChannelCount(order);
    float field[ambisonicChannelCount(kMaxShOrder)] = {1.0f};
    // For a zero vector the field stays 1, 0, 0 and so on, which leaves W alone.
    if (direction != QEV::Vector3<float>{}) calculatAmbisonicCoefsHOA(order, direction, field);
    for (int channel = 0; channel < channels; ++channel) {
        gains[channel] = ambiXGain(format, channel) * field[ambiXChannel(format, channel)];
    }
}

} // namespace QevHQ
