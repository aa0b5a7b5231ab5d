#include "QEVAudio/reverb/Reverb.h"

#include "QEVAudio/QEVAudio_HRTFContext.h"
#include "QEVAudio/signal/Dsp.h"

#include <algorithm>

namespace QevHQ {

namespace {

/// The room may change with every block, and each change costs a cross-fade.
constexpr int kBlocksBetweenRefreshes = 16;
constexpr float kTransitionTime = 1.0f; // seconds

/// Leaves room for the direct sound.
constexpr float kLevel = 0.5f;

/// The impulse response of a place like this. Null where nothing sends sound back.
const OladConv::IRheader* responseOf(const Room& room) {
    float reflected = 0.0f;
    for (int wall = 0; wall < Room::kWalls; ++wall) reflected += room.meanReflectance(wall);
    if (reflected < 0.001f) return nullptr;
    const float ceiling = room.meanReflectance(2);
    const bool open = ceiling < 0.05f || room.height > 100.0f;
    return open ? &builtInRoomResponses.s_DenseForest_H24.header
                : &builtInRoomResponses.s_ParkingGarage_H24.header;
}

} // namespace

Reverb::Reverb(HRTFContext& context)
    : context_(context),
      convolver_(context.sampleRate),
      stream_(context, context.blockLength, 1, QevHQ_AmbisonicFormat::FuMa),
      field_(OladConvolver::kChannels * context.blockLength),
      left_(context.blockLength),
      right_(context.blockLength) {
    // The front of the place lies behind a listener who looks along the axis z.
    stream_.setRotation({0, 0, -1}, {0, 1, 0});
}

void Reverb::reset() {
    convolver_.reset();
    stream_.reset();
    room_.reset();
}

void Reverb::process(const float* input, float* left, float* right, int frames) {
    Room& room = context_.activeRoom();
    const Room::Bands times = room.calculateReverbParameters(context_.listener.position()).rt60;
    const float gain = kLevel * std::max(0.0f, context_.sharedReverbWetLevel);

    const bool first = !room_;
    if (first || (blocksSinceRefresh_ >= kBlocksBetweenRefreshes && room != *room_)) {
        // Air soon swallows the highest band.
        refreshLateReverberation(room, (times[0] + times[1] + times[2]) / 3.0f);
    }
    ++blocksSinceRefresh_;

    float* const field = field_.data();
    const bool sounds = convolver_.process(
        input, {field, field + frames, field + 2 * frames, field + 3 * frames}, frames);
    if (sounds) {
        stream_.processNoninterleaved(field, OladConvolver::kChannels, left_.data(), right_.data(),
                                      frames);
        const float from = first ? gain : gain_;
        const float step = (gain - from) / float(frames);
        Dsp::mixRampMono(left_.data(), left, frames, from, step);
        Dsp::mixRampMono(right_.data(), right, frames, from, step);
    }
    gain_ = gain;
}

void Reverb::refreshLateReverberation(const Room& room, float reverbTime) {
    const OladConv::IRheader* const ir = reverbTime > 0.0f ? responseOf(room) : nullptr;
    convolver_.setIR(ir, reverbTime, kTransitionTime);
    room_ = room;
    blocksSinceRefresh_ = 0;
}

} // namespace QevHQ
