#pragma once

#include "dsp/ChannelLayout.h"
#include "hrtf/SHHRTF.h"
#include "platform/PersistentPool.h"
#include "platform/Shared.h"
#include "platform/Time.h"
#include "render/LayoutDecoder.h"
#include "render/ReadyPairs.h"
#include "render/RenderPair.h"

namespace qeva {

/// What the renderer keeps of a listener: its render pairs, the ambisonic bus that they add up to,
/// and the way from there to its channels, binaural or for loudspeakers. Unless said otherwise, the
/// render lock guards it.
struct ListenerRenderState {
    ListenerRenderState(const RenderFormat& format, const ChannelLayout& listenerLayout,
                        uint32_t id);

    /// Null if the pair's index names none, another pair's, or one whose tail has run out.
    RenderPair* findRenderPair(const PropagationPair& pair) const;
    /// Whether the source feeds any of its pairs.
    bool hears(const SourceRenderState& source) const;
    /// Tells the pair its index.
    void addRenderPair(PropagationPair& pair, Shared<RenderPair> renderPair);
    /// Takes it from its sources and out of the convolution. What is returned holds the bulk of its
    /// memory: drop it outside the render lock.
    Shared<RenderPair> removeRenderPair(uint32_t index, Convolution& convolution);
    /// Removes all pairs, into `removed`, and the convolution context.
    void clear(Convolution& convolution, ArrayList<Shared<RenderPair>>& removed);

    /// An ambisonic listener gets the bus as it is.
    bool isDecoded() const { return layout.type() != ChannelLayout::Type::SphericalHarmonics; }
    bool isStale(const RenderPair& pair) const { return pair.stamp != stamp; }
    /// The context that a pair's convolution instance is in.
    size_t convolutionContextOf(const RenderPair& pair) const {
        return pair.convolutionContext != Convolution::none ? pair.convolutionContext
                                                            : convolutionContext;
    }

    // Fixed for its life.

    const uint32_t id;
    const ChannelLayout layout;
    /// In the frame of the head.
    const ChannelLayoutSH layoutSH;

    /// Counts the updates that have reached the listener, from whichever scene.
    uint32_t stamp = 0;
    Time lastUpdate; ///< by the clock, whatever time its scene gives to updates
    /// That of its pairs and its convolution context. It follows the context's at full updates, and
    /// is 0 before the first and while the listener isn't heard.
    float sampleRate = 0.0f;
    /// The background half of an update works on its pairs, so none may be removed.
    bool isInBackgroundUpdate = false;
    PersistentPool<Shared<RenderPair>, 3> renderPairs;
    ReadyPairs readyPairs;

    /// The paths and networks of a block, as spherical harmonics in the scene's axes. Convolution
    /// with the HRTF replaces each harmonic by its two ears.
    AudioBuffer shBus;
    /// Makes an ambisonic listener's bus as late as convolved pairs. Null until there may be some.
    Shared<DelayFilter> busDelay;
    LayoutDecoder decoder;
    size_t convolutionContext = Convolution::none;
    /// From the bus to the ears; only a binaural listener with an HRTF has one.
    size_t convolutionInstance = Convolution::none;
    /// A block in the listener's channels.
    AudioBuffer output;
    GainRamp gain;
    /// The time that the last read took, over the time that it sounds.
    float renderLoad = 0.0f;

    /// Lists for the block loop. They always have room for all pairs.
    ArrayList<RenderPair*> readPairs;
    ArrayList<Convolution::InstanceBuffer> instanceBuffers;

    /// The multiband HRTF, turned with the head, for impulse responses. The background half owns
    /// it.
    SHHRTF hrtf;

    /// What the synchronous half of an update prepares outside the render lock.
    struct SyncScratch {
        struct Member {
            uint32_t renderState;
            uint32_t id;
            float distance; ///< metres
            float gain;
            SourceRenderState* state;
        };

        /// Guards the rest. Only a listener that two scenes update at once ever waits for it.
        Mutex lock;
        /// For a listener that hasn't got its own yet.
        Shared<DelayFilter> busDelay;
        /// Both have an element for each of the listener's pairs.
        ArrayList<RenderPair*> found;
        ArrayList<Shared<RenderPair>> made;
        ArrayList<Shared<RenderPair>> removed;
        ArrayList<Member> members; ///< pair after pair
        ChannelLayoutSH rotatedLayoutSH;
        SHHRTF busHRTF; ///< the broadband HRTF, turned with the head
        AudioBuffer busIR;
    } sync;
};

} // namespace qeva
