/*
 * Convolves the input with one level's share of a response: both become spectra, whose products
 * are summed and transformed back. A frame goes through `beginFrame`, which copies the input,
 * `render`, which does the work in steps, and `endFrame`, which queues the result. The steps run
 * in order, as the first prepares the input and the response and the last makes the output.
 * `stepsDone_` records how far the frame is, so that a worker or the caller does just what is
 * left. `updateIR` writes only to the spare version of the response, and so can run beside them.
 */
#include "dsp/convolution/FDL.h"

#include <algorithm>
#include <span>

#include "dsp/convolution/SpectralProduct.h"

namespace qeva {

namespace {

size_t divideUp(size_t a, size_t b) { return (a + b - 1) / b; }

} // namespace

Convolution::FDL::FDL(const ContextFDL& level, const FFTSetup& fft, const InstanceRequest& channels)
    : level(level),
      fft_(fft),
      channels_(channels),
      input_(channels.inputChannelCount * level.fftSize),
      stepsDone_(level.stepsPerFrame()),
      job_(*this) {
    playingSums_.resize(channels.outputChannelCount, level.fftSize);
    incomingSums_.resize(channels.outputChannelCount, level.fftSize);
    work_.resize(level.fftSize);
    // The level ends where the next one starts. With sizes of 128 and 512 and a first size of 128,
    // it gets 6 frames and ends at 768, which is 2 * (512 - 128).
    if (!level.isLast()) input_.grow(2 * (level.nextSize - level.frameSize) / level.frameSize);
}

void Convolution::FDL::grow(size_t endOffset) {
    if (!level.isLast() || endOffset <= this->endOffset()) return;
    constexpr size_t framesAtOnce = 16; // lengths often creep up
    // For example, a level of 1024 that starts at 1792 and has no room yet needs 9 frames to reach
    // 10000. It gets 16 and ends at 18176.
    const size_t frames = divideUp(endOffset - this->endOffset(), level.frameSize);
    job_.done.wait();
    input_.grow(divideUp(frames, framesAtOnce) * framesAtOnce);
}

void Convolution::FDL::resetInput() {
    job_.done.wait();
    input_.clear();
    // Counts the frame as done, so that `render` does nothing until the next `beginFrame`.
    stepsDone_ = level.stepsPerFrame();
    hasOutput_ = false;
}

void Convolution::FDL::updateIR(const IRSpan& span, bool isFirst) {
    const auto [ir, wasWaiting] = ir_.beginUpdate();
    const size_t start = level.startOffset(), end = std::min(span.end, endOffset());
    const auto partitionsUpTo = [&](size_t t) {
        return divideUp(t - start, level.partitionSize());
    };
    // Also keeps `partitionsUpTo` from a `t` before the level's start, where the unsigned
    // difference would wrap around.
    const bool hasShare = std::max(start, span.begin) < end;
    ir.partitionCount = hasShare ? partitionsUpTo(end) : 0;
    ir.fadeSamples = span.fadeSamples;
    // The replaced response's flag is read before it is overwritten: if that one was the first and
    // never played, there is still nothing to fade from.
    ir.startsAtOnce = isFirst || (wasWaiting && ir.startsAtOnce);
    // Room for the longest, as lengths often vary.
    if (hasShare) ir.spectra.resize(partitionsUpTo(endOffset()) * irRows(), level.fftSize);

    for (size_t partition = 0; partition < ir.partitionCount; ++partition) {
        for (size_t row = 0; row < irRows(); ++row) {
            transformPartition(span, start + partition * level.partitionSize(),
                               span.firstChannel + row, ir.spectra.row(partition * irRows() + row));
        }
    }
    ir_.endUpdate();
}

void Convolution::FDL::transformPartition(const IRSpan& span, size_t start, size_t channel,
                                          float* spectrum) const {
    std::fill_n(spectrum, level.fftSize, 0.0f);
    // A channel that the buffer lacks stays silent.
    if (channel >= span.buffer.channels()) return;
    const float scale = span.gain / float(level.fftSize); // the transforms don't scale
    const float* source = span.buffer.channel(channel) + span.firstFrame;
    const size_t end = std::min(start + level.partitionSize(), span.end);
    // If the partition starts at 1792 and the span at 2000, the first source sample lands at index
    // 208. What follows the partition's length stays zero, as overlap-save needs.
    for (size_t t = std::max(start, span.begin); t < end; ++t)
        spectrum[t - start] = scale * source[t - span.begin];
    // No work buffer is passed, as `work_` belongs to rendering, which may be under way on another
    // thread.
    fft_.forward(spectrum, spectrum, nullptr, false);
}

void Convolution::FDL::beginFrame(const InputHistory& input) {
    newestInput_ = input_.addNew();
    for (size_t channel = 0; channel < channels_.inputChannelCount; ++channel)
        input.copyNewest(channel, level.firstSize, level.fftSize,
                         newestInput_ + channel * level.fftSize);
    const std::span samples(newestInput_, channels_.inputChannelCount * level.fftSize);
    const bool isSilent = std::ranges::all_of(samples, [](float x) { return x == 0.0f; });
    silentFrames_ = isSilent ? silentFrames_ + 1 : 0;
    stepsDone_ = 0;
}

void Convolution::FDL::render(size_t steps) {
    for (; stepsDone_ < steps; ++stepsDone_) {
        // A response is taken up only here, as all steps of a frame must multiply with the same
        // one.
        if (stepsDone_ == 0) {
            takeUpdate();
            // A silent frame is all zeros, and so is its spectrum.
            if (silentFrames_ == 0) transformInput();
        }
        if (hasSound()) {
            accumulate(ir_.playing(), playingSums_);
            if (ir_.isChanging()) accumulate(ir_.incoming(), incomingSums_);
        }
        if (stepsDone_ + 1 == level.stepsPerFrame()) completeOutput();
    }
}

void Convolution::FDL::endFrame(OutputQueue& output) {
    job_.done.wait();
    // Does nothing if a worker has rendered the frame.
    render(level.stepsPerFrame());
    if (!hasOutput_) return;
    for (size_t row = 0; row < channels_.outputChannelCount; ++row)
        output.add(row, playingSums_.row(row) + level.partitionSize(), level.frameSize);
}

void Convolution::FDL::takeUpdate() {
    if (!ir_.takeUpdate()) return;
    if (ir_.incoming().startsAtOnce)
        ir_.finishChange();
    else
        fade_.start(ir_.incoming().fadeSamples);
}

void Convolution::FDL::transformInput() {
    for (size_t channel = 0; channel < channels_.inputChannelCount; ++channel) {
        float* spectrum = newestInput_ + channel * level.fftSize;
        fft_.forward(spectrum, spectrum, work(), false);
    }
}

/// Does the current step's share of the products.
void Convolution::FDL::accumulate(const IR& ir, Spectra& sums) const {
    // Older input than there is has been silent.
    const size_t count =
        std::min(ir.partitionCount, divideUp(input_.size(), level.framesPerPartition()));
    // Each step starts where the one before ended: 10 partitions in 4 steps are split into 2, 3, 2
    // and 3.
    const size_t end = count * (stepsDone_ + 1) / level.stepsPerFrame();
    size_t partition = count * stepsDone_ / level.stepsPerFrame();
    for (; partition + 1 < end; partition += 2) multiplyPartitions<2>(ir, partition, sums);
    if (partition < end) multiplyPartitions<1>(ir, partition, sums);
}

template <size_t partitions>
void Convolution::FDL::multiplyPartitions(const IR& ir, size_t first, Spectra& sums) const {
    const size_t outputs = channels_.outputChannelCount;
    for (size_t row = 0; row < outputs;) {
        // Two outputs of the same input are done in one pass. With 2 inputs, 1 output per input
        // and 4 outputs, the rows use inputs 0, 1, 1, 1 and go as one, a pair and one.
        if (row + 1 < outputs && inputOf(row) == inputOf(row + 1)) {
            multiplyRows<partitions, 2>(ir, first, row, sums);
            row += 2;
        } else {
            multiplyRows<partitions, 1>(ir, first, row, sums);
            row += 1;
        }
    }
}

/// Multiplies some partitions with the input that is as much older as they are later.
template <size_t partitions, size_t rows>
void Convolution::FDL::multiplyRows(const IR& ir, size_t firstPartition, size_t firstRow,
                                    Spectra& sums) const {
    SpectralProduct<partitions, rows> product;
    for (size_t p = 0; p < partitions; ++p) {
        const size_t partition = firstPartition + p;
        // With a transform of 1024 and frames of 256, a partition spans 3 frames, so partition 2
        // meets the input from 6 frames ago.
        product.inputs[p] =
            input_[partition * level.framesPerPartition()] + inputOf(firstRow) * level.fftSize;
        for (size_t r = 0; r < rows; ++r) {
            const size_t irRow = std::min(firstRow + r, irRows() - 1);
            product.factors[p][r] = ir.spectra.row(partition * irRows() + irRow);
        }
    }
    for (size_t r = 0; r < rows; ++r) product.sums[r] = sums.row(firstRow + r);
    // The frame's first product overwrites the sums of the frame before, so they need no clearing.
    if (firstPartition == 0)
        product.write(level.fftSize);
    else
        product.add(level.fftSize);
}

void Convolution::FDL::completeOutput() {
    const bool isChanging = ir_.isChanging();
    hasOutput_ = hasSound() && (isChanging || ir_.playing().partitionCount != 0);
    for (size_t row = 0; hasOutput_ && row < channels_.outputChannelCount; ++row) {
        float* sum = playingSums_.row(row);
        transformBack(ir_.playing(), sum);
        if (!isChanging) continue;
        float* incoming = incomingSums_.row(row);
        transformBack(ir_.incoming(), incoming);
        fade_.mix(incoming + level.partitionSize(), sum + level.partitionSize(), level.frameSize);
    }
    // The fade moves on in silence too; otherwise the change would never end and no later response
    // could be taken up.
    if (isChanging && fade_.endFrame(level.frameSize)) ir_.finishChange();
}

void Convolution::FDL::transformBack(const IR& ir, float* sum) {
    // Without partitions nothing was written to the sum, which still holds old data. Zeros let a
    // fade start from or end in silence.
    if (ir.partitionCount == 0)
        std::fill_n(sum, level.fftSize, 0.0f);
    else
        fft_.inverse(sum, sum, work(), false);
}

} // namespace qeva
