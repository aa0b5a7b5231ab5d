#pragma once

#include <cstdint>

#include "dsp/AudioBuffer.h"
#include "render/BandRing.h"
#include "render/GlidingGains.h"
#include "scene/Tuning.h"

namespace qeva {

/// Plays a pair's direct sound and its strongest early reflections. Each path is a tap on the
/// pair's ring, with a gain for every band in every ambisonic channel.
///
/// Delays glide, which is heard as Doppler shift; gains ramp; a path that is no longer reported
/// fades out. Only the constructor allocates.
class PathRenderer {
public:
    struct Configuration {
        size_t bandCount;
        size_t directHarmonics;
        size_t reflectionHarmonics;
        GlidingDelay::Limits limits;
        float rampTime; ///< seconds
    };

    /// How sound arrives along one path.
    struct Arrival {
        float delay;     ///< seconds; beyond the limit it is the limit
        float delayRate; ///< seconds per second
        /// A band vector for each harmonic that the path has.
        const math::Vector4* gains;
    };

    /// What the paths' taps are read into. One serves all renderers that take turns.
    class Scratch {
    public:
        explicit Scratch(size_t bandCount);

    private:
        friend PathRenderer;
        PODArray<math::Vector4, 2, size_t, AlignedAllocator<64>> taps_;
    };

    explicit PathRenderer(const Configuration& configuration);

    /// A new direct path fades in, unless it comes `atOnce`.
    void setDirect(const Arrival& arrival, bool atOnce);
    /// The direct path fades out with the next `fadeUnreported`, unless it is set again before.
    void loseDirect() { paths_[0].isReported = false; }

    /// The key tells a reflection from update to update. A new one fades in, and so does one whose
    /// delay has jumped, while it fades out where it was.
    void setReflection(uint32_t key, const Arrival& arrival);
    /// Ends an update: reflections that it hasn't set fade out.
    void fadeUnreported();

    /// Adds the paths of the ring's last block to a sound field that has all their harmonics.
    void render(const BandRing& ring, AudioBuffer& field, Scratch& scratch);

    /// In place of `render` for a block of a ring that is silent: all delays and gains move on.
    void skip(size_t frames);

    /// Those that fade out included.
    size_t pathCount() const;

private:
    /// The direct one, an update's reflections, and those of two updates before that still fade.
    /// When updates come faster yet, a reflection waits for a later one.
    static constexpr size_t maxPaths = 1 + 3 * tuning::maxEarlyReflectionsPerPair;

    struct Path {
        enum class State : uint8_t { unused, playing, fading };

        GlidingDelay delay;
        GlidingGains gains; ///< harmonic by harmonic; 0 while it is unused
        uint32_t key = 0;
        State state = State::unused;
        bool isReported = false;
        bool hasBeenHeard = false;
    };

    /// The paths that sound in a block.
    struct Taps {
        Path* paths[maxPaths];
        GlidingDelay::Tap delays[maxPaths];
        size_t count = 0;
    };

    float limited(float delay) const;
    void set(Path& path, const Arrival& arrival, size_t rampFrames);
    void fadeOut(Path& path);
    static void endBlock(Path& path);
    template <size_t GroupCount>
    static void mix(const Taps& taps, const Scratch& scratch, AudioBuffer& field, size_t offset,
                    size_t frames);

    const size_t bandCount_;
    const GlidingDelay::Limits limits_;
    const size_t rampFrames_;
    Path paths_[maxPaths]; ///< the first is the direct one
};

} // namespace qeva
