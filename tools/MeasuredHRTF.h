#pragma once

#include <map>
#include <vector>

/// How a measured HRTF colours sound from every direction: its left ear, which the right one
/// mirrors.
///
/// The colour that all directions share, and with it the loudspeaker's, is taken out (diffuse-field
/// equalisation). Below the loudspeaker's reach the ear is flat, as every ear is for such long
/// waves.
class MeasuredHRTF {
public:
    /// Natural logarithms of magnitudes at evenly spaced frequencies, from 0 Hz on.
    using Spectrum = std::vector<float>;

    /// Reads a SOFA file with rings 10 degrees apart from −40 to 90, each evenly spaced from the
    /// front to the left. Throws when it can't.
    explicit MeasuredHRTF(const char* path);

    /// Azimuth counts to the right, elevation is a multiple of 10, both in degrees.
    Spectrum spectrum(float azimuth, int elevation, float hertzPerBin, int bins) const;

private:
    using Ring = std::vector<Spectrum>;

    void divideByMeanPower();
    void flattenLows();
    Spectrum onRing(float azimuth, int elevation) const;

    std::map<int, Ring> rings_; // by elevation
    float hertzPerBin_ = 0.0f;
};

/// The solid angle of the ring that reaches 5 degrees up and down from an elevation.
double ringArea(int elevation);
