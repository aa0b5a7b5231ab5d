/*
 * Computes the filters for one direction and distance, or for given harmonic coefficients. Both
 * entry points pass a function that reads one shell to interpolateShells, which picks the shells
 * around the distance, blends them and converts the blend to the wanted domain. Within a shell, a
 * result is a weighted sum of samples: corners of a triangle for sampled sets, coefficients for
 * harmonics. A weight of 0 has a special meaning throughout: it starts a new sum instead of adding
 * nothing. Failure is reported as a length of 0.
 */
#include <algorithm>
#include <cmath>

#include "hrtf/HRTF.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

/// A sample of a shell, and how much it counts.
struct Share {
    size_t sample;
    float weight;
};

/// Sums up what getShare(0) to getShare(count − 1) name: into the rows and delays with a weight of
/// 0, else on top of what these hold and times the weight.
template <typename GetShare>
void mixSamples(const HRTF& set, const HRTF::Shell& shell, float weight, size_t count,
                GetShare getShare, HRTF::Rows& rows, float* delays) {
    const size_t valueCount = set.valuesPerFilter();
    // The first shell is read with a weight of 0 and so replaces what an earlier call left in the
    // buffer. The second is added with its real weight.
    const bool overwrites = weight == 0.0f;
    const float scale = overwrites ? 1.0f : weight;
    for (size_t channel = 0; channel < set.channelCount(); ++channel) {
        float* const row = rows.row(channel);
        if (overwrites) {
            std::fill_n(row, valueCount, 0.0f);
            if (delays) delays[channel] = 0.0f;
        }
        for (size_t i = 0; i < count; ++i) {
            const Share share = getShare(i);
            // The logarithm of silence is infinite: times 0, it wouldn't be a number.
            if (share.weight == 0.0f) continue;
            const float gain = share.weight * scale;
            const float* const filter = shell.filter(channel, share.sample);
            for (size_t k = 0; k < valueCount; ++k) row[k] += gain * filter[k];
            if (delays) delays[channel] += gain * shell.delays.row(channel)[share.sample];
        }
    }
}

/// Crosses over linearly from the shell inside a distance to the one outside, and hands the result
/// out. readShell(shell, weight, rows, delays) is `interpolateShell` or its like.
template <typename ReadShell>
size_t interpolateShells(const HRTF& set, HRTF::Domain domain, HRTF::Phase phase, float distance,
                         float* const* outputs, float* delays, HRTF::ThreadLocalData& scratch,
                         ReadShell readShell) {
    const size_t valueCount = set.valuesPerFilter();
    // The rows live in the scratch data that readShell and convertFilter also receive. Neither may
    // resize this buffer or use it for anything else meanwhile.
    HRTF::Rows& rows = scratch.interpolationBuffer;
    rows.resize(set.channelCount(), valueCount);

    // Finds the first shell beyond the distance, which takes the radii to be ascending. With radii
    // of 0.5, 1 and 2 and a distance of 1.25, outer is 2 and nearest is the shell at 1. Inside the
    // first shell or beyond the last, that shell is used alone.
    size_t outer = 0;
    while (outer < set.shellCount() && !(set.shell(outer).radius > distance)) ++outer;
    const HRTF::Shell& nearest = set.shell(outer > 0 ? outer - 1 : 0);
    if (!readShell(nearest, 0.0f, rows, delays)) return 0;

    if (outer > 0 && outer < set.shellCount()) {
        const HRTF::Shell& next = set.shell(outer);
        // The next radius is greater than the distance and the nearest one isn't, so the divisor
        // is above 0. In the example, the share is 0.25: the rows are scaled by 0.75 and the next
        // shell is added times 0.25.
        const float share = (distance - nearest.radius) / (next.radius - nearest.radius);
        // Exactly on a shell the share is 0, which readShell would take as the order to overwrite,
        // replacing the right shell with the next one.
        if (share > 0.0f) {
            for (size_t i = 0; i < rows.size(); ++i) rows[i] *= 1.0f - share;
            if (delays)
                for (size_t c = 0; c < set.channelCount(); ++c) delays[c] *= 1.0f - share;
            if (!readShell(next, share, rows, delays)) return 0;
        }
    }

    // The blend is made in the set's own domain, so each channel is converted once, however many
    // shells and samples went into it.
    for (size_t channel = 0; channel < set.channelCount(); ++channel)
        set.convertFilter(set.domain(), domain, phase, rows.row(channel), outputs[channel],
                          scratch);
    return set.getOutputLength(domain);
}

} // namespace

