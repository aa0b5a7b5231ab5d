#pragma once

#include "QEVAudio/ambisonics/AmbisonicFormat.h"
#include "QEVAudio/ambisonics/ConvolutionFilterAmbisonic.h"

namespace QevHQ {

struct HRTFContext;

/// Decodes ambisonics to binaural, for a listener who turns in the sound field: a recording, or the
/// reflections and the reverberation of a room.
class AmbisonicStream {
public:
    /// What the ears get. Any other mode leaves the outputs as they are.
    enum RenderMode : int {
        kBinaural = -1,
        kOmnidirectional = -2, ///< W alone, at half its level.
    };

    /// Takes orders 1 to 8 and calls of up to `blockLength` frames, whatever the context's own
    /// block length. Reads nothing of the context, which lives longer, before the first call.
    AmbisonicStream(const HRTFContext& context, int blockLength, int order,
                    QevHQ_AmbisonicFormat format);

    /// Forgets what it has heard. The orientation stays.
    void reset();

    int channels() const { return channels_; }

    /// The field's front and top in the world (x right, y up, z forward); at first those of the
    /// world itself. They are normalised.
    void setRotation(QEV::Vector3<float> forward, QEV::Vector3<float> up);
    const QEV::Matrix3<float>& getRotation() const { return orientation_; }

    int renderMode = kBinaural;

    // Both write `frames` samples for each ear and return a Status: more frames than a block are
    // refused. Channels that the stream lacks are ignored, and those that the input lacks are
    // silent.

    /// The input's channels take turns.
    int processInterleaved(const float* input, int channels, float* left, float* right, int frames);
    /// The input's channels follow each other.
    int processNoninterleaved(const float* input, int channels, float* left, float* right,
                              int frames);

    // Fields of interleaved channels, without a listener. Directions have x to the right, y up and
    // z to the back; their length doesn't matter.

    /// Encodes a sound that comes from one direction into ambisonics.
    static void monoToAmbisonicMixInterleaved(const float* input, QEV::Vector3<float> direction,
                                              QevHQ_AmbisonicFormat format, int order,
                                              float* output, int frames);
    /// Writes what a loudspeaker in that direction plays.
    static void ambisonicToSpeakerFeed(const float* input, QEV::Vector3<float> direction,
                                       QevHQ_AmbisonicFormat format, int order, float* output,
                                       int frames);

private:
    int process(const float* input, int channels, int channelStride, int frameStride, float* left,
                float* right, int frames);
    void updateAmbisonicRotation();

    const HRTFContext& context_;
    const int blockLength_;
    const int channels_;
    const QevHQ_AmbisonicFormat format_;

    QEV::Matrix3<float> orientation_; ///< As it was set, but normalised.
    QEV::Matrix3<float> axes_;        ///< The same at right angles.
    ConvolutionFilterAmbisonic filter_;
    unsigned hrtfRevision_ = 0; ///< Of the data set that the filter has.
    Samples field_;             ///< The input as ambiX.
};

} // namespace QevHQ
