/*
 * Ties a listener's render pairs to the propagation pairs that own them, and sizes its buffers. A
 * propagation pair holds just an index, so findRenderPair also checks the owner that addRenderPair
 * has set. Removal detaches a pair from its sources and the convolution, then hands it back, so
 * that the caller decides when its memory goes.
 */
#include "render/ListenerRenderState.h"
#include "scene/InternalHRTF.h"

#include <bit>

namespace qeva {

namespace {

ChannelLayoutSH convertToSH(ChannelLayout layout, size_t order) {
    ChannelLayoutSH result;
    layout.updatePanning();
    layout.convertToSH(order, result);
    return result;
}

} // namespace

ListenerRenderState::ListenerRenderState(const RenderFormat& format,
                                         const ChannelLayout& listenerLayout, uint32_t id)
    : id(id),
      layout(listenerLayout),
      layoutSH(convertToSH(layout, format.busSHOrder())),
      decoder(layoutSH) {
    const bool isBinaural = layout.type() == ChannelLayout::Type::Binaural;
    // For a binaural listener each harmonic takes one channel for each ear: 4 harmonics make 8
    // channels.
    shBus.resize(format.busHarmonics() * (isBinaural ? earCount : 1), tuning::maxBlockFrames);
    output.resize(layout.channelCount(), tuning::maxBlockFrames);
    instanceBuffers.resize(1);
}

RenderPair* ListenerRenderState::findRenderPair(const PropagationPair& pair) const {
    if (!renderPairs.contains(pair.renderIndex)) return nullptr;
    RenderPair* found = renderPairs[pair.renderIndex].get();
    return found->owner == &pair && !found->hasRungOut ? found : nullptr;
}

bool ListenerRenderState::hears(const SourceRenderState& source) const {
    if (source.pairCount == 0) return false;
    for (const Shared<RenderPair>& pair : renderPairs)
        if (pair->findSource(source)) return true;
    return false;
}

void ListenerRenderState::addRenderPair(PropagationPair& pair, Shared<RenderPair> renderPair) {
    renderPair->owner = &pair;
    pair.renderIndex = renderPairs.addNew(std::move(renderPair));
    // One more than the pairs, rounded up to a power of two, so that few additions resize the
    // lists: 3 pairs give 4, and 4 to 7 give 8.
    const size_t room = std::bit_ceil(size_t(renderPairs.size()) + 1);
    readPairs.resize(room);
    instanceBuffers.resize(room);
}

Shared<RenderPair> ListenerRenderState::removeRenderPair(uint32_t index, Convolution& convolution) {
    Shared<RenderPair> pair = std::move(renderPairs[index]);
    renderPairs.remove(index);
    pair->dropAllSources();
    // The instance goes before the context that it may be in. A pair without a context of its own
    // has it in the listener's, which stays.
    convolution.deleteInstance(convolutionContextOf(*pair), pair->convolutionInstance,
                               &pair->convolutionRemains);
    convolution.deleteContext(pair->convolutionContext);
    return pair;
}

void ListenerRenderState::clear(Convolution& convolution, ArrayList<Shared<RenderPair>>& removed) {
    for (auto pair = renderPairs.begin(); pair != renderPairs.end(); ++pair)
        removed.addNew(removeRenderPair(pair.index(), convolution));
    // Only after the pairs, whose instances may be in this context.
    convolution.deleteContext(convolutionContext);
    convolutionContext = convolutionInstance = Convolution::none;
    busDelay = nullptr;
}

} // namespace qeva
