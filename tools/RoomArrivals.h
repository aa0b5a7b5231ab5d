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

/// The diffuse reverberation of a parking garage of bare concrete. It serves all closed rooms, so
/// it has no early reflections: voices bring those of the room that they are in.
std::vector<Arrival> garageArrivals(double seconds);
