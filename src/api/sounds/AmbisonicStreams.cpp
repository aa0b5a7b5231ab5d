/*
 * Creates, configures and runs streams that turn blocks of ambisonic sound into two ears, and ends
 * with three helpers that work on the caller's buffers alone. The two public processing calls
 * differ in the layout of input and output, and both end in
 * qevAudio_ProcessAmbisonicStreamInternalLR, which decodes under the mutex of the stream's own
 * context. The settings take the same mutex, so they change between blocks and not within one. The
 * block length given at creation sizes the scratch buffers and so limits the frames of each later
 * processing call.
 */
#include "QEVAudio/signal/Dsp.h"
#include "api/sounds/SoundCall.h"

#include <cmath>

// The application's ambisonic streams. QevHQ::AmbisonicStream decodes them.

struct qevAudioAmbisonicStream {
    // Has to outlive the stream, because processing and settings reach their mutex through this
    // reference.
    qevAudioContext_& context;
    QevHQ::AmbisonicStream stream;
    // The size of left is also the frame limit that processing checks, even when the caller
    // supplies both outputs.
    QevHQ::Samples left, right; ///< A block, for interleaved output.
};

namespace {

// Has to run before rendererFormat, which accepts any number.
bool isFormat(int32_t format) {
    return format == qevAudioAmbisonicFormat_FuMa || format == qevAudioAmbisonicFormat_AmbiX;
}

// Whatever is not FuMa becomes AmbiX, so an unchecked value would be decoded as AmbiX without
// complaint.
QevHQ_AmbisonicFormat rendererFormat(int32_t format) {
    return format == qevAudioAmbisonicFormat_FuMa ? QevHQ_AmbisonicFormat::FuMa
                                                  : QevHQ_AmbisonicFormat::AmbiX;
}

// Both ends belong to the range.
bool isWithin(int32_t value, int32_t low, int32_t high) { return value >= low && value <= high; }

} // namespace

// The second argument has no effect. On success the caller owns the stream and gives it back
// through qevAudio_DestroyAmbisonicStream.
qevAudioResult qevAudio_CreateAmbisonicStream(qevAudioContext_* context, int32_t,
                                              int32_t blockLength, int32_t format, int32_t order,
                                              qevAudioAmbisonicStream** out) {
    const bool valid =
        out && isFormat(format) && isWithin(order, 1, 8) && isWithin(blockLength, 1, 65536);
    // The call object lives only as long as this if statement, so it is gone before the build
    // below starts.
    if (const ContextCall call(context, valid); call.refusal()) return call.refusal();
    // Without the context's lock, so that its sounds play on.
    return build(__func__, [&] {
        *out = new qevAudioAmbisonicStream{
            *context,
            {context->shared, blockLength, order, rendererFormat(format)},
            QevHQ::Samples(blockLength),
            QevHQ::Samples(blockLength)};
        return qevAudioSuccess;
    });
}

// Takes the mutex so that the decoder's state is not cleared in the middle of a block.
qevAudioResult qevAudio_ResetAmbisonicStream(qevAudioAmbisonicStream* stream) {
    if (!stream) return REFUSE("Invalid parameter");
    const std::lock_guard lock(stream->context.mutex);
    stream->stream.reset();
    return qevAudioSuccess;
}

// The pointer is dead afterwards, so no other thread may still be processing or configuring this
// stream.
qevAudioResult qevAudio_DestroyAmbisonicStream(qevAudioAmbisonicStream* stream) {
    if (!stream) return REFUSE("Invalid parameter");
    delete stream;
    return qevAudioSuccess;
}

// A null right output tells the shared function to interleave into stereo, which needs room for
// two floats per frame. The input's channel count comes from the stream itself.
qevAudioResult qevAudio_ProcessAmbisonicStreamInterleaved(qevAudioContext_* context,
                                                          qevAudioAmbisonicStream* stream,
                                                          const float* input, float* stereo,
                                                          int32_t frames) {
    // The stream has to be tested here already, since its channel count is read before the shared
    // function makes its own checks. Zero frames are allowed.
    if (!stream || !input || !stereo || frames < 0) return REFUSE("Invalid parameter");
    return qevAudio_ProcessAmbisonicStreamInternalLR(context, stream, input, stereo, nullptr,
                                                     frames, stream->stream.channels(), true);
}

