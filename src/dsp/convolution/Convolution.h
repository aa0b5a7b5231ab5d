#pragma once

#include "dsp/AudioBuffer.h"
#include "math/FFTReal.h"
#include "platform/ArrayList.h"
#include "platform/Mutex.h"
#include "platform/PersistentPool.h"
#include "platform/ThreadPool.h"

namespace qeva {

/// Convolves signals of many channels with long impulse responses, which may change while they
/// play.
///
/// A response is cut into partitions that are multiplied as spectra: short ones at its start, so
/// that the sound comes soon, and longer ones later, so that it costs little (non-uniform
/// partitioned convolution). Instances are the convolvers. Those of one context are cut alike and
/// rendered together.
///
/// `convolve` takes turns with all other operations but one: `setIR` may run beside it, on several
/// threads for several instances, if the response fits into what `prepareIR` has reserved. Neither
/// waits for the other. Other instances and contexts may come, grow and go meanwhile.
class Convolution {
public:
    static constexpr size_t none = ~size_t(0);

    /// Durations are in seconds, and rounded down to powers of two in samples.
    struct ContextRequest {
        float sampleRate = 44100;
        /// How late the output is, whatever the length of the blocks; at least 128 samples.
        float firstPartitionDuration = 0.01f;
        /// Longer ones cost less, but then the tail of a new response is heard later.
        float largestPartitionDuration = 0.025f;
    };

    /// Each input feeds some consecutive outputs, the last input also all further ones. Each output
    /// has its own channel of the response; if they are too few the last serves the rest. A count
    /// of 0 means 1.
    struct InstanceRequest {
        size_t inputChannelCount = 1;
        size_t outputsPerInput = 1;
        size_t outputChannelCount = 1;
        size_t irChannelCount = 1;
    };

    /// Takes the frames [sourceStart, sourceEnd) of a buffer as a whole new impulse response, which
    /// is silent before and after.
    struct IRRequest {
        static constexpr size_t bufferEnd = ~size_t(0);

        size_t sourceStart = 0;
        size_t sourceEnd = bufferEnd;
        size_t destinationOffset = 0;  ///< The first taken sample's place in the response.
        size_t firstSourceChannel = 0; ///< It becomes the response's first channel.
        float gain = 1;
        float transitionTime = 0.02f; ///< Seconds of cross-fade from the response before.
    };

    /// An instance's share of a block. Input and output may be the same buffer.
    struct InstanceBuffer {
        size_t id = none;
        const AudioBuffer* input = nullptr; ///< With all channels and at least as many frames.
        AudioBuffer* output = nullptr;      ///< Gets the shape of the result.
    };

    class Remains;

    Convolution();
    ~Convolution();
    Convolution(const Convolution&) = delete;
    Convolution& operator=(const Convolution&) = delete;

    /// Threads take over the longest partitions. Without them `convolve` does all by itself.
    void setThreadCount(size_t count);

    /// Samples by which all output of such a context is late.
    static size_t latency(const ContextRequest& request);
    size_t newContext(const ContextRequest& request);
    bool deleteContext(size_t context);
    void clearContexts();
    size_t getContextCount() const;

    /// `none` if there is no such context.
    size_t newInstance(size_t context, const InstanceRequest& request);
    /// With `remains`, the bulk of its memory is left in those.
    bool deleteInstance(size_t context, size_t instance, Remains* remains = nullptr);
    void clearInstances(size_t context);
    size_t getInstanceCount() const;
    size_t getInstanceCount(size_t context) const;

    /// Makes room for a response that is set with this request. That isn't heard while the instance
    /// plays. Reserves nothing up to the buffer's end, as there is no buffer yet. False without
    /// such an instance.
    bool prepareIR(size_t context, size_t instance, const IRRequest& request);
    /// False without such an instance.
    ///
    /// Levels of partitions take their share of a new response one by one, each at its own pace.
    /// One that has yet to take the response before gets this one instead.
    bool setIR(size_t context, size_t instance, const AudioBuffer& ir, const IRRequest& request);
    /// Forgets what the instance has heard, as if its input had been silent. Output that is already
    /// complete still comes.
    bool resetInput(size_t context, size_t instance);

    /// Renders a block of all these instances. Ones that don't exist leave their buffers alone, and
    /// ones without a response are silent. For those that aren't in the list time stands still.
    /// False without such a context or without a list.
    bool convolve(size_t context, const InstanceBuffer* elements, size_t count, size_t frames);

private:
    struct Context;
    struct ContextFDL;
    class Instance;
    class FDL;
    struct IRSpan;
    using FFTSetup = math::FFTRealBase<float>::Setup;

    Instance* findInstance(size_t context, size_t instance);
    void setInstanceIRLength(const Context& context, Instance& instance, size_t length);
    const FFTSetup& getFFT(size_t size);

    ArrayList<math::FFTReal<float>*> ffts_;
    ThreadPool threadPool_;
    PersistentPool<Context, 1, size_t> contexts_;
    Mutex additionLock_; // guards the tables of contexts and instances, which move as they grow
};

/// The spectra of a deleted instance. Freeing a long response's takes tenths of a millisecond, so
/// a caller that deletes under the audio thread's lock lets these go after it.
class Convolution::Remains {
public:
    Remains() = default;
    Remains(const Remains&) = delete;
    ~Remains();

private:
    friend Instance;
    ArrayList<FDL*> levels_;
};

} // namespace qeva
