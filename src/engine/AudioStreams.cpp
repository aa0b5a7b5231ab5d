#include <span>

#include "dsp/WeakAudioBuffer.h"
#include "engine/GeometricAudioContext.h"

namespace qeva {

namespace {

bool isFrom(const AudioContext* context, const WeakAudioBuffer& buffer) {
    const auto* owner = static_cast<const AudioTransducer*>(buffer.owner);
    return owner && owner->context == context && buffer.hasSamples();
}

} // namespace

bool GeometricAudioContext::readWriteSourceAudio(const WeakAudioBuffer& input,
                                                 WeakAudioBuffer& output) {
    if (isFrom(this, input) && isFrom(this, output)) output.silence();
    return false;
}

bool GeometricAudioContext::writeSourceAudio(const WeakAudioBuffer*, size_t) { return false; }

bool GeometricAudioContext::readListenerAudio(WeakAudioBuffer* buffers, size_t count) {
    if (!buffers) return false;
    for (WeakAudioBuffer& buffer : std::span(buffers, count))
        if (isFrom(this, buffer)) buffer.silence();
    return false;
}

} // namespace qeva
