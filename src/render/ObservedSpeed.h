#pragma once

#include <optional>

namespace qeva {

/// How fast sources really move away, going by where updates find them: in seconds of travel time
/// for each second that passes.
///
/// Their Doppler shift follows the velocities that the application reports, since positions come
/// late and in steps. But velocities may be wrong, or still hold a jump, so they only count as far
/// as the movement bears them out.
class ObservedSpeed {
public:
    /// By how much the travel time has grown since the last update. False if that was a jump: no
    /// vehicle changes its speed so much.
    bool observe(float growth, float seconds);

    /// The reported speed, within half of the observed one more or less, or half of its highest
    /// value in the last tenths of a second: that of a passing car is 0 for a moment.
    float limit(float reported) const;

private:
    std::optional<float> speed_; ///< smoothed; none at first, and none after a jump
    float topSpeed_ = 0.2f;      ///< at first, that of a vehicle
};

} // namespace qeva
