#include "api/sounds/NetworkReverberation.h"

#include "QEVAudio/signal/Dsp.h"

#include <algorithm>
#include <numbers>

using QevHQ::Room;

namespace {

/// Makes up for what the ears lose when the field is scaled to ambiX.
constexpr float kLevel = 1.35f;

} // namespace

NetworkReverberation::NetworkReverberation(int sampleRate, int blockLength)
    : sampleRate_(float(sampleRate)), bandSamples_(blockLength) {
    crossover_.setBands(network_.bands, sampleRate_);
    // The first update allocates; the audio thread makes the others.
    const Bands omnidirectional[Room::ReverbParameters().directions.size()] = {1.0f};
    update(1.0f, 0.0f, omnidirectional);
}

void NetworkReverberation::reset() {
    network_.reverb.reset();
    crossoverState_ = {};
}

void NetworkReverberation::process(const float* input, const Room::ReverbParameters& room,
                                   float wetLevel, qeva::AudioBuffer& field) {
    const auto bands = [](const Room::Bands& values) {
        Bands vector;
        std::copy(values.begin(), values.end(), &vector[0]);
        return vector;
    };
    const auto& [w, y, z, x] = room.directions;
    const Bands directions[] = {bands(w), bands(y), bands(z), bands(x)};
    const float sent = Room::mean(room.level);
    update(bands(room.rt60), bands(room.level) * (sent > 0.0f ? kLevel * wetLevel / sent : 0.0f),
           directions);

    const float longest = *std::max_element(room.rt60.begin(), room.rt60.end());
    tailSamples_ = int(sampleRate_ * longest);

    crossover_.split(input, field.frames(), crossoverState_, bandSamples_.data());
    network_.reverb.process(bandSamples_.data(), field, 0, field.frames());

    // All of the network's channels are equally strong. In ambiX, sound from all sides is weaker in
    // those of first order; otherwise the ears would run against each other.
    constexpr float firstOrder = std::numbers::inv_sqrt3_v<float>;
    for (size_t c = 1; c < field.channels(); ++c)
        QevHQ::Dsp::ampMono(field.channel(c), field.channel(c), int(field.frames()), firstOrder);

    // What has overflowed would go round in the loops for ever.
    for (size_t c = 0; c < field.channels(); ++c) {
        if (QevHQ::Dsp::isFinite(field.channel(c), int(field.frames()))) continue;
        reset();
        std::fill_n(field.channel(0), field.channels() * field.frames(), 0.0f);
        return;
    }
}

void NetworkReverberation::update(const Bands& rt60, const Bands& level, const Bands* directions) {
    constexpr float transitionSeconds = 0.02f;
    network_.reverb.updateParameters(rt60, level, directions, network_.transform, sampleRate_,
                                     transitionSeconds);
}
