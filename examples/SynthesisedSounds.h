#pragma once

#include <vector>

/// Mono sounds at 48000 Hz that are easy to recognise and, since they span many frequencies, easy
/// to place.

std::vector<float> buzzingBee(float seconds);

/// Fades in and out.
std::vector<float> rushingWind(float seconds);

std::vector<float> threeKnocks();
