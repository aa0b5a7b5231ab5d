#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "hrtf/HRTF.h"
#include "math/LeastSquares.h"
#include "math/SHTDesign.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

constexpr size_t maxFittedOrder = 50;

/// What a fit is told: that a direction sounds like a sample of the shell.
struct Evidence {
    HRTF::Direction direction; ///< of length 1
    size_t sample;
};

/// The measured directions, and more where these leave a gap too wide for the order: there, all
/// sounds like the nearest measured direction. Few sets were measured far below the head, where a
/// fit that is told nothing can come out 40 dB too loud.
ArrayList<Evidence> gatherEvidence(const HRTF::Shell& shell, size_t order) {
    ArrayList<Evidence> evidence;
    for (size_t sample = 0; sample < shell.sampleCount; ++sample) {
        const HRTF::Direction& d = shell.directions[sample];
        // A file may hold no direction for a sample. It mustn't spoil all others.
        const float length =
            std::max(std::hypot(d[0], d[1], d[2]), std::numeric_limits<float>::min());
        evidence.addNew(Evidence{{d[0] / length, d[1] / length, d[2] / length}, sample});
    }

    // Even the fewest directions that determine an order leave no point as far from them as this.
    const float farCosine = std::cos(std::numbers::pi_v<float> / float(order + 1));
    for (const HRTF::Direction& d : math::SHOrderTDesign<float, math::shTDesignMaxOrder>::POINTS) {
        float largestCosine = -1.0f;
        size_t nearest = 0;
        for (size_t sample = 0; sample < shell.sampleCount; ++sample) {
            const HRTF::Direction& m = evidence[sample].direction;
            const float cosine = d[0] * m[0] + d[1] * m[1] + d[2] * m[2];
            if (cosine <= largestCosine) continue;
            largestCosine = cosine;
            nearest = sample;
        }
        if (largestCosine < farCosine) evidence.addNew(Evidence{d, nearest});
    }
    return evidence;
}

/// A row for each direction, with the value there of each harmonic.
math::Matrix<float> harmonicsOf(const ArrayList<Evidence>& evidence, size_t order) {
    math::Matrix<float> matrix(evidence.size(), (order + 1) * (order + 1));
    PODArray<float> row;
    row.resize(matrix.cols());
    for (size_t i = 0; i < matrix.rows(); ++i) {
        const HRTF::Direction& d = evidence[i].direction;
        SH::cartesian(int(order), d[0], d[1], d[2], row.data());
        for (size_t j = 0; j < matrix.cols(); ++j) matrix(i, j) = row[j];
    }
    return matrix;
}

/// Silence has no logarithm to fit; this one is as good as silent.
void liftSilence(float* logarithms, size_t count) {
    const float lowest = std::log10(std::numeric_limits<float>::min());
    for (size_t k = 0; k < count; ++k) logarithms[k] = std::max(lowest, logarithms[k]);
}

/// For a fit that interpolates, where a silent direction would silence all around it.
HRTF withSilenceLifted(const HRTF& set) {
    HRTF lifted = set;
    for (size_t i = 0; i < set.shellCount(); ++i) {
        HRTF::Shell& shell = lifted.editShell(i);
        for (size_t channel = 0; channel < set.channelCount(); ++channel)
            for (size_t sample = 0; sample < shell.sampleCount; ++sample)
                liftSilence(shell.filter(channel, sample), set.valuesPerFilter());
    }
    return lifted;
}

bool fitShell(const HRTF& set, const HRTF::Shell& source, size_t order, HRTF::Shell& target) {
    const ArrayList<Evidence> evidence = gatherEvidence(source, order);
    const math::Matrix<float> harmonics = harmonicsOf(evidence, order);
    math::LeastSquares solver;
    if (!solver.factor(harmonics, math::LeastSquares::Remainder::Relative)) return false;

    // A delay stands behind the values of its filter, as if it were one of them.
    const size_t values = set.valuesPerFilter(), width = values + set.hasDelays();
    HRTF::Rows measured, fitted;
    measured.resize(evidence.size(), width);
    fitted.resize(harmonics.cols(), width);
    for (size_t channel = 0; channel < set.channelCount(); ++channel) {
        for (size_t i = 0; i < evidence.size(); ++i) {
            const size_t sample = evidence[i].sample;
            float* row = measured.row(i);
            std::copy_n(source.filter(channel, sample), values, row);
            if (set.domain() == HRTF::Domain::LogMagnitude) liftSilence(row, values);
            if (set.hasDelays()) row[values] = source.delays.row(channel)[sample];
        }
        solver.solve(measured.data(), width, fitted.data(), width, width);
        for (size_t j = 0; j < fitted.extent(0); ++j) {
            std::copy_n(fitted.row(j), values, target.filter(channel, j));
            if (set.hasDelays()) target.delays.row(channel)[j] = fitted.row(j)[values];
        }
    }
    return true;
}

} // namespace

bool HRTF::convertToSH(HRTF& output, const SHConversion& conversion,
                       ThreadLocalData& scratch) const {
    if (representation_ == Representation::SphericalHarmonics) {
        output = *this;
        return true;
    }
    output.reset(channelCount_, length_, sampleRate_, Representation::SphericalHarmonics, domain_);
    if (conversion.method == SHConversion::Method::MonteCarlo) {
        if (domain_ != Domain::LogMagnitude)
            return convertToSHNaiveMonteCarlo(output, conversion, scratch);
        return withSilenceLifted(*this).convertToSHNaiveMonteCarlo(output, conversion, scratch);
    }
    if (conversion.method == SHConversion::Method::TimeAligned && domain_ == Domain::Spectrum)
        return convertToSHTimeAligned(output, conversion, scratch);
    return convertToSHNaiveLeastSquares(output, conversion);
}

bool HRTF::convertToSHNaiveLeastSquares(HRTF& output, const SHConversion& conversion) const {
    const size_t order = std::min(conversion.order, maxFittedOrder);
    for (const Shell* source : shells_) {
        Shell& target =
            output.editShell(output.addShell(source->radius, (order + 1) * (order + 1)));
        // Harmonics that the directions are too few to tell apart stay silent.
        std::fill_n(target.filters.data(), target.filters.size(), 0.0f);
        std::fill_n(target.delays.data(), target.delays.size(), 0.0f);
        if (source->sampleCount == 0) continue;
        if (!fitShell(*this, *source, std::min(order, source->order()), target)) return false;
    }
    return true;
}

} // namespace qeva
