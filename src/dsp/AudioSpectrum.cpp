/*
 * Treats an ascending list of frequency points as a curve of straight lines. Adding a point,
 * reading the curve and removing by frequency start from the same binary search, so they all rest
 * on the order that insertion keeps. Arithmetic reads each spectrum at the other's points, and
 * averages integrate the curve piece by piece.
 */
#include "dsp/AudioSpectrum.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace qeva {

namespace {

template <typename Operation>
AudioSpectrum spectrumPairOp(const AudioSpectrum& a, const AudioSpectrum& b, Operation operation) {
    if (a.isEmpty()) return b;
    if (b.isEmpty()) return a;

    // With points 100:2 and 200:4 plus a single point 150:10, the sum has 100:12, 150:13 and
    // 200:14. A frequency that both have is computed twice with the same outcome, and addPoint
    // replaces instead of duplicating it.
    AudioSpectrum result;
    for (const auto& [frequency, value] : a)
        result.addPoint(frequency, operation(value, b.interpolate(frequency)));
    for (const auto& [frequency, value] : b)
        result.addPoint(frequency, operation(a.interpolate(frequency), value));
    return result;
}

// Comparing points is enough for the extremes of the whole curve, since a straight line never goes
// beyond its two ends.
bool hasLowerValue(const AudioSpectrum::Point& a, const AudioSpectrum::Point& b) {
    return a.value < b.value;
}

} // namespace

AudioSpectrum::AudioSpectrum(float value) : AudioSpectrum({{20, value}, {20000, value}}) {}

AudioSpectrum::AudioSpectrum(std::initializer_list<Point> points) {
    for (const Point& point : points) addPoint(point.frequency, point.value);
}

void AudioSpectrum::addPoint(float frequency, float value) {
    // NaN compares false with everything, so it would land in front of the other points and break
    // the order that the binary search needs.
    if (std::isnan(frequency)) return;
    const size_t index = findFrom(frequency);
    if (index < size() && points_[index].frequency == frequency) {
        points_[index].value = value;
        return;
    }
    points_.addNew(frequency, value);
    // Moves the appended point to its place and the later ones up by one: adding 200 to 100, 400
    // gives 100, 400, 200 and then 100, 200, 400.
    std::rotate(points_.begin() + index, points_.end() - 1, points_.end());
}

void AudioSpectrum::removePoint(size_t index) {
    if (index >= size()) return;
    std::copy(points_.begin() + index + 1, points_.end(), points_.begin() + index);
    points_.removeLast();
}

bool AudioSpectrum::removeFrequency(float frequency) {
    const size_t index = findFrom(frequency);
    if (index == size() || points_[index].frequency != frequency) return false;
    removePoint(index);
    return true;
}

float AudioSpectrum::interpolate(float frequency) const {
    if (isEmpty()) return 0;
    const size_t index = findFrom(frequency);
    if (index == size()) return points_[index - 1].value;
    const Point& above = points_[index];
    // At a point's own frequency its value comes back without rounding, and left of the first
    // point there is no neighbour below to read.
    if (index == 0 || above.frequency == frequency) return above.value;
    const Point& below = points_[index - 1];
    return below.value + (frequency - below.frequency) / (above.frequency - below.frequency) *
                             (above.value - below.value);
}

// Sums trapezoids between neighbouring points and divides by the width. With points 100:0 and
// 300:2, the mean from 0 to 300 is (0 + 200) / 300, about 0.67.
float AudioSpectrum::getAverage(float from, float to) const {
    if (isEmpty()) return 1;
    // A range of no width would divide by zero below. This also serves the average of a spectrum
    // with a single point.
    if (from == to) return interpolate(from);
    const auto [low, high] = std::minmax(from, to);

    double area = 0;
    Point left = {low, interpolate(low)};
    const auto advance = [&](const Point& right) {
        area += (double(right.frequency) - left.frequency) * (double(left.value) + right.value) / 2;
        left = right;
    };
    // Strictly inside only, because both ends are read from the curve itself.
    for (const Point& point : points_)
        if (point.frequency > low && point.frequency < high) advance(point);
    advance({high, interpolate(high)});
    return float(area / (double(high) - low));
}

float AudioSpectrum::getAverage() const {
    return isEmpty() ? 1 : getAverage(points_[0].frequency, points_[size() - 1].frequency);
}

float AudioSpectrum::getMin() const {
    return isEmpty() ? 0 : std::min_element(begin(), end(), hasLowerValue)->value;
}

float AudioSpectrum::getMax() const {
    return isEmpty() ? 0 : std::max_element(begin(), end(), hasLowerValue)->value;
}

AudioSpectrum AudioSpectrum::operator+(const AudioSpectrum& other) const {
    return spectrumPairOp(*this, other, std::plus());
}

AudioSpectrum AudioSpectrum::operator-(const AudioSpectrum& other) const {
    return spectrumPairOp(*this, other, std::minus());
}

AudioSpectrum AudioSpectrum::operator*(const AudioSpectrum& other) const {
    return spectrumPairOp(*this, other, std::multiplies());
}

AudioSpectrum AudioSpectrum::operator/(const AudioSpectrum& other) const {
    return spectrumPairOp(*this, other, std::divides());
}

AudioSpectrum AudioSpectrum::power(const AudioSpectrum& exponent) const {
    return spectrumPairOp(*this, exponent, [](float a, float b) { return std::pow(a, b); });
}

size_t AudioSpectrum::findFrom(float frequency) const {
    return size_t(std::ranges::lower_bound(points_, frequency, {}, &Point::frequency) - begin());
}

} // namespace qeva
