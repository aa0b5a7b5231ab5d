/*
 * Gathers the normal equations of a least-squares fit, one direction at a time, and solves them by
 * Cholesky factorisation. Solving works on copies of the sums, so more directions may be added
 * afterwards. They must be varied enough to tell the harmonics apart, or a pivot can reach zero
 * and division by it leaves no finite factors.
 */
#include "HarmonicFit.h"

#include <cmath>

#include "math/AmbisonicCoefficients.h"

HarmonicFit::HarmonicFit(int order)
    : order_(order),
      channels_(size_t(order + 1) * size_t(order + 1)),
      products_(channels_ * channels_),
      values_(channels_) {}

void HarmonicFit::add(QEV::Vector3<float> direction, double area, std::span<const float> values) {
    std::vector<float> harmonics(channels_);
    SH::ambixHarmonics(order_, direction.x, direction.y, -direction.z, harmonics.data());
    for (size_t i = 0; i < channels_; ++i) {
        const double weight = area * harmonics[i];
        // The matrix is symmetric, so only its lower half is summed, and solve() reads no other.
        for (size_t j = 0; j <= i; ++j) products_[i * channels_ + j] += weight * harmonics[j];
        // The first call makes zeros here; later ones, with equally many values, keep the sums.
        values_[i].resize(values.size());
        for (size_t k = 0; k < values.size(); ++k) values_[i][k] += weight * values[k];
    }
}

std::vector<std::vector<float>> HarmonicFit::solve() const {
    // Cholesky: products = L Lᵀ, then forward and backward substitution.
    const size_t n = channels_;
    std::vector<double> l = products_;
    std::vector<std::vector<double>> x = values_;
    const auto subtract = [](std::vector<double>& from, double factor,
                             const std::vector<double>& row) {
        for (size_t k = 0; k < row.size(); ++k) from[k] -= factor * row[k];
    };
    const auto divide = [](std::vector<double>& row, double divisor) {
        for (double& value : row) value /= divisor;
    };
    for (size_t i = 0; i < n; ++i) {
        for (size_t j = 0; j <= i; ++j) {
            // Works in place: what stands to the left in this row, and in the rows above, is
            // already L.
            double& value = l[i * n + j];
            for (size_t k = 0; k < j; ++k) value -= l[i * n + k] * l[j * n + k];
            value = i == j ? std::sqrt(value) : value / l[j * n + j];
        }
    }
    for (size_t i = 0; i < n; ++i) {
        for (size_t j = 0; j < i; ++j) subtract(x[i], l[i * n + j], x[j]);
        divide(x[i], l[i * n + i]);
    }
    for (size_t i = n; i-- > 0;) {
        // Row i of Lᵀ is column i of L, hence the swapped indices.
        for (size_t j = i + 1; j < n; ++j) subtract(x[i], l[j * n + i], x[j]);
        divide(x[i], l[i * n + i]);
    }
    std::vector<std::vector<float>> factors;
    for (const std::vector<double>& row : x) factors.emplace_back(row.begin(), row.end());
    return factors;
}
