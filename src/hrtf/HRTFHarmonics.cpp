#include <algorithm>
#include <limits>

#include "hrtf/HRTF.h"
#include "math/LeastSquares.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

constexpr size_t maxFittedOrder = 50;

/// Directions that repeat or lie in one plane can't tell all harmonics apart, and a fit then takes
/// those that weigh most. Low orders should: what they say about all other directions is modest.
float weightOf(size_t harmonic) {
    const float order = std::floor(std::sqrt(float(harmonic)));
    return 1.0f / (order + 1.0f);
}

/// A row for each direction, with the value there of each harmonic, by its weight.
math::Matrix<float> weightedHarmonics(const ArrayList<HRTF::Direction>& directions, size_t order) {
    const size_t count = (order + 1) * (order + 1);
    math::Matrix<float> matrix(directions.size(), count);
    PODArray<float> row;
    row.resize(count);
    for (size_t i = 0; i < directions.size(); ++i) {
        const HRTF::Direction& d = directions[i];
        const float length = std::hypot(d[0], d[1], d[2]);
        SH::cartesian(int(order), d[0] / length, d[1] / length, d[2] / length, row.data());
        for (size_t j = 0; j < count; ++j) matrix(i, j) = row[j] * weightOf(j);
    }
    return matrix;
}

/// Silence has no logarithm to fit; this one is as good as silent.
void liftSilence(HRTF::Rows& logarithms) {
    const float lowest = std::log10(std::numeric_limits<float>::min());
    for (size_t i = 0; i < logarithms.size(); ++i) logarithms[i] = std::max(lowest, logarithms[i]);
}

} // namespace

bool HRTF::convertToSH(HRTF& output, const SHConversion& conversion,
                       ThreadLocalData& scratch) const {
    if (representation_ == Representation::SphericalHarmonics) {
        output = *this;
        return true;
    }
    output.reset(channelCount_, length_, sampleRate_, Representation::SphericalHarmonics, domain_);
    if (conversion.method == SHConversion::Method::MonteCarlo)
        return convertToSHNaiveMonteCarlo(output, conversion, scratch);
    if (conversion.method == SHConversion::Method::TimeAligned && domain_ == Domain::Spectrum)
        return convertToSHTimeAligned(output, conversion, scratch);
    return convertToSHNaiveLeastSquares(output, conversion);
}

bool HRTF::convertToSHNaiveLeastSquares(HRTF& output, const SHConversion& conversion) const {
    const size_t order = std::min(conversion.order, maxFittedOrder);
    math::LeastSquares solver;
    for (const Shell* source : shells_) {
        Shell& target =
            output.editShell(output.addShell(source->radius, (order + 1) * (order + 1)));
        // More harmonics than the directions can tell apart stay silent.
        std::fill_n(target.filters.data(), target.filters.size(), 0.0f);
        std::fill_n(target.delays.data(), target.delays.size(), 0.0f);
        if (source->sampleCount == 0) continue;

        const math::Matrix<float> harmonics =
            weightedHarmonics(source->directions, std::min(order, source->order()));
        if (!solver.factor(harmonics, math::LeastSquares::Remainder::Relative)) return false;

        Rows lifted;
        if (domain_ == Domain::LogMagnitude) liftSilence(lifted = source->filters);
        const Rows& filters = domain_ == Domain::LogMagnitude ? lifted : source->filters;
        for (size_t channel = 0; channel < channelCount_; ++channel) {
            solver.solve(filters.row(channel), stride_, target.filters.row(channel), stride_,
                         valuesPerFilter());
            if (hasDelays())
                solver.solve(source->delays.row(channel), 1, target.delays.row(channel), 1, 1);
            for (size_t j = 0; j < harmonics.cols(); ++j) {
                float* filter = target.filter(channel, j);
                for (size_t k = 0; k < valuesPerFilter(); ++k) filter[k] *= weightOf(j);
                if (hasDelays()) target.delays.row(channel)[j] *= weightOf(j);
            }
        }
    }
    return true;
}

} // namespace qeva
