#pragma once

#include <cfloat>

#include "dsp/DelayFilter.h"
#include "dsp/convolution/Convolution.h"
#include "render/GainRamp.h"
#include "render/NestedAllPassReverb.h"
#include "render/ObservedSpeed.h"
#include "render/PathRenderer.h"
#include "render/RenderFormat.h"
#include "render/SourceRenderState.h"
#include "render/TailMeter.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

/// One of the sources that feed a render pair.
struct RenderPairSource {
    SourceRenderState* source;
    SourceRenderState::Cursor cursor;
    GainRamp gain;
    /// The listener's when an update last found the source in this pair.
    uint32_t stamp = 0;
    float distance = 0.0f;     ///< metres from the listener, in that update
    float wantedGain = 0.0f;   ///< by that update
    float gainLimit = FLT_MAX; ///< while the impulse response is that of a nearer place
    /// Its first frame is still to come, at full gain.
    bool startsAtOnce;
};

/// The sound of one `PropagationPair`: its sources are mixed and delayed by their travel time, and
/// then heard either by convolution or parametrically, through paths and a reverberation network.
///
/// It outlives its propagation pair. Once updates no longer find that, it is stale: its sources
/// fade out, what it holds rings out, and it is finished. The render lock guards all of it.
struct RenderPair {
    using Mode = PropagationPair::Mode;

    /// Allocates all that parametric rendering will need: build it outside the render lock.
    RenderPair(const RenderFormat& format, float sampleRate, size_t outputChannelCount);

    // For updates.

    /// Null if the source doesn't feed it.
    RenderPairSource* findSource(const SourceRenderState& source);
    RenderPairSource* addSource(SourceRenderState& source, float gain, bool fadesIn);
    /// Keeps the entry from going stale, and lets its gain glide.
    void steerSource(RenderPairSource& entry, float gain, uint32_t listenerStamp);
    /// The same after a respawn or a camera cut. The gain makes up for the distance, but the
    /// impulse response is still that of the last place: by that of a near one, a source that is
    /// far away now would burst out. So its gain rises once the new response is there.
    void steerAfterJump(RenderPairSource& entry, float gain, bool isNearer, uint32_t listenerStamp);
    /// Cuts the source off without a fade.
    void dropSource(const SourceRenderState& source);
    void dropAllSources();

    /// By how many seconds the sources' travel times have fallen since the last update.
    struct Approach {
        float least;
        float typical;  ///< the mean; if only some have jumped, what all have done
        float timeStep; ///< seconds since then; 0 if none of the sources was there
        bool isRespawn; ///< or a camera cut
    };
    /// The delay in seconds, and its rate in seconds per second by the reported velocities.
    ///
    /// The delay glides to its target. When the rate is that of a fast source, it follows the rate,
    /// as far as `approach` bears it out. When the sources have jumped nearer, it falls at once: a
    /// glide would be late for half a minute. It never grows at once, since that would repeat what
    /// has just been heard.
    void setPreDelay(float delay, float rate, const Approach& approach);

    /// Cross-fades from where the gains stand.
    void fadeToMode(Mode newMode, float seconds);
    /// Starts the long cross-fade of a pair that plays on, unless it leads there already. True if
    /// the mode's way of rendering has been idle, and so still holds the sound of long ago.
    bool changeMode(Mode newMode);
    /// After a background half: sources that had jumped away get the gain that they want, and a new
    /// pair that has got its first impulse response goes over to convolution. If it is being heard,
    /// then by a short cross-fade, since the two direct sounds together are a comb filter.
    void takeUpResponse();
    /// Forgets the sound in the ring, its crossover and the network.
    void resetParametric();

    // For the block loop.

    /// Counts down the time that a stale pair's last sound travels and rings, and then fades the
    /// pair out.
    void ringOut(size_t frames);
    /// Lets that fade begin with the next block, whatever the pre-delay.
    void endTail() { tailTime = -FLT_MAX; }
    /// Fills `signal` with the sources' next frames. Stale entries fade out and leave. A block
    /// beyond ±1e30 counts as silence.
    void mixInputs(uint32_t listenerStamp, size_t frames);
    /// Adds the paths and the reverberation of `signal` to a sound field, at full gain. A pair that
    /// has rung out costs next to nothing until its next sound: most talkers of a crowd are silent.
    void renderParametric(AudioBuffer& field, PathRenderer::Scratch& scratch);

    bool isConvolved() const {
        return convolutionInstance != Convolution::none && !convolutionGain.isSilent();
    }
    /// Nothing of it is heard any more. It waits for a full update to delete it.
    bool isFinished() const {
        return hasRungOut && parametricGain.isSilent() && convolutionGain.isSilent();
    }

    const float sampleRate;
    /// Only ever compared: it may be gone.
    const PropagationPair* owner = nullptr;
    /// It is heard in reads of its source, and not in those of the listener.
    bool perSource = false;
    /// That source, which may have left `sources` while the pair rings out.
    const SourceRenderState* ownSource = nullptr;
    GainRamp listenerGain; ///< in that source's reads
    /// Seconds of updates since the sound of the last of them ended. There was none yet.
    float pauseTime = FLT_MAX;

    /// The listener's when an update last found its propagation pair.
    uint32_t stamp = 0;
    /// Seconds that it would ring on, after the pre-delay, if its sources fell silent now.
    float tailTime = 0.0f;
    /// The tail is over. No update takes it up again.
    bool hasRungOut = false;
    TailMeter tailMeter; ///< runs only while it is one of very many that ring out
    /// Whether a read has rendered it since the last update, and else for how many seconds of
    /// updates none has while it was stale.
    bool wasRead = false;
    float unreadTime = 0.0f;
    bool hasEverBeenRead = false; ///< as far as updates have seen

    ArrayList<RenderPairSource, uint32_t> sources;
    /// Mono, until convolution replaces it by a channel for each of the listener's.
    AudioBuffer signal;
    DelayFilter preDelay;

    /// Convolution is silent until a background half has built an impulse response. So a new pair
    /// is parametric, with its direct path alone, until its first background half is done with it.
    enum class Start { unheard, heard, over } start = Start::unheard;
    /// The running background half, or the last one, has traced the sources since their last jump.
    bool isPlaceTraced = false;
    /// Where the running cross-fade leads, or the last one has ended.
    Mode targetMode = Mode::binned;

    GainRamp parametricGain;
    BandRing ring;
    PathRenderer pathRenderer;
    NestedAllPassReverb reverb;

    GainRamp convolutionGain;
    /// Only a per-source pair has a context of its own; other instances are in the listener's.
    size_t convolutionContext = Convolution::none;
    size_t convolutionInstance = Convolution::none;
    /// Of its instance, once that is deleted: they go with the pair, outside the render lock.
    Convolution::Remains convolutionRemains;

private:
    void removeEntry(uint32_t index);
    void cutGains();
    /// Listens to `signal`, once for each block.
    bool isIdle();

    /// How many times the pair could have rung out since its last sound. Seconds wouldn't do: a
    /// listener may leave a hall that still rings for a dry room, and come back.
    float silentTails_ = 0.0f;
    float silentTime_ = 0.0f; ///< seconds since then
    bool holdsSound_ = false; ///< in its ring and network

    ObservedSpeed speed_; ///< counts only while the sources are reported to be fast
};

} // namespace qeva
