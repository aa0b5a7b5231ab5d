#pragma once

namespace QevHQ {

/// Occlusion: how much of a sound gets past the things between the source and the listener. It
/// glides to its target, faster when the way opens than when it closes.
class OcclusionGain {
public:
    void setTarget(float gain) { target_ = gain; }
    void jumpTo(float gain) { current_ = target_ = gain; }

    void apply(float* left, float* right, int frames, int sampleRate);

private:
    float current_ = 1.0f;
    float target_ = 1.0f;
};

} // namespace QevHQ
