#pragma once

#include "dsp/convolution/CircularQueues.h"
#include "dsp/convolution/FDL.h"

namespace qeva {

/// A convolver: its levels, and the queues between them and the caller.
class Convolution::Instance {
public:
    /// Instances that start at different positions take turns with the work on long frames.
    Instance(const InstanceRequest& request, size_t position);
    ~Instance();

    const InstanceRequest channels;

    size_t levelCount() const { return levels_.size(); }
    /// How long a response it can take.
    size_t irCapacity() const {
        return levels_.isEmpty() ? 0 : levels_[levelCount() - 1]->endOffset();
    }
    void addLevel(const ContextFDL& level, const FFTSetup& fft);
    /// Makes room for a response of this length, as far as the level can.
    void growLevel(size_t index, size_t length) { levels_[index]->grow(length); }
    void resetInput();
    /// Only to be destroyed afterwards.
    void leaveLevelsTo(Remains& remains);

    void updateIR(const IRSpan& span);

    /// Renders these frames of a block. The output may be the input. With a thread pool, that takes
    /// over the last level.
    void convolve(const AudioBuffer& input, AudioBuffer& output, size_t firstFrame, size_t frames,
                  ThreadPool* threadPool);

private:
    void renderFDLFrame(ThreadPool* threadPool);

    ArrayList<FDL*> levels_;
    InputHistory input_;
    OutputQueue output_;
    size_t position_; // counts samples; each level begins a frame at the multiples of its size
    bool hasResponse_ = false; // belongs to the thread that sets them
};

} // namespace qeva
