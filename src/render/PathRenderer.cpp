/*
 * Mixes delayed copies of a ring's sound into an ambisonic field, with one tap for each path in
 * use. An update calls `setDirect` or `loseDirect`, and `setReflection` for what it has found,
 * then `fadeUnreported`; these set the targets of delays and gains. Each block then goes through
 * either `render` or `skip`, which move them on. A slot that is no longer reported turns from
 * playing to fading, and is unused again after the block in which its ramp ends.
 */
#include "render/PathRenderer.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "dsp/BandValues.h"
#include "render/BandSums.h"

namespace qeva {

using math::Vector4;

namespace {

/// Blocks are mixed in parts, so that the taps stay in the fastest cache from one harmonic to the
/// next.
constexpr size_t maxRunFrames = 128;

/// What is farther than this from its new delay, in seconds, would glide for more than 4 s: after a
/// respawn the same wall is a new echo.
constexpr float longestGlide = 0.02f;

/// Four bands of one path in one harmonic.
struct Term {
    const Vector4* signal;
    Vector4 gain;
    Vector4 step; ///< of the gain, in four frames
};

// When gliding, a round moves each gain on by two steps: from 0.5 with a step of 0.1 it uses 0.5,
// then 0.6, and leaves 0.7 for the next round. That uses the terms up, so `mix` fills them anew
// for each harmonic.
template <size_t GroupCount, bool Gliding>
void mixTerms(std::span<Term> terms, float* channel, size_t frames) {
    for (size_t first = 0; first < frames; first += BandSums::frames) {
        BandSums sums;
        for (Term& term : terms) {
            const Vector4 early = term.gain, late = Gliding ? early + term.step : early;
            if constexpr (Gliding) term.gain = late + term.step;
            sums.add<GroupCount>(term.signal + first * GroupCount, early, late);
        }
        sums.addTo(channel + first, frames - first);
    }
}

bool isZero(Vector4 gain) { return maskBits(gain == Vector4()) == 0xF; }

} // namespace

PathRenderer::Scratch::Scratch(size_t bandCount) {
    // The rows are a little longer than need be, so that they start in different sets of the cache.
    taps_.resize(maxPaths, (maxRunFrames + 4) * bandCount / 4);
    std::fill_n(taps_.data(), taps_.size(), Vector4());
}

PathRenderer::PathRenderer(const Configuration& configuration)
    : bandCount_(configuration.bandCount),
      limits_(configuration.limits),
      rampFrames_(size_t(std::lround(configuration.rampTime * limits_.sampleRate))) {
    for (Path& path : paths_) {
        const size_t harmonics =
            &path == paths_ ? configuration.directHarmonics : configuration.reflectionHarmonics;
        path.gains.resize(harmonics * bandCount_ / 4);
        fadeOut(path);
    }
}

void PathRenderer::setDirect(const Arrival& arrival, bool atOnce) {
    set(paths_[0], arrival, atOnce ? 0 : rampFrames_);
    // Has to follow `set`, which clears the flag of an unused slot. Counted as heard, the path
    // will fade if it is lost before the next block, and not break off.
    paths_[0].hasBeenHeard |= atOnce;
}

void PathRenderer::setReflection(uint32_t key, const Arrival& arrival) {
    const float delay = limited(arrival.delay);
    Path *place = nullptr, *unused = nullptr;
    float nearest = longestGlide; // one that has jumped may still fade out where it was
    // Fading paths can be taken up again. If the key's path is at 0.050 s, a new delay of 0.060 s
    // is within reach and glides; one of 0.100 s takes an unused slot, and the old path fades for
    // want of a report.
    for (Path& path : std::span(paths_).subspan(1)) {
        const float way = std::abs(path.delay.current() - delay);
        if (path.state == Path::State::unused) {
            if (!unused) unused = &path;
        } else if (path.key == key && way <= nearest) {
            place = &path;
            nearest = way;
        }
    }
    if (!place) place = unused;
    if (!place) return;
    place->key = key;
    set(*place, arrival, rampFrames_);
}

float PathRenderer::limited(float delay) const {
    // A NaN fails the comparison and becomes 0, as a negative delay does.
    return delay > 0.0f ? std::min(delay, limits_.maxDelay) : 0.0f;
}

void PathRenderer::set(Path& path, const Arrival& arrival, size_t rampFrames) {
    const float delay = limited(arrival.delay);
    if (path.state == Path::State::unused) {
        // Without the jump, a new path would glide from the delay that the slot's last path had. A
        // fading one skips this and goes on from its present delay and gains.
        path.delay.setTarget(delay, 0.0f);
        path.delay.jumpToTarget();
        path.hasBeenHeard = false;
    }
    path.delay.setTarget(delay, arrival.delayRate);

    std::copy_n(arrival.gains, path.gains.size(), path.gains.targets());
    path.gains.zeroNonFiniteTargets();
    path.gains.startGlide(rampFrames);
    path.state = Path::State::playing;
    path.isReported = true;
}

void PathRenderer::fadeUnreported() {
    for (Path& path : paths_)
        if (path.state == Path::State::playing && !path.isReported) fadeOut(path);
    // The direct path keeps its mark, which only `loseDirect` clears, so reflections can be
    // updated without it.
    for (Path& reflection : std::span(paths_).subspan(1)) reflection.isReported = false;
}

/// A path that nobody has heard yet makes room at once: updates go on without reads.
void PathRenderer::fadeOut(Path& path) {
    std::fill_n(path.gains.targets(), path.gains.size(), Vector4());
    path.gains.startGlide(path.hasBeenHeard ? rampFrames_ : 0);
    path.state = path.hasBeenHeard ? Path::State::fading : Path::State::unused;
}

void PathRenderer::render(const BandRing& ring, AudioBuffer& field, Scratch& scratch) {
    const size_t frames = ring.blockFrames();
    Taps taps;
    for (Path& path : paths_) {
        if (path.state == Path::State::unused) continue;
        taps.paths[taps.count] = &path;
        // Delays advance once for the whole block, gains run by run below.
        taps.delays[taps.count++] = path.delay.advance(frames, limits_);
    }
    const std::span<Path*> sounding(taps.paths, taps.count);

    for (size_t first = 0; first < frames && taps.count > 0;) {
        // A run ends where a ramp does.
        size_t run = std::min(frames - first, maxRunFrames);
        // Within a run each gain has to keep one step, as `mix` reads it once. For 512 frames and
        // a ramp with 200 left, the runs are 128, 72, 128, 128 and 56.
        for (const Path* path : sounding)
            if (path->gains.framesLeft() > 0) run = std::min(run, path->gains.framesLeft());

        for (size_t p = 0; p < taps.count; ++p)
            ring.read(taps.delays[p], first, run, scratch.taps_.row(p));
        withBandCount(bandCount_,
                      [&]<size_t B>() { mix<B / 4>(taps, scratch, field, first, run); });
        for (Path* path : sounding)
            if (path->gains.framesLeft() > 0) path->gains.advance(run);
        first += run;
    }

    for (Path* path : sounding) endBlock(*path);
}

void PathRenderer::skip(size_t frames) {
    for (Path& path : paths_) {
        if (path.state == Path::State::unused) continue;
        path.delay.advance(frames, limits_);
        // Without this a fading path would hold its slot for as long as the ring is silent.
        path.gains.skip(frames);
        endBlock(path);
    }
}

void PathRenderer::endBlock(Path& path) {
    path.hasBeenHeard = true;
    if (path.state == Path::State::fading && path.gains.framesLeft() == 0)
        path.state = Path::State::unused;
}

template <size_t GroupCount>
void PathRenderer::mix(const Taps& taps, const Scratch& scratch, AudioBuffer& field, size_t offset,
                       size_t frames) {
    // Paths can differ in harmonics. With 2 groups, a direct path of 16 harmonics has 32 vectors
    // and a reflection of 4 has 8, so channels 4 to 15 get the direct path alone.
    size_t gainCount = 0;
    for (size_t p = 0; p < taps.count; ++p)
        gainCount = std::max(gainCount, taps.paths[p]->gains.size());

    Term terms[maxPaths * GroupCount];
    for (size_t harmonic = 0; harmonic * GroupCount < gainCount; ++harmonic) {
        size_t count = 0;
        bool gliding = false;
        for (size_t p = 0; p < taps.count; ++p) {
            const GlidingGains& gains = taps.paths[p]->gains;
            for (size_t g = 0, i = harmonic * GroupCount; g < GroupCount && i < gains.size();
                 ++g, ++i) {
                const Term term{scratch.taps_.row(p) + g, gains[i], gains.step(i) * 4.0f};
                gliding |= !isZero(term.step);
                // A gain of 0 that has a step is about to fade in and must stay; what is 0 for the
                // whole run is left out.
                if (!isZero(term.gain) || !isZero(term.step)) terms[count++] = term;
            }
        }

        float* channel = field.channel(harmonic) + offset;
        if (gliding)
            mixTerms<GroupCount, true>({terms, count}, channel, frames);
        else if (count > 0)
            mixTerms<GroupCount, false>({terms, count}, channel, frames);
    }
}

size_t PathRenderer::pathCount() const {
    return size_t(std::count_if(std::begin(paths_), std::end(paths_), [](const Path& path) {
        return path.state != Path::State::unused;
    }));
}

} // namespace qeva
