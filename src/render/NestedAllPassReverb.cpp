/*
 * Runs feedback loops and all-pass filters for each spherical harmonic and adds their mix to an
 * ambisonic output. updateParameters turns reverberation times into gains, and has the delay lines
 * built first if the number of bands or channels has changed. process cuts a block into runs: in
 * each, runChannel fills the rows of one channel after the other in signals_, then mix adds them
 * to the harmonics through the matrix at the front of the gains. Both look ahead from where the
 * glide stands, so it moves on only after them.
 */
#include "render/NestedAllPassReverb.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "math/Random.h"
#include "platform/DenormalGuard.h"
#include "render/BandSums.h"

namespace qeva {

using math::Vector4;

namespace {

constexpr size_t loopCount = 3, diffuserCount = 4, gainsPerChannel = loopCount + diffuserCount;

/// Delays are drawn from it in seconds, one from each of `count` equal parts.
struct DelayRange {
    float low, high;
    size_t count;
};
constexpr DelayRange loopDelays{0.030f, 0.035f, loopCount};
constexpr DelayRange allPassDelays{0.020f, 0.035f, loopCount};
constexpr DelayRange diffuserDelays{0.005f, 0.010f, diffuserCount};

/// The times in which the filters' own echoes fall by 60 dB, in seconds.
constexpr float allPassTime = 0.1f, longestDiffuserTime = 0.2f;

/// 1 ÷ √3, and 1.5 dB more.
constexpr float outputLevel = 0.57735026f * 1.1885022f;

/// Longer blocks run through the network in parts. The delay lines of large networks lie outside
/// the fast caches, and few long visits to each cost less than many short ones.
constexpr size_t maxRunFrames = 512;
/// A little longer, so that the rows start in different sets of the cache.
constexpr size_t rowFrames = maxRunFrames + 4;

/// The gain of an echo after `delay`, when it falls by 60 dB in `time`.
float decayGain(float delay, float time) {
    // 60 dB is a factor of 1000, and 6.9077554 is its natural logarithm. A delay of 0.05 s at a
    // time of 1 s gives 0.71. A time of 0 gives 0 and not a division by it.
    return time > 0 ? std::exp(-6.9077554f * delay / time) : 0;
}

/// A gain as it is heard in one frame after the other.
struct Ramp {
    Vector4 gain, step;

