#pragma once

#include <deque>

#include "dsp/BandsAndOrder.h"
#include "engine/TestScene.h"
#include "render/Renderer.h"
#include "render/Signals.h"

/// A renderer of its own with one listener, and a scene whose records are filled by hand in place
/// of being traced. Every pair has one source of 1 W, at a distance of 0: its gain is 1.
struct HandMadeScene {
    using Vector4 = qeva::math::Vector4;
    using Layout = qeva::ChannelLayout;

    explicit HandMadeScene(size_t bands = 4, size_t directOrder = 3, size_t reverbOrder = 1,
                           const Layout& layout = {Layout::Type::SphericalHarmonics, 4})
        : host(at48kHz(TestScene::repeatable(bands, directOrder, reverbOrder))),
          scene(host.syncCopy()),
          renderer(scene.bands, directOrder, reverbOrder, renderLock, poolLock) {
        scene.sampleRate = signals::rate;
        qeva::PropagationListener& record = *scene.listeners.addNew();
        record.id = 1;
        record.layoutType = layout.type();
        record.renderState = renderer.newListenerRenderState(layout, record.id);
    }

    static qevAudioContextConfiguration at48kHz(qevAudioContextConfiguration configuration) {
        configuration.sampleRate = uint64_t(signals::rate);
        return configuration;
    }

    qeva::PropagationPair& addPair(uint32_t flags = qevAudioSourceFlag_PropagationDelay) {
        const uint32_t place = scene.sources.size();
        qeva::PropagationSource& source = *scene.sources.addNew();
        source.id = place + 1;
        source.soundPower = 1;
        source.renderState = renderer.newSourceRenderState(source.id);

        qeva::Cluster& cluster = *scene.clusters.addNew();
        cluster.flags = flags;
        cluster.firstMember = place;
        cluster.memberCount = 1;
        scene.clusterMembers.addNew(place);
        scene.pairs.addNew(&pairs.emplace_back(
            irPool, qeva::FatIRFormat{uint32_t(scene.bandCount()), uint32_t(scene.reverbSHOrder),
                                      signals::rate}));
        ++scene.listeners[0].pairCount;
        return pairs.back();
    }

    /// The energy is that of each band, here and below.
    void setDirect(qeva::PropagationPair& pair, float energy, Vector4 direction, float delay) {
        qeva::dispatchBandsAndOrder(
            scene.bandCount(), scene.directSHOrder, [&]<size_t B, size_t L>() {
                pair.directIR.prepare(B, L, 10, 0.1f);
                pair.directIR.add<B, L>(0, energy, qeva::DirectionHarmonics<L>(direction));
                pair.directIR.normalize<B, L>();
            });
        pair.directIR.minDelay = delay;
        pair.asyncDirectIR = pair.directIR;
    }

    /// The delay counts from the source. The strongest are to be added first.
    void addReflection(qeva::PropagationPair& pair, uint32_t key, float energy, Vector4 direction,
                       float delay, bool isSelected = true) {
        qeva::EarlyIR& early = pair.earlyIR;
        qeva::dispatchBandsAndOrder(scene.bandCount(), scene.reverbSHOrder,
                                    [&]<size_t B, size_t L>() {
                                        early.add<B, L>(key, delay - pair.baseDelay(), energy,
                                                        qeva::DirectionHarmonics<L>(direction), 0);
                                    });
        early.sortEntries.addNew(qeva::EarlyIR::SortEntry{nullptr, float(key)});
        for (auto& sorted : early.sortEntries) // adding may have moved the entries
            sorted.entry = early.entries.find(uint32_t(sorted.key), uint32_t(sorted.key));
        early.selectedCount += isSelected;
    }

    void addDiffuse(qeva::PropagationPair& pair, size_t bin, float energy, Vector4 direction) {
        qeva::dispatchBandsAndOrder(
            scene.bandCount(), scene.reverbSHOrder, [&]<size_t B, size_t L>() {
                pair.binnedIR.add<B, L>((float(bin) + 0.5f) / pair.binnedIR.binsPerSecond, energy,
                                        qeva::DirectionHarmonics<L>(direction));
            });
    }

    /// A histogram that falls by 60 dB in `rt60` seconds and is twice as long.
    void setDecay(qeva::PropagationPair& pair, float rt60, float firstEnergy, Vector4 direction) {
        pair.binnedIR.reset();
        const float binsPerRT60 = rt60 * pair.binnedIR.binsPerSecond;
        for (size_t bin = 0; float(bin) < 2 * binsPerRT60; ++bin)
            addDiffuse(pair, bin, firstEnergy * std::pow(10.0f, -6 * float(bin) / binsPerRT60),
                       direction);
    }

    void updateSync(bool isFull = true) { renderer.updateSync(scene, {0.05f, isFull, 1}); }
    void updateAsync() {
        renderer.updateAsync(scene);
        renderer.endAsyncUpdate(); // no impulse responses are built
    }
    void update() {
        updateSync();
        updateAsync();
    }

    qeva::ListenerRenderState& listener() {
        return *renderer.findListener(scene.listeners[0].renderState);
    }

    /// Gives every source the block, and adds what the listener hears to `output`, interleaved.
    void renderBlock(const float* input, size_t frames, float* output) {
        for (const qeva::PropagationSource& source : scene.sources)
            renderer.findSource(source.renderState)
                ->write(
                    {.interleaved = const_cast<float*>(input), .channels = 1, .frames = frames});
        qeva::WeakAudioBuffer view{
            .interleaved = output, .channels = listener().layout.channelCount(), .frames = frames};
        renderer.readListenerAudio(listener(), view);
    }

    /// One of the listener's channels.
    signals::Samples play(const signals::Samples& input, size_t channel = 0) {
        const size_t channels = listener().layout.channelCount();
        signals::Samples interleaved(input.size() * channels), output(input.size());
        renderBlock(input.data(), input.size(), interleaved.data());
        for (size_t n = 0; n < output.size(); ++n) output[n] = interleaved[n * channels + channel];
        return output;
    }

    TestScene host; ///< lends its copy of the scene, and is never updated
    qeva::PropagationScene& scene;
    qeva::AlignedPoolAllocator irPool;
    std::deque<qeva::PropagationPair> pairs;
    qeva::Mutex renderLock, poolLock;
    qeva::Renderer renderer;
};
