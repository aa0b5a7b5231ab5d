#pragma once

#include <optional>
#include <span>

#include "ir/PressureIR.h"
#include "platform/ThreadPool.h"
#include "render/ListenerRenderState.h"
#include "render/PairReverberation.h"

namespace qeva {

class PropagationScene;
struct PropagationListener;

/// Turns a context's traced scenes into sound: binaural, ambisonic or for loudspeakers. It owns a
/// render state for each source and listener. The two halves of a scene's update tune them, and
/// reads render them block by block.
///
/// The audio thread holds the render lock for a whole call and waits for it, so everyone else holds
/// it only to hand over numbers. The pool lock guards no more than the tables of states, and comes
/// second. Reads allocate and free nothing.
class Renderer {
public:
    Renderer(const FrequencyBands& bands, size_t directSHOrder, size_t reverbSHOrder,
             Mutex& renderLock, Mutex& poolLock);

    // Renderer.cpp: the states, by their indices. These take the locks that they need.

    uint32_t newSourceRenderState(uint32_t id);
    uint32_t newListenerRenderState(const ChannelLayout& layout, uint32_t id);
    /// The source leaves its pairs at once, and its block is dropped.
    void resetSourceRenderState(uint32_t index, uint32_t newId);
    /// Drops all sources' blocks, and resets all pairs as if their modes had been idle.
    void forgetSound();
    /// Jobs that delete a state, and themselves with it. They are to run after the background
    /// halves that may use it.
    ThreadPool::Job& sourceDeleter(uint32_t index);
    ThreadPool::Job& listenerDeleter(uint32_t index);
    /// How many render pairs the listener keeps ready. True if `tendReadyPairs` has work.
    bool setReadyPairs(uint32_t listener, size_t count, float sampleRate);
    /// A step of that work, in the background: makes a pair, or frees one if none is missing. False
    /// if all is done.
    bool tendReadyPairs();

    /// Null when there is no such state. A state is not deleted while the render lock is held.
    SourceRenderState* findSource(uint32_t index);
    ListenerRenderState* findListener(uint32_t index);

    // SyncRenderUpdate.cpp and AsyncRenderUpdate.cpp: they take the locks that they need.

    struct SyncUpdate {
        float timeStep; ///< seconds since the scene's last update, be that full or light
        bool isFull;
        float gainScale;
    };
    /// The end of an update's synchronous half, on the caller's copy of the scene: render pairs
    /// come and go, and get their sources, pre-delays and direct paths; heads turn.
    void updateSync(const PropagationScene& scene, const SyncUpdate& update);
    /// The end of the background half, on its copy: modes, early reflections and reverberation. One
    /// runs at a time, up to `endAsyncUpdate`. Returns the sum of the listeners' render loads.
    float updateAsync(const PropagationScene& scene);

    struct InstanceID {
        size_t context;
        size_t instance;
    };
    /// An impulse response to build, and the convolution instance that is to play it.
    struct PairIR {
        PressureIRRequest request;
        InstanceID target;
    };
    /// What `updateAsync` leaves to be done: one for each pair that is heard by convolution.
    std::span<const PairIR> pendingIRs() const { return {pendingIRs_.data(), pendingIRs_.size()}; }
    /// Builds one and hands it over, beside other builds and beside reads. It takes no lock.
    void updatePairIR(const PairIR& ir, IRThreadData& thread);
    /// When all are built. New pairs take theirs up, and render pairs can be deleted again.
    void endAsyncUpdate();

    // BlockLoop.cpp: the caller holds the render lock.

    /// Adds what the listener hears, but for sources that have an output of their own.
    void readListenerAudio(ListenerRenderState& listener, WeakAudioBuffer& output);
    /// Overwrites the output with what the listener hears of such a source.
    void readSourceAudio(const SourceRenderState& source, ListenerRenderState& listener,
                         WeakAudioBuffer& output);

private:
    class ListenerUpdate;

    /// A state in its table.
    template <typename State>
    struct Slot final : ThreadPool::Job {
        Slot(Renderer& renderer, Shared<State> state)
            : renderer(renderer), state(std::move(state)) {}
        void execute() override { renderer.deleteState(*this); }

        Renderer& renderer;
        Shared<State> state;
        uint32_t index = 0;
    };

    template <typename State>
    uint32_t addState(PersistentPool<Slot<State>, 3>& table, Shared<State> state);
    void deleteState(Slot<SourceRenderState>& slot);
    void deleteState(Slot<ListenerRenderState>& slot);
    void dropFromAllPairs(const SourceRenderState& source);
    /// For an update, which works on the state outside the locks.
    Shared<ListenerRenderState> shareListener(uint32_t index, uint32_t id);

    /// What all its convolution contexts have in common.
    static Convolution::ContextRequest convolutionAt(float sampleRate);
    void updateListenerAsync(const PropagationScene& scene, const PropagationListener& record,
                             ListenerRenderState& listener);
    std::optional<InstanceID> updatePairAsync(ListenerRenderState& listener,
                                              const PropagationPair& pair);
    void prepareConvolution(ListenerRenderState& listener, const PropagationPair& pair,
                            RenderPair& renderPair);

    void renderAudio(ListenerRenderState& listener, const SourceRenderState* source,
                     WeakAudioBuffer& output);
    void renderParametric(ListenerRenderState& listener, size_t frames);
    void renderConvolution(ListenerRenderState& listener, bool withBus, size_t frames);

    const RenderFormat format_;
    Mutex& renderLock_;
    Mutex& poolLock_;

    /// Of its calls, only `setIR` may run outside the render lock.
    Convolution convolution_;
    PersistentPool<Slot<SourceRenderState>, 3> sources_;
    PersistentPool<Slot<ListenerRenderState>, 3> listeners_;

    // The block loop's.
    PathRenderer::Scratch pathScratch_;
    AudioBuffer fadingField_; ///< one pair's share of the bus, while it ramps or is metered

    // The background half's.
    PairReverberation::Scratch reverberationScratch_;
    ArrayList<Shared<ListenerRenderState>> updatedListeners_;
    ArrayList<PairIR> pendingIRs_;
};

} // namespace qeva
