#pragma once

#include <array>
#include <vector>

/// Sound that reaches the listener after the direct sound, as a plane wave.
struct Arrival {
    double seconds;
    std::array<double, 3> direction; ///< Its share to the front, to the left and up.

    /// Octaves around kBandCentres, the outer ones reaching as far as there is sound.
    static constexpr int kBands = 6;
    static constexpr std::array<double, kBands> kBandCentres{200, 400, 800, 1600, 3200, 8000};
    std::array<double, kBands> amplitudes;
};

/// A dense forest. Trunks scatter the sound sideways: it swells, and its treble goes first. No
/// ceiling sends any back.
std::vector<Arrival> forestArrivals(double seconds);

/// The lowest floor of a parking garage, wide, low and of bare concrete. The source stands 10 m in
/// front.
std::vector<Arrival> garageArrivals(double seconds);