// Here the flag describes the input as noninterleaved, and a non-null right output keeps the two
// ears apart.
qevAudioResult qevAudio_ProcessNoninterleavedAmbisonicStreamLR(qevAudioContext_* context,
                                                               qevAudioAmbisonicStream* stream,
                                                               const float* input, float* left,
                                                               float* right, int32_t frames) {
    if (!stream || !input || !left || !right || frames < 0) return REFUSE("Invalid parameter");
    return qevAudio_ProcessAmbisonicStreamInternalLR(context, stream, input, left, right, frames,
                                                     stream->stream.channels(), false);
}

// Two choices are independent here: interleaved describes only the input, while a null right
// selects interleaved output in left.
qevAudioResult qevAudio_ProcessAmbisonicStreamInternalLR(qevAudioContext_* context,
                                                         qevAudioAmbisonicStream* stream,
                                                         const float* input, float* left,
                                                         float* right, int32_t frames,
                                                         int32_t channels, bool interleaved) {
    // A null right is not refused, because it has a meaning. Negative frames are caught before the
    // cast to size_t, which would turn them into huge numbers. A stream made for 512 frames takes
    // 0 to 512 and refuses 513.
    if (!context || !stream || !input || !left || frames < 0 || channels < 1 ||
        size_t(frames) > stream->left.size())
        return REFUSE("Invalid parameter");
    // Whichever context the caller names, the stream hears with the listener and HRTF of its own.
    const std::lock_guard lock(stream->context.mutex);
    // Made after the lock and so destroyed before it is released, which keeps the profiler's use
    // inside the mutex.
    const ProfiledScope scope(stream->context.profiler);

    // For interleaved output, left is the final destination, so the ears are decoded into the
    // scratch buffers first and woven together afterwards.
    float* const forLeft = right ? left : stream->left.data();
    float* const forRight = right ? right : stream->right.data();
    const int status =
        interleaved
            ? stream->stream.processInterleaved(input, channels, forLeft, forRight, frames)
            : stream->stream.processNoninterleaved(input, channels, forLeft, forRight, frames);
    // The mutex is still held, so no setter can have changed the mode since the block was decoded.
    const int mode = stream->stream.renderMode;
    const bool written =
        mode == qevAudioAmbisonicRenderMode_Binaural || mode == qevAudioAmbisonicRenderMode_Mono;
    // In other modes nothing is interleaved and the caller's buffer keeps what it held.
    if (!right && written) QevHQ::Dsp::interleave2x32(forLeft, forRight, left, frames);
    return status;
}

// Settings

