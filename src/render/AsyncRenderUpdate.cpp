#include <mutex>
#include <optional>

#include "render/PairPaths.h"
#include "render/Renderer.h"
#include "scene/Crossover.h"
#include "scene/PropagationScene.h"

// The background half takes the render lock pair by pair. Reads go on between, and so do light
// refreshes, which may leave a pair stale but delete none.

namespace qeva {

float Renderer::updateAsync(const PropagationScene& scene) {
    float renderLoad = 0.0f;
    for (const PropagationListener& record : scene.listeners) {
        const Shared<ListenerRenderState> listener = shareListener(record.renderState, record.id);
        if (!listener) continue;
        {
            std::lock_guard lock(renderLock_);
            renderLoad += listener->renderLoad;
            listener->isInBackgroundUpdate = true;
        }
        for (uint32_t p = 0; p < record.pairCount; ++p)
            updatePairAsync(*listener, *scene.pairs[record.firstPair + p]);

        std::lock_guard lock(renderLock_);
        listener->isInBackgroundUpdate = false;
    }
    return renderLoad;
}

void Renderer::updatePairAsync(ListenerRenderState& listener, const PropagationPair& pair) {
    std::optional<PairReverberation> reverberation;
    if (pair.mode == RenderPair::Mode::binned)
        reverberation.emplace(PairReverberation::estimate(format_, pair, reverberationScratch_));

    {
        std::lock_guard lock(renderLock_);
        RenderPair* renderPair = listener.findRenderPair(pair);
        if (!renderPair) return;
        const bool modeChanges = pair.mode != renderPair->targetMode;
        const bool wasIdle = renderPair->fadeToMode(pair.mode);

        if (reverberation) {
            updateEarlyPaths(format_, pair.earlyIR, renderPair->pathRenderer);
            reverberation->tune(*renderPair, modeChanges ? 1.0f : pair.binnedIR.weight);
            if (wasIdle) renderPair->resetParametric();
        } else {
            prepareConvolution(listener, pair, *renderPair);
            if (wasIdle)
                convolution_.resetInput(listener.convolutionContextOf(*renderPair),
                                        renderPair->convolutionInstance);
        }
    }
    if (reverberation) reverberation->report(pair);
}

/// Gives the pair its convolution instance, with room for this update's impulse response.
void Renderer::prepareConvolution(ListenerRenderState& listener, const PropagationPair& pair,
                                  RenderPair& renderPair) {
    if (renderPair.perSource && renderPair.convolutionContext == Convolution::none)
        renderPair.convolutionContext = newConvolutionContext(renderPair.sampleRate);
    const size_t context = listener.convolutionContextOf(renderPair);

    if (renderPair.convolutionInstance == Convolution::none) {
        const size_t channels = listener.layout.channelCount();
        renderPair.convolutionInstance = convolution_.newInstance(
            context, {.outputChannelCount = channels, .irChannelCount = channels});
    }

    const PartitionedFatIR& traced = pair.partitionedIR;
    renderPair.tailTime = float(traced.length) / traced.binsPerSecond;
    const size_t directEnd =
        size_t(traced.binsPerSecond * pair.asyncDirectIR.delayOffset) + Crossover::fftSize;
    convolution_.prepareIR(context, renderPair.convolutionInstance,
                           {.sourceEnd = std::max<size_t>(directEnd, traced.length)});
}

} // namespace qeva
