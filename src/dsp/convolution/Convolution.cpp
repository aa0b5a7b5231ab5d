/*
 * Looks up contexts and instances by id and passes blocks of audio and new responses on to them;
 * an unknown id makes a call do nothing. A response goes through `setIR`, which first makes room
 * level by level and then has each level transform its share. `convolve` feeds the listed
 * instances in short turns. FFT setups are shared by all contexts, and the levels keep references
 * to them and to queued jobs, so contexts must go before both.
 */
#include "dsp/convolution/Convolution.h"

#include <algorithm>
#include <mutex>
#include <span>

#include "dsp/convolution/Context.h"
#include "platform/DenormalGuard.h"

namespace qeva {

Convolution::Convolution() : threadPool_("QEVA Convolution") {}

Convolution::~Convolution() {
    // Levels refer to the FFT setups, and destroying a level waits for its job, which may still
    // use one. So the contexts go first.
    contexts_.clear();
    for (math::FFTReal<float>* fft : ffts_) Allocator::destroy(fft);
}

void Convolution::setThreadCount(size_t count) {
    // A long frame spans several blocks, so its job may still be queued or running between two
    // calls of `convolve`.
    threadPool_.finishJobs();
    threadPool_.setThreadCount(count);
}

size_t Convolution::latency(const ContextRequest& request) {
    return 2 * Context(request).firstSize;
}

size_t Convolution::newContext(const ContextRequest& request) {
    const std::lock_guard lock(additionLock_);
    return contexts_.addNew(request);
}

bool Convolution::deleteContext(size_t context) {
    if (!contexts_.contains(context)) return false;
    contexts_.remove(context);
    return true;
}

void Convolution::clearContexts() { contexts_.clear(); }

size_t Convolution::getContextCount() const { return contexts_.size(); }

size_t Convolution::newInstance(size_t context, const InstanceRequest& request) {
    if (!contexts_.contains(context)) return none;
    auto& instances = contexts_[context].instances;
    const std::lock_guard lock(additionLock_);
    // The start position staggers the long frames. With a first size of 128, the fourth instance
    // starts at 384 and begins its first frame of 1024 after 640 samples, the first instance after
    // 1024.
    return instances.addNew(request, instances.size() * contexts_[context].firstSize);
}

bool Convolution::deleteInstance(size_t contextId, size_t instanceId, Remains* remains) {
    Instance* instance = findInstance(contextId, instanceId);
    if (!instance) return false;
    // This must come before the removal, which then finds no levels to free. A worker may still be
    // rendering one of them; destroying the remains waits for it.
    if (remains) instance->leaveLevelsTo(*remains);
    contexts_[contextId].instances.remove(instanceId);
    return true;
}

void Convolution::clearInstances(size_t context) {
    if (contexts_.contains(context)) contexts_[context].instances.clear();
}

size_t Convolution::getInstanceCount() const {
    size_t count = 0;
    for (const Context& context : contexts_) count += context.instances.size();
    return count;
}

size_t Convolution::getInstanceCount(size_t context) const {
    return contexts_.contains(context) ? contexts_[context].instances.size() : 0;
}

bool Convolution::prepareIR(size_t contextId, size_t instanceId, const IRRequest& request) {
    Instance* instance = findInstance(contextId, instanceId);
    if (!instance) return false;
    // Leaving out `sourceStart` reserves too much rather than too little: for the source frames
    // [1000, 5000) there is room for 5000, while `setIR` fills 4000.
    if (request.sourceEnd != IRRequest::bufferEnd)
        setInstanceIRLength(contexts_[contextId], *instance,
                            request.destinationOffset + request.sourceEnd);
    return true;
}

bool Convolution::setIR(size_t contextId, size_t instanceId, const AudioBuffer& ir,
                        const IRRequest& request) {
    Instance* instance;
    const Context* context;
    {
        // Only the lookup is locked. The pointers are used after it, so contexts and instances
        // have to stay in place while others are added.
        const std::lock_guard lock(additionLock_);
        instance = findInstance(contextId, instanceId);
        if (!instance) return false;
        context = &contexts_[contextId];
    }
    // A range beyond the buffer shrinks, if need be to an empty response. With 1000 frames, a
    // start of 200 and an offset of 500, the response fills [500, 1300).
    const size_t sourceEnd = std::min(request.sourceEnd, ir.frames());
    const size_t sourceStart = std::min(request.sourceStart, sourceEnd);
    const size_t begin = request.destinationOffset, end = begin + sourceEnd - sourceStart;
    // With enough room reserved this changes nothing. Otherwise it alters the levels that
    // `convolve` walks through, so the two must not overlap then.
    setInstanceIRLength(*context, *instance, end);
    instance->updateIR({ir, sourceStart, request.firstSourceChannel, begin, end, request.gain,
                        request.transitionTime * context->sampleRate});
    return true;
}

bool Convolution::resetInput(size_t contextId, size_t instanceId) {
    Instance* instance = findInstance(contextId, instanceId);
    if (instance) instance->resetInput();
    return instance;
}

bool Convolution::convolve(size_t contextId, const InstanceBuffer* elements, size_t count,
                           size_t frames) {
    if (!contexts_.contains(contextId) || !elements) return false;
    const DenormalGuard guard;
    Context& context = contexts_[contextId];
    const auto forEachElement = [&](auto run) {
        for (const InstanceBuffer& element : std::span(elements, count)) {
            if (element.input && element.output && context.instances.contains(element.id))
                run(context.instances[element.id], element);
        }
    };

    // Where both are one buffer, the output must neither shorten nor move the input yet.
    forEachElement([&](Instance& instance, const InstanceBuffer& element) {
        const auto& channels = instance.channels;
        element.output->resize(std::max(channels.inputChannelCount, channels.outputChannelCount),
                               frames);
    });
    // The instances take turns, so that with threads all have their long frames under way at once.
    ThreadPool* threadPool = threadPool_.getThreadCount() > 0 ? &threadPool_ : nullptr;
    for (size_t done = 0; done < frames;) {
        // 300 frames with a first size of 128 are done in turns of 128, 128 and 44.
        const size_t n = std::min(frames - done, context.firstSize);
        forEachElement([&](Instance& instance, const InstanceBuffer& element) {
            instance.convolve(*element.input, *element.output, done, n, threadPool);
        });
        done += n;
    }
    forEachElement([&](Instance& instance, const InstanceBuffer& element) {
        element.output->resize(instance.channels.outputChannelCount, frames);
    });
    return true;
}

Convolution::Instance* Convolution::findInstance(size_t context, size_t instance) {
    if (!contexts_.contains(context)) return nullptr;
    auto& instances = contexts_[context].instances;
    return instances.contains(instance) ? &instances[instance] : nullptr;
}

void Convolution::setInstanceIRLength(const Context& context, Instance& instance, size_t length) {
    // Only the last level can grow, so the loop goes on until it gets there. With levels of 128
    // and 512, a length of 3000 adds the first, which ends at 768, then the last, which grows by
    // 16 frames to end at 8960. A length of 0 adds none.
    for (size_t index = 0; instance.irCapacity() < length; ++index) {
        if (index == instance.levelCount()) {
            const ContextFDL level = context.getLevel(index, length);
            instance.addLevel(level, getFFT(level.fftSize));
        }
        instance.growLevel(index, length);
    }
}

const Convolution::FFTSetup& Convolution::getFFT(size_t size) {
    // The list holds pointers, so a setup stays where it is when the list grows.
    for (const math::FFTReal<float>* fft : ffts_)
        if (size_t(fft->setup.N) == size) return fft->setup;
    return (*ffts_.addNew(Allocator::create<math::FFTReal<float>>(int(size))))->setup;
}

} // namespace qeva
