/*
 * Adds, finds, resets and deletes the render states of sources and listeners in two tables, and
 * keeps spare render pairs in stock for listeners. Where a method needs both locks, it takes the
 * render lock first and the pool lock second. A new state is built before it enters its table. A
 * deleted one is moved out under the locks into a local that was declared before them, so its
 * memory is freed only once they are released.
 */
#include "render/Renderer.h"

#include <mutex>

// States are built before the locks are taken, and freed after they are released.

namespace qeva {

Renderer::Renderer(const FrequencyBands& bands, size_t directSHOrder, size_t reverbSHOrder,
                   Mutex& renderLock, Mutex& poolLock)
    : format_(bands, directSHOrder, reverbSHOrder),
      renderLock_(renderLock),
      poolLock_(poolLock),
      pathScratch_(bands.size()) {
    // Sized for the longest block here, so that a read never has to allocate it.
    fadingField_.resize(format_.busHarmonics(), tuning::maxBlockFrames);
}

template <typename State>
uint32_t Renderer::addState(PersistentPool<Slot<State>, 3>& table, Shared<State> state) {
    // The slot learns its index only after it is in the table. The lock covers both steps, so no
    // other thread finds a slot whose index is still 0.
    std::lock_guard lock(poolLock_);
    const uint32_t index = table.addNew(*this, std::move(state));
    table[index].index = index;
    return index;
}

uint32_t Renderer::newSourceRenderState(uint32_t id) {
    return addState(sources_, makeShared<SourceRenderState>(id));
}

uint32_t Renderer::newListenerRenderState(const ChannelLayout& layout, uint32_t id) {
    return addState(listeners_, makeShared<ListenerRenderState>(format_, layout, id));
}

void Renderer::resetSourceRenderState(uint32_t index, uint32_t newId) {
    std::lock_guard render(renderLock_), pool(poolLock_);
    SourceRenderState& source = *sources_[index].state;
    // Pairs know a source by its address, which stays the same here. If it kept its entries, the
    // new sound would go on with the old one's cursors and gains.
    dropFromAllPairs(source);
    source.dropBlock();
    source.generation = newId;
}

// Clears each pair's parametric and convolution inputs alike, whichever of them is heard, since a
// later cross-fade could bring up old sound from the other.
void Renderer::forgetSound() {
    std::lock_guard render(renderLock_), pool(poolLock_);
    for (Slot<SourceRenderState>& source : sources_) source.state->dropBlock();
    for (Slot<ListenerRenderState>& slot : listeners_) {
        ListenerRenderState& listener = *slot.state;
        convolution_.resetInput(listener.convolutionContext, listener.convolutionInstance);
        if (listener.busDelay) listener.busDelay->reset();
        for (Shared<RenderPair>& pair : listener.renderPairs) {
            pair->preDelay.reset();
            pair->resetParametric();
            convolution_.resetInput(listener.convolutionContextOf(*pair),
                                    pair->convolutionInstance);
        }
    }
}

// The index must exist. The reference is used after the lock is released, so it relies on the slot
// keeping its address until the job has run.
ThreadPool::Job& Renderer::sourceDeleter(uint32_t index) {
    std::lock_guard lock(poolLock_);
    return sources_[index];
}

ThreadPool::Job& Renderer::listenerDeleter(uint32_t index) {
    std::lock_guard lock(poolLock_);
    return listeners_[index];
}

void Renderer::deleteState(Slot<SourceRenderState>& slot) {
    Shared<SourceRenderState> source;
    std::lock_guard render(renderLock_), pool(poolLock_);
    source = std::move(slot.state);
    // Entries hold a plain pointer to the source and count down its `pairCount` when they leave,
    // so they must go while it still exists.
    dropFromAllPairs(*source);
    // This ends the slot whose `execute` is still running, so nothing may touch `slot` afterwards.
    sources_.remove(slot.index);
}

void Renderer::deleteState(Slot<ListenerRenderState>& slot) {
    Shared<ListenerRenderState> listener;
    // Receives the pairs from `clear`, so that they too outlive the render lock.
    ArrayList<Shared<RenderPair>> pairs;
    std::lock_guard render(renderLock_);
    {
        std::lock_guard pool(poolLock_);
        listener = std::move(slot.state);
        listeners_.remove(slot.index);
    }
    // The listener has left the table, so the pool lock is no longer needed. The render lock still
    // is, for the calls to `convolution_`.
    listener->clear(convolution_, pairs);
}

/// The caller holds both locks.
void Renderer::dropFromAllPairs(const SourceRenderState& source) {
    for (Slot<ListenerRenderState>& listener : listeners_)
        for (Shared<RenderPair>& pair : listener.state->renderPairs) pair->dropSource(source);
}

SourceRenderState* Renderer::findSource(uint32_t index) {
    std::lock_guard lock(poolLock_);
    return sources_.contains(index) ? sources_[index].state.get() : nullptr;
}

ListenerRenderState* Renderer::findListener(uint32_t index) {
    std::lock_guard lock(poolLock_);
    return listeners_.contains(index) ? listeners_[index].state.get() : nullptr;
}

Shared<ListenerRenderState> Renderer::shareListener(uint32_t index, uint32_t id) {
    std::lock_guard lock(poolLock_);
    // The id must match too: another listener may be at this index by now.
    if (!listeners_.contains(index) || listeners_[index].state->id != id) return nullptr;
    return listeners_[index].state;
}

bool Renderer::setReadyPairs(uint32_t listener, size_t count, float sampleRate) {
    std::lock_guard lock(renderLock_);
    // There is no check for null, so the listener must exist. `findListener` takes the pool lock
    // inside the render lock, which keeps their order.
    ReadyPairs& pairs = findListener(listener)->readyPairs;
    pairs.setCount(count, sampleRate);
    return pairs.needWork();
}

bool Renderer::tendReadyPairs() {
    Shared<ListenerRenderState> listener;
    Shared<RenderPair> surplus;
    float sampleRate = 0.0f;
    {
        std::lock_guard render(renderLock_), pool(poolLock_);
        // The last listener in need wins. One step serves one listener, and the caller comes back
        // until the result is false.
        for (const Slot<ListenerRenderState>& each : listeners_)
            if (each.state->readyPairs.needWork()) listener = each.state;
        if (!listener) return false;
        if (!listener->readyPairs.areMissing()) {
            // Declared before the locks, `surplus` is freed after them.
            surplus = listener->readyPairs.takeSurplus();
            return true;
        }
        sampleRate = listener->readyPairs.sampleRate();
    }
    // Built without a lock, as it allocates much. The shared `listener` stays valid even if it is
    // deleted meanwhile, and the new pair then goes with it.
    auto pair = makeShared<RenderPair>(format_, sampleRate, listener->layout.channelCount());
    std::lock_guard lock(renderLock_);
    listener->readyPairs.add(std::move(pair));
    return true;
}

Convolution::ContextRequest Renderer::convolutionAt(float sampleRate) {
    // At 48000 Hz, for example, these durations are 480 and 1200 frames.
    return {.sampleRate = sampleRate,
            .firstPartitionDuration = 0.01f,
            .largestPartitionDuration = 0.025f};
}

} // namespace qeva
