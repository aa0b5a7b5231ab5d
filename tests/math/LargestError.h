#pragma once

#include <cmath>
#include <limits>

/// The largest of many errors. NaN counts as infinite, where `std::max` and `>` would drop it.
class LargestError {
public:
    /// True when it is the largest so far.
    bool add(double error) {
        const double size =
            std::isnan(error) ? std::numeric_limits<double>::infinity() : std::abs(error);
        if (size <= largest_) return false;
        largest_ = size;
        return true;
    }

    double value() const { return largest_; }

private:
    double largest_ = 0;
};
