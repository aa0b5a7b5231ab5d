#pragma once

#include "dsp/AudioBuffer.h"
#include "hrtf/HRTF.h"

namespace qeva {

/// Where one thread builds pressure impulse responses. All of it only grows, and nothing in it has
/// a meaning from one build to the next.
struct IRThreadData {
    /// The scratch as one record of plain floats, which hold anything.
    template <typename Layout>
    Layout& scratchAs() {
        static_assert(std::is_trivially_copyable_v<Layout> && alignof(Layout) <= 64);
        scratch.resize(sizeof(Layout) / sizeof(float));
        return *reinterpret_cast<Layout*>(scratch.data());
    }

    /// The finished response.
    AudioBuffer irBuffer;
    PODArray<float, 1, size_t, AlignedAllocator<64>> scratch;

    // An interpolated HRTF, with an element for each channel of its set.
    PODArray<float*> hrtfTaps; ///< point into the scratch
    PODArray<float> hrtfDelays;
    HRTF::ThreadLocalData hrtfThreadData;
};

} // namespace qeva
