/*
 * Turns sampled shells into harmonics by summing over a fixed set of evenly spread points, without
 * solving equations. Each shell is interpolated at the points, then one harmonic after another is
 * measured in what remains and taken out of it. After each complete order, the size of the
 * remainder decides whether another is worth having. The shell is finally cut to the harmonics
 * that were found.
 */
#include <algorithm>
#include <limits>
#include <numbers>

#include "hrtf/HRTF.h"
#include "math/SHTDesign.h"
#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

constexpr size_t maxProjectedOrder = 9;
constexpr auto& points = math::SHOrderTDesign<float, maxProjectedOrder>::POINTS;
constexpr size_t pointCount = math::shTDesignCounts[maxProjectedOrder];
// Every point stands for an equal part of the unit sphere, whose area is 4π. This turns a sum over
// the points into an estimate of the integral over the sphere.
constexpr float pointArea = float(4.0 * std::numbers::pi / pointCount);

/// What a kind of number (the values of filters, or delays) is at each point, less the harmonics
/// that have been found in it. The harmonics are orthogonal over the points, so that none changes
/// what the others find.
class Remainder {
public:
    Remainder(size_t channels, size_t values) : values_(values) {
        // One row per point, with the points of a channel together: channel 1 begins at row
        // pointCount.
        rows_.resize(channels * pointCount, values);
    }

    float* at(size_t channel, size_t point) { return rows_.row(channel * pointCount + point); }

    /// Moves one harmonic, given at each point, into its coefficient for each of the values.
    void extract(size_t channel, const float* harmonic, float* coefficients) {
        std::fill_n(coefficients, values_, 0.0f);
        for (size_t p = 0; p < pointCount; ++p) {
            const float* row = at(channel, p);
            const float weight = harmonic[p] * pointArea;
            for (size_t k = 0; k < values_; ++k) coefficients[k] += weight * row[k];
        }
        // Needs a second pass, because the coefficients are complete only once all points have
        // been summed.
        for (size_t p = 0; p < pointCount; ++p) {
            float* row = at(channel, p);
            for (size_t k = 0; k < values_; ++k) row[k] -= harmonic[p] * coefficients[k];
        }
    }

    double rootMeanSquare() const {
        double sum = 0;
        for (size_t i = 0; i < rows_.size(); ++i) sum += double(rows_[i]) * double(rows_[i]);
        return std::sqrt(sum / double(rows_.size()));
    }

private:
    size_t values_;
    HRTF::Rows rows_;
};

/// Whether the last order was the last that is worth it.
class Settling {
public:
    explicit Settling(double negligible) : negligible_(negligible) {}

    /// The order has gained less than 1 %, or there is nothing left to gain.
    bool settles(double error) {
        // An error that falls from 0.1 to 0.0995 gives a ratio of about 1.005, and the search
        // ends; a fall to 0.09 gives 1.11, and it goes on. An error that grows ends it too. The
        // test for a negligible error comes first and so keeps an error of 0 out of the division.
        const double before = std::exchange(error_, error);
        return error < negligible_ || before / error - 1 < 0.01;
    }

private:
    double negligible_;
    // So large that order 0 can't end the search for lack of gain, only by leaving a negligible
    // error.
    double error_ = std::numeric_limits<float>::max();
};

} // namespace

bool HRTF::convertToSHNaiveMonteCarlo(HRTF& output, const SHConversion& conversion,
                                      ThreadLocalData& scratch) const {
    const size_t maxOrder = std::min(conversion.order, maxProjectedOrder);
    const size_t maxCount = (maxOrder + 1) * (maxOrder + 1);
    Rows harmonics; // of each, its value at every point
    harmonics.resize(maxCount, pointCount);
    for (size_t p = 0; p < pointCount; ++p) {
        // SH::cartesian gives all harmonics at one point, but extract wants one harmonic at all
        // points, so the table is turned on its side here.
        float column[(maxProjectedOrder + 1) * (maxProjectedOrder + 1)];
        SH::cartesian(int(maxOrder), points[p][0], points[p][1], points[p][2], column);
        for (size_t j = 0; j < maxCount; ++j) harmonics.row(j)[p] = column[j];
    }

    Rows values;
    values.resize(channelCount_, valuesPerFilter());
    PODArray<float> delays;
    if (hasDelays()) delays.resize(channelCount_);
    Remainder filterRemainder(channelCount_, valuesPerFilter());
    Remainder delayRemainder(channelCount_, hasDelays() ? 1 : 0);

    for (const Shell* source : shells_) {
        for (size_t p = 0; p < pointCount; ++p) {
            // The weight of 0 makes each point overwrite the values of the one before.
            if (!interpolateShell(*source, 0.0f, conversion.interpolation, points[p], values,
                                  delays.data(), scratch))
                return false;
            for (size_t channel = 0; channel < channelCount_; ++channel) {
                std::copy_n(values.row(channel), valuesPerFilter(), filterRemainder.at(channel, p));
                if (hasDelays()) *delayRemainder.at(channel, p) = delays[channel];
            }
        }

        // Made for the largest order at first, since the order that suffices is known only at the
        // end.
        const size_t index = output.addShell(source->radius, maxCount);
        Shell& target = output.editShell(index);
        Settling filters(std::numeric_limits<float>::epsilon()), delaySamples(0.5);
        size_t count = 0;
        for (size_t order = 0; order <= maxOrder; ++order) {
            // The count carries on from the order before: order 2 adds the harmonics 4 to 8.
            for (; count < (order + 1) * (order + 1); ++count) {
                for (size_t channel = 0; channel < channelCount_; ++channel) {
                    const float* harmonic = harmonics.row(count);
                    filterRemainder.extract(channel, harmonic, target.filter(channel, count));
                    if (hasDelays())
                        delayRemainder.extract(channel, harmonic,
                                               target.delays.row(channel) + count);
                }
            }
            // Both are asked after every order, even if one has already said no, because each call
            // also stores the error that the next is compared with. They must settle at the same
            // order.
            const bool filtersSettled = filters.settles(filterRemainder.rootMeanSquare());
            // Without delays, their remainder is empty and its mean would be 0 / 0, so it isn't
            // asked for.
            const bool delaysSettled =
                !hasDelays() || delaySamples.settles(delayRemainder.rootMeanSquare());
            if (filtersSettled && delaysSettled) break;
        }
        // If order 3 was the last, 16 harmonics stay.
        output.setShellSampleCount(index, count);
    }
    return true;
}

} // namespace qeva
