#pragma once

#include <initializer_list>

#include "platform/ArrayList.h"

namespace qeva {

/// A quantity that varies with frequency: a wall's absorption, the damping of air, a hearing
/// threshold. Straight lines join its points; before the first and beyond the last it stays level.
///
/// Points ascend in frequency, no two at the same one. A spectrum without points says nothing:
/// combined with another it leaves that one as it is, read at a frequency it gives 0, and averaged
/// it gives 1.
class AudioSpectrum {
public:
    struct Point {
        float frequency; ///< Hz
        float value;     ///< in the unit of whoever owns the spectrum
    };

    /// No points.
    AudioSpectrum() = default;
    /// The same value from 20 Hz to 20 kHz, and so everywhere.
    explicit AudioSpectrum(float value);
    /// Adds the points in turn, in any order.
    AudioSpectrum(std::initializer_list<Point> points);

    /// Replaces the value where there is a point at this very frequency. A NaN frequency is
    /// ignored.
    void addPoint(float frequency, float value);
    /// Does nothing when there is no such point.
    void removePoint(size_t index);
    /// False when no point lies at exactly this frequency.
    bool removeFrequency(float frequency);
    /// Keeps the memory, so that refilling allocates nothing.
    void clear() { points_.clear(); }

    size_t size() const { return points_.size(); }
    bool isEmpty() const { return points_.isEmpty(); }
    const Point& operator[](size_t index) const { return points_[index]; }
    const Point* begin() const { return points_.begin(); }
    const Point* end() const { return points_.end(); }

    float interpolate(float frequency) const;
    /// The mean between two frequencies, given in either order.
    float getAverage(float from, float to) const;
    /// The mean between the first and the last point.
    float getAverage() const;
    /// The smallest and the largest value; 0 without points.
    float getMin() const;
    float getMax() const;

    /// Combined frequency by frequency: the result has a point wherever either of the two has one.
    AudioSpectrum operator+(const AudioSpectrum& other) const;
    AudioSpectrum operator-(const AudioSpectrum& other) const;
    AudioSpectrum operator*(const AudioSpectrum& other) const;
    AudioSpectrum operator/(const AudioSpectrum& other) const;
    AudioSpectrum power(const AudioSpectrum& exponent) const;

private:
    /// The index of the first point at or above a frequency; the size when there is none.
    size_t findFrom(float frequency) const;

    ArrayList<Point> points_;
};

} // namespace qeva
