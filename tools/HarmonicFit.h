#pragma once

#include <span>
#include <vector>

#include "QEVAudio/signal/Vector.h"

/// Finds the sum of spherical harmonics that comes closest to values known in some directions
/// (weighted least squares).
class HarmonicFit {
public:
    explicit HarmonicFit(int order);

    /// `area` is the share of the sphere that the direction stands for. All directions have equally
    /// many values, each of which is fitted on its own.
    void add(QEV::Vector3<float> direction, double area, std::span<const float> values);

    /// The harmonics' factors, for each ambiX channel as many as there are values.
    std::vector<std::vector<float>> solve() const;

private:
    int order_;
    size_t channels_;
    std::vector<double> products_;            // of the harmonics with each other
    std::vector<std::vector<double>> values_; // times each harmonic
};
