/*
 * Turns blocks of ambisonic input into two ear signals, and encodes or decodes single directions
 * without a listener. Both public process calls differ in their strides alone and meet in process,
 * which sorts the input into ambiX planes, brings the filter's HRTF and rotation up to date, and
 * then convolves. Changes to the orientation, the listener's head or the data set are thus picked
 * up at the next binaural block that has frames. The static functions share nothing with a stream
 * but the gain calculation.
 */
#include "QEVAudio/ambisonics/AmbisonicStream.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "QEVAudio/QEVAudio_HRTFContext.h"
#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/Status.h"

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;

/// Samples in which another orientation or another HRTF fades in.
constexpr int kBlendLength = 256;

/// In the order of ambiX.
std::array<Vector, 3> frontLeftUp(const QEV::Matrix3<float>& axes) {
    return {axes.forward, axes.right * -1.0f, axes.up};
}

} // namespace

// The field gets room for a full block in every channel, so process needs no further memory for
// it.
AmbisonicStream::AmbisonicStream(const HRTFContext& context, int blockLength, int order,
                                 QevHQ_AmbisonicFormat format)
    : context_(context),
      blockLength_(blockLength),
      channels_(ambisonicChannelCount(order)),
      format_(format),
      filter_(blockLength, order),
      field_(channels_ * blockLength) {
    // A fade must not outlast a block, so short blocks shorten it.
    filter_.setBlendLength(std::min(blockLength, kBlendLength));
}

void AmbisonicStream::reset() { filter_.reset(); }

void AmbisonicStream::setRotation(Vector forward, Vector up) {
    // getRotation returns orientation_ as it was given, while rendering uses axes_, whose axes are
    // at right angles.
    orientation_ = QEV::Matrix3<float>::facing(forward, up);
    axes_ = orientation_.orthogonalised(axes_);
}

int AmbisonicStream::processInterleaved(const float* input, int channels, float* left, float* right,
                                        int frames) {
    // With 4 channels, channel 2 of frame 5 is at 2 * 1 + 5 * 4 = 22.
    return process(input, channels, 1, channels, left, right, frames);
}

int AmbisonicStream::processNoninterleaved(const float* input, int channels, float* left,
                                           float* right, int frames) {
    // Here the planes are as long as this call, not as a block: channel 2 of frame 5 is at 2 *
    // frames + 5.
    return process(input, channels, frames, 1, left, right, frames);
}

int AmbisonicStream::process(const float* input, int channels, int channelStride, int frameStride,
                             float* left, float* right, int frames) {
    // A longer call would overrun field_, which holds blockLength_ frames for each channel.
    if (frames < 0 || frames > blockLength_) return kInvalidParameter;
    if (renderMode != kBinaural) {
        if (renderMode == kOmnidirectional) {
            // Channel 0 is W in both formats, so no mapping is needed here.
            for (int i = 0; i < frames; ++i) left[i] = right[i] = 0.5f * input[i * frameStride];
        }
        filter_.reset(); // or it would go on with this moment's sound when its turn comes again
        return kSuccess;
    }
    if (frames == 0) return kSuccess;

    const int given = std::min(channels, channels_);
    // Some frames at a time stay in the cache while their channels are picked out.
    for (int start = 0; start < frames; start += 64) {
        const int end = std::min(start + 64, frames);
        for (int channel = 0; channel < given; ++channel) {
            // Planes lie `frames` apart, packed for this call, because the filter is told no other
            // length. A FuMa input's channel 1 lands in plane 3, where ambiX has its X.
            float* const plane = &field_[ambiXChannel(format_, channel) * frames];
            const float* const samples = input + channel * channelStride;
            const float gain = ambiXGain(format_, channel);
            for (int i = start; i < end; ++i) plane[i] = gain * samples[i * frameStride];
        }
    }
    // The field still holds the samples of an earlier call, which would sound again in channels
    // that this input lacks.
    for (int channel = given; channel < channels_; ++channel) {
        std::fill_n(&field_[ambiXChannel(format_, channel) * frames], frames, 0.0f);
    }

    // This must come before the convolution, as the filter gets its first response here.
    updateAmbisonicRotation();
    filter_.process(field_.data(), left, right, frames);
    for (float* const ear : {left, right}) Dsp::ampMono(ear, ear, frames, kHeadroom);
    return kSuccess;
}

void AmbisonicStream::updateAmbisonicRotation() {
    const HRTFManager& dataSets = context_.dataSets;
    // The new HRTF has to be set before the rotation below, since the filter takes it up in
    // setRotation, even when the head hasn't moved.
    if (hrtfRevision_ != dataSets.revision()) {
        hrtfRevision_ = dataSets.revision();
        filter_.setSphericalHRTF(dataSets.hrtf().setForField(channels_));
    }

    const auto field = frontLeftUp(axes_), head = frontLeftUp(context_.listener.head());
    qeva::math::MatrixN<float, 3, 3> fieldToHead;
    // Rows are axes of the field and columns those of the head: i = 5 is the field's left against
    // the head's up.
    for (int i = 0; i < 9; ++i) fieldToHead[i] = dot(field[i / 3], head[i % 3]);
    filter_.setRotation(fieldToHead);
}

void AmbisonicStream::monoToAmbisonicMixInterleaved(const float* input, Vector direction,
                                                    QevHQ_AmbisonicFormat format, int order,
                                                    float* output, int frames) {
    float gains[ambisonicChannelCount(kMaxShOrder)];
    calculateAmbisonicGains(direction.normalised(), format, order, gains);
    // The gains are those for listening, with W at 1.414. Half of that is 0.707, the −3 dB at
    // which FuMa stores W, and listening to it gives 0.707 * 1.414 = 1 again.
    if (format == QevHQ_AmbisonicFormat::FuMa) gains[0] *= 0.5f;
    const int channels = ambisonicChannelCount(order);
    for (int i = 0; i < frames; ++i) {
        for (int channel = 0; channel < channels; ++channel) {
            *output++ = gains[channel] * input[i];
        }
    }
}

void AmbisonicStream::ambisonicToSpeakerFeed(const float* input, Vector direction,
                                             QevHQ_AmbisonicFormat format, int order, float* output,
                                             int frames) {
    float gains[ambisonicChannelCount(kMaxShOrder)];
    calculateAmbisonicGains(direction.normalised(), format, order, gains);
    const int channels = ambisonicChannelCount(order);
    for (int i = 0; i < frames; ++i) {
        // The input must have exactly as many channels as the order asks for, because that count
        // is also the step from frame to frame.
        output[i] = std::inner_product(gains, gains + channels, input + i * channels, 0.0f);
    }
}

} // namespace QevHQ
