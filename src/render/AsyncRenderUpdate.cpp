#include <mutex>
#include <optional>

#include "render/PairPaths.h"
#include "render/Renderer.h"
#include "scene/Crossover.h"
#include "scene/InternalHRTF.h"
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
        updatedListeners_.addNew(listener);
        updateListenerAsync(scene, record, *listener);
    }
    return renderLoad;
}

void Renderer::updatePairIR(const PairIR& ir, IRThreadData& thread) {
    buildPressureIR(ir.request, thread);
    convolution_.setIR(ir.target.context, ir.target.instance, thread.irBuffer,
                       {.transitionTime = tuning::irTransitionTime});
    outputPressureIR(ir.request.pair, thread.irBuffer);
}

void Renderer::endAsyncUpdate() {
    {
        std::lock_guard lock(renderLock_);
        for (const auto& listener : updatedListeners_) {
            listener->isInBackgroundUpdate = false;
            for (const auto& pair : listener->renderPairs) pair->takeUpResponse();
        }
    }
    updatedListeners_.clear();
    pendingIRs_.clear();
}

void Renderer::updateListenerAsync(const PropagationScene& scene, const PropagationListener& record,
                                   ListenerRenderState& listener) {
    const PressureIRRequest::Head head{record.hrtf.get(), record.transform.basis.normalized(),
                                       &listener.hrtf};
    const size_t pendingBefore = pendingIRs_.size();
    for (const uint32_t i : record.pairIndices()) {
        const PropagationPair& pair = *scene.pairs[i];
        const std::optional<InstanceID> target = updatePairAsync(listener, pair);
        if (!target || !record.getsImpulseResponses()) continue;
        pendingIRs_.addNew(PairIR{
            {pair, scene.bands, scene.crossover, listener.layout.channelCount(), head}, *target});
    }
    if (head.hrtf && pendingIRs_.size() > pendingBefore)
        head.hrtf->multibandSH.rotate(head.axes, listener.hrtf);
}

/// Returns the instance that waits for the pair's impulse response, if it is heard by convolution.
std::optional<Renderer::InstanceID> Renderer::updatePairAsync(ListenerRenderState& listener,
                                                              const PropagationPair& pair) {
    std::optional<PairReverberation> reverberation;
    if (pair.mode == RenderPair::Mode::binned)
        reverberation.emplace(PairReverberation::estimate(format_, pair, reverberationScratch_));

    {
        std::lock_guard lock(renderLock_);
        RenderPair* renderPair = listener.findRenderPair(pair);
        if (!renderPair) return {};
        // After a jump, what still fades out would play the last place on.
        if (pair.updateCount == 1)
            renderPair->fadeToMode(renderPair->targetMode, tuning::sourceGainFallTime);

        if (reverberation) {
            renderPair->start = RenderPair::Start::over;
            const bool modeChanges = pair.mode != renderPair->targetMode;
            const bool wasIdle = renderPair->changeMode(pair.mode);
            updateEarlyPaths(format_, pair.earlyIR, renderPair->pathRenderer);
            reverberation->tune(*renderPair, modeChanges ? 1.0f : pair.binnedIR.weight);
            if (wasIdle) renderPair->resetParametric();
        } else {
            prepareConvolution(listener, pair, *renderPair);
            const InstanceID target{listener.convolutionContextOf(*renderPair),
                                    renderPair->convolutionInstance};
            // A new pair waits with its change until the response is there.
            if (renderPair->start == RenderPair::Start::over && renderPair->changeMode(pair.mode))
                convolution_.resetInput(target.context, target.instance);
            return target;
        }
    }
    reverberation->report(pair);
    return {};
}

/// Gives the pair its convolution instance, with room for this update's impulse response.
void Renderer::prepareConvolution(ListenerRenderState& listener, const PropagationPair& pair,
                                  RenderPair& renderPair) {
    if (renderPair.perSource && renderPair.convolutionContext == Convolution::none)
        renderPair.convolutionContext =
            convolution_.newContext(convolutionAt(renderPair.sampleRate));
    const size_t context = listener.convolutionContextOf(renderPair);

    if (renderPair.convolutionInstance == Convolution::none) {
        const size_t channels = listener.layout.channelCount();
        renderPair.convolutionInstance = convolution_.newInstance(
            context, {.outputChannelCount = channels, .irChannelCount = channels});
    }

    const PartitionedFatIR& traced = pair.partitionedIR;
    renderPair.tailTime = float(traced.length) / traced.binsPerSecond;
    // A silent pair too has room for a direct sound: without any, it would keep no input.
    convolution_.prepareIR(context, renderPair.convolutionInstance,
                           {.sourceEnd = std::max(pressureIRLength(pair), Crossover::fftSize)});
}

} // namespace qeva