qevAudioResult qevAudio_SetAmbisonicOrientation(qevAudioAmbisonicStream* stream, float forwardX,
                                                float forwardY, float forwardZ, float upX,
                                                float upY, float upZ) {
    // One test of the length covers three components, as a NaN or infinity in any of them makes
    // the length non-finite too.
    const QEV::Vector3<float> forward{forwardX, forwardY, forwardZ}, up{upX, upY, upZ};
    if (!stream || !std::isfinite(forward.length()) || !std::isfinite(up.length()))
        return REFUSE("Invalid parameter");
    const std::lock_guard lock(stream->context.mutex);
    // The getter applies flipped again on the way out, so flipped has to undo itself for the
    // application to read back its own axes.
    stream->stream.setRotation(flipped(forward), flipped(up));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAmbisonicOrientation(qevAudioAmbisonicStream* stream, float* forwardX,
                                                float* forwardY, float* forwardZ, float* upX,
                                                float* upY, float* upZ) {
    if (!stream || !forwardX || !forwardY || !forwardZ || !upX || !upY || !upZ)
        return REFUSE("Invalid parameter");
    // Both vectors are read under one lock, so they belong to the same rotation.
    const std::lock_guard lock(stream->context.mutex);
    const QEV::Vector3<float> forward = flipped(stream->stream.getRotation().forward);
    const QEV::Vector3<float> up = flipped(stream->stream.getRotation().up);
    *forwardX = forward.x;
    *forwardY = forward.y;
    *forwardZ = forward.z;
    *upX = up.x;
    *upY = up.y;
    *upZ = up.z;
    return qevAudioSuccess;
}

// A block in progress holds the mutex, so the new mode counts from the next one. Besides the
// decoding, it decides whether interleaved output gets written.
qevAudioResult qevAudio_SetAmbisonicRenderMode(qevAudioAmbisonicStream* stream, int32_t mode) {
    if (!stream) return REFUSE("Invalid parameter");
    const std::lock_guard lock(stream->context.mutex);
    stream->stream.renderMode = mode;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAmbisonicRenderMode(qevAudioAmbisonicStream* stream, int32_t* mode) {
    if (!stream || !mode) return REFUSE("Invalid parameter");
    const std::lock_guard lock(stream->context.mutex);
    *mode = stream->stream.renderMode;
    return qevAudioSuccess;
}

// Without a context

qevAudioResult qevAudio_MonoToAmbisonic(const float* input, int32_t format, int32_t order,
                                        float* output, int32_t frames, float x, float y, float z) {
    // At least one frame is needed here, while the streams also accept none.
    if (!input || !isFormat(format) || !isWithin(order, 1, 8) || !output || frames < 1)
        return REFUSE("Invalid parameter");
    // The position goes on as given, without the flip that a stream's orientation gets.
    QevHQ::AmbisonicStream::monoToAmbisonicMixInterleaved(input, {x, y, z}, rendererFormat(format),
                                                          order, output, frames);
    return qevAudioSuccess;
}

// Takes orders 1 to 3 only, although encoding and streams go up to 8.
qevAudioResult qevAudio_RenderAmbisonicSpeakerFeed(const float* input, int32_t format,
                                                   int32_t order, float* output, int32_t frames,
                                                   float x, float y, float z) {
    if (!input || !isFormat(format) || !isWithin(order, 1, 3) || !output || frames < 1)
        return REFUSE("Invalid parameter");
    QevHQ::AmbisonicStream::ambisonicToSpeakerFeed(input, {x, y, z}, rendererFormat(format), order,
                                                   output, frames);
    return qevAudioSuccess;
}

// Blends the two of four stereo recordings, made a quarter turn apart, that lie on either side of
// the heading. Only the heading counts: the vertical part of forward is ignored.
qevAudioResult qevAudio_ProcessQuadBinaural(const float* stereo0, const float* stereo90,
                                            const float* stereo180, const float* stereo270,
                                            int32_t frames, float* stereo, float forwardX, float,
                                            float forwardZ) {
    // The order matters, since the index is the number of quarter turns.
    const float* const turned[] = {stereo0, stereo90, stereo180, stereo270};
    // All four are required, even though one call reads only two of them.
    for (const float* input : turned)
        if (!input) return qevAudioError_InvalidParam;
    if (!stereo) return qevAudioError_InvalidParam;

    constexpr float fullTurn = 6.2831853f;
    // Looking along -z gives 0 and selects stereo0. Looking along +x gives a quarter turn and
    // selects stereo90.
    float yaw = std::atan2(forwardX, -forwardZ);
    // atan2 answers from minus half a turn to half a turn. Looking along -x gives about -1.571,
    // which becomes 4.712, three quarters of a turn.
    if (yaw < 0.0f) yaw += fullTurn;
    // Written as a negation so that a NaN from the forward vector ends here instead of reaching
    // the cast to int.
    if (!(yaw >= 0.0f && yaw <= fullTurn)) return qevAudioError_Unknown;

    const float quarters = yaw / (fullTurn / 4);
    // A tiny negative yaw can round to exactly a full turn, which makes quarters 4. Held at 3, it
    // leaves a fraction of 1 and blends all the way round to stereo0.
    const int quarter = std::min(int(quarters), 3);
    // Interleaved stereo is faded as one run of twice the frames, so both ears get the same
    // weight. For forward (1, 0, -1) the yaw is 0.785 and quarters is 0.5, half way between
    // stereo0 and stereo90. Negative frames count as none.
    QevHQ::Dsp::crossFadeMono(turned[quarter], turned[(quarter + 1) % 4], stereo,
                              2 * std::max(frames, 0), quarters - float(quarter), 0.0f);
    return qevAudioSuccess;
}
