#pragma once

#include <algorithm>

#include "dsp/convolution/CircularQueues.h"
#include "dsp/convolution/ContextFDL.h"
#include "dsp/convolution/CrossFade.h"
#include "dsp/convolution/IRExchange.h"
#include "dsp/convolution/SpectrumHistory.h"

namespace qeva {

/// A span of a buffer that becomes the samples [begin, end) of an impulse response.
struct Convolution::IRSpan {
    const AudioBuffer& buffer;
    size_t firstFrame;
    size_t firstChannel;
    size_t begin;
    size_t end;
    float gain;
    float fadeSamples;
};

/// One level of one instance: a frequency-domain delay line. It keeps the spectra of past input and
/// multiplies them with those of the impulse response's partitions (overlap-save convolution).
class Convolution::FDL {
public:
    FDL(const ContextFDL& level, const FFTSetup& fft, const InstanceRequest& channels);
    ~FDL() { job_.done.wait(); }

    const ContextFDL level;

    /// The end of the response that there is room for.
    size_t endOffset() const { return level.startOffset() + input_.capacity() * level.frameSize; }
    /// Makes more room. Only the last level can.
    void grow(size_t endOffset);
    /// Forgets the input and drops the current frame.
    void resetInput();

    /// Sets this level's share of a new response, in place of one that still waits to be taken up.
    /// The instance's first one starts at once, and so does one that replaces it: there is nothing
    /// to fade from. May run beside the operations below.
    void updateIR(const IRSpan& span, bool isFirst);

    /// Takes in the newest input. Then the frame is rendered step by step or on a thread pool.
    void beginFrame(const InputHistory& input);
    /// Does what is left of the first `steps` steps.
    void render(size_t steps);
    void renderOn(ThreadPool& pool) { pool.addJob(&job_); }
    /// Completes the frame and adds it to the output.
    void endFrame(OutputQueue& output);

private:
    using Spectra = PODArray<float, 2, size_t, AlignedAllocator<256>>;

    /// A response's share: the spectra of each partition, row after row.
    struct IR {
        Spectra spectra;
        size_t partitionCount = 0;
        float fadeSamples = 0;
        bool startsAtOnce = false;
    };

    /// Renders a whole frame on a worker thread.
    struct InstanceFDLJob : ThreadPool::Job {
        explicit InstanceFDLJob(FDL& fdl) : fdl(fdl) {
            deadline = &done;
            priority = 1.0f / float(fdl.level.frameSize);
        }
        void execute() override { fdl.render(fdl.level.stepsPerFrame()); }

        FDL& fdl;
        ThreadPool::Deadline done;
    };

    /// From the response's sample `start` on.
    void transformPartition(const IRSpan& span, size_t start, size_t channel,
                            float* spectrum) const;
    void takeUpdate();
    void transformInput();
    void accumulate(const IR& ir, Spectra& sums) const;
    template <size_t partitions>
    void multiplyPartitions(const IR& ir, size_t first, Spectra& sums) const;
    template <size_t partitions, size_t rows>
    void multiplyRows(const IR& ir, size_t firstPartition, size_t firstRow, Spectra& sums) const;
    void completeOutput();
    void transformBack(const IR& ir, float* sum);

    /// Responses have a row for each output, or fewer: then the last serves the rest.
    size_t irRows() const {
        return std::min(channels_.irChannelCount, channels_.outputChannelCount);
    }
    size_t inputOf(size_t output) const {
        return std::min(output / channels_.outputsPerInput, channels_.inputChannelCount - 1);
    }
    /// Whether any of the input that there is isn't silent. Without sound there is nothing to do.
    bool hasSound() const { return silentFrames_ < input_.size(); }
    math::Vector4* work() { return reinterpret_cast<math::Vector4*>(work_.data()); }

    const FFTSetup& fft_;
    const InstanceRequest channels_;

    SpectrumHistory input_;
    size_t silentFrames_ = 0; ///< in a row, up to the newest
    float* newestInput_ = nullptr;

    IRExchange<IR> ir_;
    CrossFade fade_;

    size_t stepsDone_; // of the current frame
    Spectra playingSums_;
    Spectra incomingSums_;
    bool hasOutput_ = false;

    PODArray<float, 1, size_t, AlignedAllocator<256>> work_;
    InstanceFDLJob job_;
};

} // namespace qeva