size_t HRTF::interpolate(Domain domain, Phase phase, Interpolation interpolation,
                         const Direction& direction, float* const* outputs, float* delays,
                         ThreadLocalData* scratch) const {
    const float distance = std::hypot(direction[0], direction[1], direction[2]);
    // The centre of the head has no direction to normalize to, and the negated comparison also
    // catches a distance that isn't a number.
    if (shells_.isEmpty() || !outputs || getOutputLength(domain) == 0 || !(distance > 0.0f) ||
        !std::isfinite(distance))
        return 0;
    const Direction unit = {direction[0] / distance, direction[1] / distance,
                            direction[2] / distance};
    ThreadLocalData& used = scratch ? *scratch : threadLocalData_;
    return interpolateShells(
        *this, domain, phase, distance, outputs, hasDelays() ? delays : nullptr, used,
        [&](const Shell& shell, float weight, Rows& rows, float* shellDelays) {
            return interpolateShell(shell, weight, interpolation, unit, rows, shellDelays, used);
        });
}

size_t HRTF::interpolateSH(Domain domain, Phase phase, float distance, size_t order,
                           const float* coefficients, float* const* outputs, float* delays,
                           ThreadLocalData* scratch) const {
    const bool needsDelays = hasDelays() || hasDelays(domain);
    if (shells_.isEmpty() || !outputs || getOutputLength(domain) == 0 ||
        representation_ != Representation::SphericalHarmonics || (needsDelays && !delays))
        return 0;
    // The set has no delays to mix, but the wanted domain does call for them. They start from 0,
    // and interpolateShells is given none to fill in.
    if (needsDelays && !hasDelays()) std::fill_n(delays, channelCount_, 0.0f);
    ThreadLocalData& used = scratch ? *scratch : threadLocalData_;
    return interpolateShells(
        *this, domain, phase, distance, outputs, hasDelays() ? delays : nullptr, used,
        [&](const Shell& shell, float weight, Rows& rows, float* shellDelays) {
            interpolateShellSH(shell, weight, order, coefficients, rows, shellDelays);
            return true;
        });
}

bool HRTF::interpolateShell(const Shell& shell, float weight, Interpolation interpolation,
                            const Direction& direction, Rows& rows, float* delays,
                            ThreadLocalData& scratch) const {
    if (representation_ == Representation::SphericalHarmonics) {
        if (shell.sampleCount == 0) {
            // The rows are silenced, yet the call still counts as failed, and interpolateShells
            // then returns 0 before it writes to the outputs.
            for (size_t c = 0; c < channelCount_; ++c)
                std::fill_n(rows.row(c), valuesPerFilter(), 0.0f);
            return false;
        }
        const size_t order = shell.order();
        // Has room for a value per sample, though only complete orders are filled in.
        // interpolateShellSH is given the same order and so reads no further than that.
        scratch.transformBuffer.resize(1, shell.sampleCount);
        float* const harmonics = scratch.transformBuffer.data();
        SH::cartesian(int(order), direction[0], direction[1], direction[2], harmonics);
        interpolateShellSH(shell, weight, order, harmonics, rows, delays);
        return true;
    }

    DirectionHull::Corners corners;
    if (!shell.hull.find(shell.directions, direction, corners)) return false;
    if (interpolation == Interpolation::Nearest) {
        // Takes the corner with the greatest weight and counts it fully, so that the filter comes
        // out unmixed.
        const float* const heaviest = std::max_element(corners.weights, corners.weights + 3);
        const Share nearest = {corners.samples[heaviest - corners.weights], 1.0f};
        mixSamples(
            *this, shell, weight, 1, [=](size_t) { return nearest; }, rows, delays);
    } else {
        // Just outside the triangle, a weight is less than 0 by a rounding error.
        const auto corner = [&](size_t i) {
            return Share{corners.samples[i], std::max(0.0f, corners.weights[i])};
        };
        mixSamples(*this, shell, weight, 3, corner, rows, delays);
    }
    return true;
}

void HRTF::interpolateShellSH(const Shell& shell, float weight, size_t order,
                              const float* coefficients, Rows& rows, float* delays) const {
    // An order beyond the shell's own asks for all its samples; larger ones might overflow.
    const size_t bounded = std::min(order, shell.sampleCount);
    const size_t count = std::min(shell.sampleCount, (bounded + 1) * (bounded + 1));
    const auto harmonic = [=](size_t j) { return Share{j, coefficients[j]}; };
    mixSamples(*this, shell, weight, count, harmonic, rows, delays);
}

} // namespace qeva
