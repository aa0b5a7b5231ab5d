/*
 * Cuts a convolver's blocks into frames of the first level, whatever their length, and runs the
 * levels at the end of each. Input goes into a history that all levels read, and they add their
 * results to one output queue. `position_` alone decides when a level begins and ends its frames.
 */
#include "dsp/convolution/Instance.h"

namespace qeva {

Convolution::Instance::Instance(const InstanceRequest& request, size_t position)
    : channels{std::max<size_t>(1, request.inputChannelCount),
               std::max<size_t>(1, request.outputsPerInput),
               std::max<size_t>(1, request.outputChannelCount),
               std::max<size_t>(1, request.irChannelCount)},
      input_(channels.inputChannelCount),
      output_(channels.outputChannelCount),
      position_(position) {}

Convolution::Instance::~Instance() {
    for (FDL* level : levels_) Allocator::destroy(level);
}

void Convolution::Instance::addLevel(const ContextFDL& level, const FFTSetup& fft) {
    levels_.addNew(Allocator::create<FDL>(level, fft, channels));
    input_.grow(level.firstSize + level.fftSize);
    output_.grow(level.frameSize);
}

void Convolution::Instance::resetInput() {
    input_.clear();
    for (FDL* level : levels_) level->resetInput();
}

void Convolution::Instance::leaveLevelsTo(Remains& remains) { std::swap(levels_, remains.levels_); }

Convolution::Remains::~Remains() {
    for (FDL* level : levels_) Allocator::destroy(level);
}

void Convolution::Instance::updateIR(const IRSpan& span) {
    // The flag changes only after the loop, so that all levels treat the first response alike.
    for (FDL* level : levels_) level->updateIR(span, !hasResponse_);
    hasResponse_ = true; // also if it is empty: the next one may find the input playing
}

void Convolution::Instance::convolve(const AudioBuffer& input, AudioBuffer& output,
                                     size_t firstFrame, size_t frames, ThreadPool* threadPool) {
    if (levels_.isEmpty()) {
        for (size_t channel = 0; channel < channels.outputChannelCount; ++channel)
            std::fill_n(output.channel(channel) + firstFrame, frames, 0.0f);
        return;
    }
    const size_t firstSize = levels_[0]->level.frameSize;
    while (frames > 0) {
        // Stops at the next frame boundary: from position 100, with frames of 128, 300 samples are
        // cut into 28, 128, 128 and 16.
        const size_t n = std::min(frames, firstSize - position_ % firstSize);
        // The input must be stored before the output is taken, which overwrites it if both are one
        // buffer.
        input_.append(input, firstFrame, n);
        output_.take(output, firstFrame, n);
        position_ += n;
        firstFrame += n;
        frames -= n;
        if (position_ % firstSize == 0) renderFDLFrame(threadPool);
    }
}

/// Runs at the end of each of the first level's frames.
void Convolution::Instance::renderFDLFrame(ThreadPool* threadPool) {
    for (FDL* fdl : levels_) {
        const ContextFDL& level = fdl->level;
        const bool isOnThreadPool = threadPool && level.isLast();
        // With a level of 512 and a first size of 128, position 1024 gives step 0, 1152 step 1 and
        // 1408 step 3, where the frame ends. A worker has until then for the whole frame.
        const size_t step = position_ % level.frameSize / level.firstSize;
        if (step == 0) {
            fdl->beginFrame(input_);
            if (isOnThreadPool) fdl->renderOn(*threadPool);
        }
        if (!isOnThreadPool) fdl->render(step + 1);
        if (step + 1 == level.stepsPerFrame()) fdl->endFrame(output_);
    }
}

} // namespace qeva
