/*
 * Each block is split into bands once and stored in a ring, from which delayed reads then take it.
 * The block's start and length are shared state: `write` moves them on, and `read` counts its
 * delays from that start.
 */
#include "render/BandRing.h"

#include "dsp/DelayFilter.h"

namespace qeva {

BandRing::BandRing(const FrequencyBands& bands, float sampleRate, float maxDelay,
                   size_t maxBlockFrames)
    : bandCount_(bands.size()),
      length_(size_t(std::ceil(double(maxDelay) * sampleRate)) + maxBlockFrames) {
    // Four bands fill one vector: 8 bands and 1000 frames take 2000 vectors.
    groups_.resize(length_ * bandCount_ / 4);
    withBandCount(bandCount_, [&]<size_t B>() {
        splitter_.emplace<Splitter<B>>().crossover.setBands(bands, sampleRate);
    });
    reset();
}

void BandRing::write(const float* samples, size_t frames) {
    // Moves on by the previous block's length, so that the start stays at the newest block until
    // the next write. Blocks longer than `maxBlockFrames` would overwrite sound that the longest
    // delay still needs.
    blockStart_ = (blockStart_ + blockFrames_) % length_;
    blockFrames_ = frames;
    withBandCount(bandCount_, [&]<size_t B>() {
        auto& splitter = std::get<Splitter<B>>(splitter_);
        forEachRun<B>([&](const BandValues<B>* run, size_t first, size_t count) {
            splitter.crossover.split(samples + first, count, splitter.state,
                                     const_cast<BandValues<B>*>(run));
        });
    });
}

void BandRing::read(GlidingDelay::Tap tap, size_t first, size_t frames,
                    math::Vector4* output) const {
    // The ring is still read relative to the block's start, so skipped frames must come off the
    // delay: 100 samples, a step of 1 and `first` = 32 leave 68.
    tap.delaySamples -= double(first) * tap.step;
    withBandCount(bandCount_, [&]<size_t B>() {
        DelayFilter::interpolateDelay(reinterpret_cast<BandValues<B>*>(output),
                                      reinterpret_cast<const BandValues<B>*>(groups_.data()),
                                      length_, blockStart_, tap, frames);
    });
}

void BandRing::reset() {
    std::fill_n(groups_.data(), groups_.size(), math::Vector4());
    std::visit([](auto& splitter) { splitter.state = {}; }, splitter_);
}

} // namespace qeva