    Vector4 next() {
        const Vector4 now = gain;
        gain += step;
        return now;
    }
};

} // namespace

template <size_t Bands>
void NestedAllPassReverb::updateParameters(const BandValues<Bands>& rt60,
                                           const BandValues<Bands>& level,
                                           const BandValues<Bands>* directivity,
                                           const ReverbSHTransform& transform, float sampleRate,
                                           float transitionTime) {
    const size_t channelCount = transform.channelCount();
    if (bands_ != Bands || channels_.size() != channelCount) build(Bands, channelCount, sampleRate);

    // A band that doesn't reverberate gets no output either: its all-pass filters would still echo.
    BandValues<Bands> time, amplitude;
    for (size_t b = 0; b < Bands; ++b) {
        // Negated, so that NaN, which fails the comparison, is skipped too.
        if (!(rt60[b] > std::numeric_limits<float>::epsilon())) continue;
        time[b] = rt60[b];
        amplitude[b] = level[b] * outputLevel;
    }

    GlidingGains& gains = parameters_.gains;
    // Each BandValues covers Bands ÷ 4 gains in a row. The pointer must pass through them in the
    // order in which mix and runChannel index them: the matrix, then for each channel its loops
    // and its diffusers.
    auto* target = reinterpret_cast<BandValues<Bands>*>(gains.targets());
    transform.computeDirectivityMatrix(amplitude, directivity, target);
    target += channelCount * channelCount;
    for (Channel& channel : channels_) {
        for (auto& [delay, allPass, allPassGain] : channel.loops) {
            // It hangs on no reverberation time, so it needs no glide.
            allPassGain = decayGain(float(allPass.length) / sampleRate, allPassTime);
            // One trip round the loop passes both delays. If they add up to 0.06 s, a band of 2 s
            // keeps 0.81 of its amplitude on each trip, and so falls by 60 dB in 2 s.
            const float seconds = float(delay.length + allPass.length) / sampleRate;
            for (size_t b = 0; b < Bands; ++b) (*target)[b] = -decayGain(seconds, time[b]);
            ++target;
        }
        // The loop above has just set it anew, so the sign doesn't alternate from update to
        // update.
        channel.loops[1].allPassGain *= -1;
        for (const ReverbDelayLine& diffuser : channel.diffusers) {
            const float seconds = float(diffuser.length) / sampleRate;
            // A quarter of the band's time, but at most 0.2 s: a band of 0.4 s gets 0.1 s, and
            // from 0.8 s on it is 0.2 s.
            for (size_t b = 0; b < Bands; ++b)
                (*target)[b] = decayGain(seconds, std::min(0.25f * time[b], longestDiffuserTime));
            ++target;
        }
    }

    gains.zeroNonFiniteTargets();
    // The gains of a new network are undefined, so they must jump. With 0.0f as its first
    // argument, max turns a NaN into 0 as well as a negative time; neither could be converted to
    // size_t.
    gains.startGlide(parameters_.firstUpdate ? 0
                                             : size_t(std::max(0.0f, transitionTime * sampleRate)));
    parameters_.firstUpdate = false;
}

void NestedAllPassReverb::build(size_t bands, size_t channelCount, float sampleRate) {
    const size_t groups = bands / 4;
    // A fixed start, so that the delays and with them the colour of the sound never vary.
    math::RandomFloats random(0);
    random.state = {0x1D0947C714, 0x2E17B2EBF5A0763};
    size_t slots = 0;
    const auto drawLine = [&](const DelayRange& range, size_t index) {
        // The delay falls into part `index` of the range, which keeps a channel's lines apart: its
        // second loop delay lies between 31.7 and 33.3 ms, 1520 to 1600 frames at 48 kHz.
        const float width = (range.high - range.low) / float(range.count);
        const float start = float(index) * width;
        const float delay = random.next() * (float(index + 1) * width - start) + start + range.low;
        const ReverbDelayLine line{slots, std::max(uint32_t(delay * sampleRate), 1u), 0};
        // The lines lie end to end in delayMemory_, each with a vector per frame for every four
        // bands.
        slots += groups * line.length;
        return line;
    };

    channels_.clear();
    channels_.resize(channelCount);
    // The order of the draws is part of the tuning: the loops of all channels come before any
    // diffuser. Another order would give the lines other delays and change the sound.
    for (size_t c = 0; c < channelCount; ++c) {
        auto& loops = channels_.addNew()->loops;
        for (size_t i = 0; i < loopCount; ++i) loops[i].delay = drawLine(loopDelays, i);
        for (size_t i = 0; i < loopCount; ++i) loops[i].allPass = drawLine(allPassDelays, i);
    }
    for (Channel& channel : channels_)
        for (size_t i = 0; i < diffuserCount; ++i)
            channel.diffusers[i] = drawLine(diffuserDelays, i);

    bands_ = bands;
    delayMemory_.resize(slots);
    signals_.resize(channelCount * groups * rowFrames);
    // With 4 channels and 4 bands, 4 × (4 + 7) × 1 = 44 gains.
    parameters_.gains.resize(channelCount * (channelCount + gainsPerChannel) * groups);
    parameters_.firstUpdate = true;
    reset();
}

void NestedAllPassReverb::reset() {
    std::fill_n(delayMemory_.data(), delayMemory_.size(), Vector4());
    std::fill_n(signals_.data(), signals_.size(), Vector4());
}

template <size_t Bands>
void NestedAllPassReverb::process(const BandValues<Bands>* input, AudioBuffer& output,
                                  size_t offset, size_t frames) {
    if (bands_ != Bands) return; // not built yet
    const DenormalGuard guard;
    GlidingGains& gains = parameters_.gains;

    while (frames > 0) {
        const bool gliding = gains.framesLeft() > 0;
        // No run crosses the end of a glide. With 1000 frames to play and 700 of the glide left,
        // the runs are 512, 188 and 300 frames, and the last has constant gains.
        const size_t run = std::min({frames, maxRunFrames, gliding ? gains.framesLeft() : frames});

        for (size_t c = 0; c < channels_.size(); ++c) runChannel<Bands / 4>(c, input->groups, run);
        if (gliding) {
            mix<Bands / 4, true>(output, offset, run);
            gains.advance(run);
        } else {
            mix<Bands / 4, false>(output, offset, run);
        }
        input += run;
        offset += run;
        frames -= run;
    }
}

template <size_t GroupCount>
void NestedAllPassReverb::runChannel(size_t index, const Vector4* input, size_t frames) {
    Channel& channel = channels_[index];
    auto& [loop0, loop1, loop2] = channel.loops;
    auto& [diffuser0, diffuser1, diffuser2, diffuser3] = channel.diffusers;
    const GlidingGains& gains = parameters_.gains;
    // Behind the matrix: with 4 channels, those of channel 1 start at 16 + 7 = 23.
    const size_t firstGain = channels_.size() * channels_.size() + index * gainsPerChannel;

    for (size_t g = 0; g < GroupCount; ++g) {
        Vector4* signal = &signals_[(index * GroupCount + g) * rowFrames];
        const auto cursor = [&](const ReverbDelayLine& line) {
            return line.cursor(delayMemory_.data(), g);
        };
        const auto ramp = [&](size_t line) {
            const size_t i = (firstGain + line) * GroupCount + g;
            // At rest, at() gives the gain itself. The step is then 0, and the same loops serve
            // with and without a glide.
            return Ramp{gains[i], gains.at(i, 1) - gains[i]};
        };

        ReverbDelayLine::Cursor loops[] = {cursor(loop0.delay),   cursor(loop1.delay),
                                           cursor(loop2.delay),   cursor(loop0.allPass),
                                           cursor(loop1.allPass), cursor(loop2.allPass)};
        // Outside the lambda, so that the gains carry on from one piece of the run to the next.
        Ramp loopGains[] = {ramp(0), ramp(1), ramp(2)};
        const Vector4 allPassGains[] = {loop0.allPassGain, loop1.allPassGain, loop2.allPassGain};
        forEachRun(loops, frames, [&](size_t first, size_t count) {
            for (size_t n = 0; n < count; ++n) {
                const Vector4 x = input[(first + n) * GroupCount + g];
                Vector4 echoes[loopCount];
#pragma GCC unroll 3
                for (size_t i = 0; i < loopCount; ++i) {
                    Vector4 &loop = loops[i].slot[n], &allPass = loops[loopCount + i].slot[n];
                    const Vector4 delayed = allPass;
                    // The loop's old value must be used here, before the next line overwrites it
                    // with the filter's output. Leaving the loop's feedback aside, an all-pass
                    // gain of 0.5 turns an impulse of 1 into 0.5 at once, 0.75 after one delay and
                    // -0.375 after two.
                    allPass = loop * loopGains[i].next() + x - allPassGains[i] * delayed;
                    echoes[i] = loop = allPassGains[i] * allPass + delayed;
                }
                signal[first + n] = echoes[0] + echoes[1] + echoes[2];
            }
        });

        ReverbDelayLine::Cursor diffusers[] = {cursor(diffuser0), cursor(diffuser1),
                                               cursor(diffuser2), cursor(diffuser3)};
        Ramp diffuserGains[] = {ramp(3), ramp(4), ramp(5), ramp(6)};
        forEachRun(diffusers, frames, [&](size_t first, size_t count) {
            for (size_t n = 0; n < count; ++n) {
                Vector4 x = signal[first + n];
#pragma GCC unroll 4
                // In series: what leaves one filter enters the next, and the result replaces the
                // sum of the loops in the same row.
                for (size_t i = 0; i < diffuserCount; ++i) {
                    Vector4& allPass = diffusers[i].slot[n];
                    const Vector4 delayed = allPass, gain = diffuserGains[i].next();
                    allPass = gain * delayed + x;
                    x = delayed - allPass * gain;
                }
                signal[first + n] = x;
            }
        });
    }

    // Only now, since the cursors of all groups must start from the same position.
    for (auto& [delay, allPass, allPassGain] : channel.loops) {
        delay.advance(frames);
        allPass.advance(frames);
    }
    for (ReverbDelayLine& diffuser : channel.diffusers) diffuser.advance(frames);
}

template <size_t GroupCount, bool Gliding>
void NestedAllPassReverb::mix(AudioBuffer& output, size_t offset, size_t frames) const {
    const GlidingGains& gains = parameters_.gains;
    const size_t channelCount = channels_.size();

    for (size_t first = 0; first < frames; first += BandSums::frames) {
        for (size_t harmonic = 0; harmonic < channelCount; ++harmonic) {
            const Vector4* signals = &signals_[first];
            BandSums sums;
            for (size_t c = 0; c < channelCount; ++c) {
#pragma GCC unroll 3
                for (size_t g = 0; g < GroupCount; ++g, signals += rowFrames) {
                    const size_t i = (c * channelCount + harmonic) * GroupCount + g;
                    // The glide stands at the start of the run until mix is done, so the gains are
                    // looked up `first` frames ahead, and again four frames later. At rest both
                    // are the same.
                    const Vector4 early = Gliding ? gains.at(i, float(first)) : gains[i];
                    sums.add<1>(signals, early, Gliding ? gains.at(i, float(first + 4)) : early);
                }
            }
            sums.addTo(output.channel(harmonic) + offset + first, frames - first);
        }
    }
}

// The templates are defined only here, so another number of bands needs its own lines to link.
template void NestedAllPassReverb::updateParameters(const BandValues<4>&, const BandValues<4>&,
                                                    const BandValues<4>*, const ReverbSHTransform&,
                                                    float, float);
template void NestedAllPassReverb::updateParameters(const BandValues<8>&, const BandValues<8>&,
                                                    const BandValues<8>*, const ReverbSHTransform&,
                                                    float, float);
template void NestedAllPassReverb::updateParameters(const BandValues<12>&, const BandValues<12>&,
                                                    const BandValues<12>*, const ReverbSHTransform&,
                                                    float, float);
template void NestedAllPassReverb::process(const BandValues<4>*, AudioBuffer&, size_t, size_t);
template void NestedAllPassReverb::process(const BandValues<8>*, AudioBuffer&, size_t, size_t);
template void NestedAllPassReverb::process(const BandValues<12>*, AudioBuffer&, size_t, size_t);

} // namespace qeva
