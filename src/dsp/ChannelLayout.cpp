/*
 * Places loudspeakers around the listener and works out how loud each one plays a sound from a
 * given direction. Setting the type fills in the directions, updatePanning turns them into a list
 * sorted by azimuth, and panDirection finds the neighbours of a sound in that list. The list is a
 * snapshot, so a direction that changes later has no effect on the gains until updatePanning runs
 * again. Ambisonic layouts do without the list and evaluate spherical harmonics directly.
 */
#include "dsp/ChannelLayout.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "math/SphericalHarmonics.h"

namespace qeva {

namespace {

using Direction = math::Vector<float, 3>;

constexpr float pi = std::numbers::pi_v<float>;

// Marks a channel that updatePanning does not add as a loudspeaker, such as the LFE.
constexpr Direction none{};
constexpr Direction centre{0, 0, -1};
// At 30°, 90°, 95°, 110° and 135° to either side.
constexpr Direction frontLeft{-0.5f, 0, -0.8660254f}, frontRight{0.5f, 0, -0.8660254f};
constexpr Direction left{-1, 0, 0}, right{1, 0, 0};
constexpr Direction quadLeft{-0.99619472f, 0, 0.08715577f}, quadRight{0.99619472f, 0, 0.08715577f};
constexpr Direction rearLeft{-0.9396926f, 0, 0.34202012f}, rearRight{0.9396926f, 0, 0.34202012f};
constexpr Direction backLeft{-0.70710677f, 0, 0.70710677f}, backRight{0.70710677f, 0, 0.70710677f};

constexpr Direction mono[] = {none};
constexpr Direction stereo[] = {left, right};
constexpr Direction quad[] = {frontLeft, frontRight, quadLeft, quadRight};
constexpr Direction surround51[] = {frontLeft, frontRight, centre, none, rearLeft, rearRight};
constexpr Direction surround71[] = {frontLeft, frontRight, centre,   none,
                                    left,      right,      backLeft, backRight};

std::span<const Direction> standardDirections(ChannelLayout::Type type) {
    using Type = ChannelLayout::Type;
    switch (type) {
        case Type::Mono:
            return mono;
        case Type::Stereo:
        case Type::Binaural:
            return stereo;
        case Type::Quad:
            return quad;
        case Type::Surround51:
            return surround51;
        case Type::Surround71:
            return surround71;
        case Type::Custom:
        case Type::SphericalHarmonics:
            break;
    }
    // No directions are prescribed, so setTypeAndChannels takes the caller's channel count and
    // sets no direction from a table.
    return {};
}

// atan2 counts from the right towards ahead, and the quarter turn moves zero to straight ahead:
// (0, 0, −1) gives π/2 − π/2 = 0, left gives π/2 and right 3π/2. The height is ignored.
float azimuthOf(const Direction& direction) {
    const float azimuth = std::atan2(-direction[2], direction[0]) - pi / 2;
    return azimuth < 0 ? azimuth + 2 * pi : azimuth;
}

} // namespace

void ChannelLayout::setTypeAndChannels(Type type, size_t channelCount) {
    const std::span<const Direction> directions = standardDirections(type);
    // Four channels make a complete first-order field: (1 + 1)².
    if (type == Type::SphericalHarmonics && channelCount == 0) channelCount = 4;
    channelCount = std::max(channelCount, directions.size());

    const bool grows = channelCount > channels_.capacity();
    channels_.resize(channelCount);
    // Outgrowing the capacity resets every channel, including directions that the caller had set,
    // so these have to be set again afterwards.
    if (grows) std::fill_n(channels_.data(), channelCount, ChannelInfo{});
    for (size_t c = 0; c < directions.size(); ++c) channels_[c].direction = directions[c];
    type_ = type;
}

bool ChannelLayout::updatePanning() {
    if (channels_.size() == 0) return false;
    if (type_ == Type::SphericalHarmonics) return true;

    if (!panning_) panning_.emplace();
    panning_->clear();
    panning_->resize(channels_.size());
    for (size_t c = 0; c < channels_.size(); ++c) {
        const Direction& direction = channels_[c].direction;
        if (direction != Direction{}) panning_->addNew(c, azimuthOf(direction));
    }
    // panAngle takes the first and last entries as the ends of the circle and searches between
    // them, which works only in ascending order.
    std::sort(panning_->begin(), panning_->end(),
              [](const ChannelAngle& a, const ChannelAngle& b) { return a.azimuth < b.azimuth; });
    return true;
}

// With loudspeakers at 90° and 270°, a sound at 300° becomes −60°. Its neighbours are then the
// last one, seen at −90°, and the first at 90°. It lies 30/180 of the way, so t is 15° and the
// gains are about 0.97 and 0.26.
bool ChannelLayout::panAngle(const PanInfo& loudspeakers, float azimuth, PanPair& pair) {
    if (loudspeakers.isEmpty()) return false;
    const ChannelAngle& first = loudspeakers[0];
    const ChannelAngle& last = loudspeakers[loudspeakers.size() - 1];
    if (loudspeakers.size() == 1) {
        pair = {{first.channel, first.channel}, {1, 0}};
        return true;
    }

    // The last loudspeaker and the first are neighbours, too, across the direction ahead.
    if (azimuth >= last.azimuth) azimuth -= 2 * pi;
    // The first loudspeaker strictly beyond the azimuth. The lower one is at or before it, so the
    // division below never has a zero divisor, even where two loudspeakers share an azimuth.
    const ChannelAngle* upper =
        std::upper_bound(loudspeakers.begin(), loudspeakers.end(), azimuth,
                         [](float a, const ChannelAngle& b) { return a < b.azimuth; });
    if (upper == loudspeakers.end()) return false; // not a number
    const ChannelAngle lower =
        upper == &first ? ChannelAngle{last.channel, last.azimuth - 2 * pi} : upper[-1];

    // Runs from 0 at the lower loudspeaker to π/2 at the upper one. The squares of cosine and sine
    // add up to 1, which keeps the power constant.
    const float t = (azimuth - lower.azimuth) / (upper->azimuth - lower.azimuth) * (pi / 2);
    pair = {{lower.channel, upper->channel}, {std::cos(t), std::sin(t)}};
    return true;
}

bool ChannelLayout::panDirection(const math::Vector<float, 3>& direction, float* gains) const {
    const size_t count = channels_.size();
    if (count == 0) return false;
    if (type_ == Type::SphericalHarmonics) {
        const auto [x, y, z] = direction.elements;
        // Seven channels hold two full orders, 0 and 1, in the first four. The loop below fills
        // channels 4 to 6 with order 2, degrees −2 to 0.
        const size_t fullOrders = size_t(std::sqrt(double(count)));
        SH::cartesian(int(fullOrders) - 1, x, y, z, gains);
        // The layout may end in the middle of an order.
        const float theta = std::atan2(std::hypot(x, y), z), phi = std::atan2(y, x);
        for (size_t c = fullOrders * fullOrders; c < count; ++c)
            gains[c] = SH::Y(int(fullOrders), int(c - fullOrders * (fullOrders + 1)), theta, phi);
        return true;
    }

    if (!panning_) return false;
    std::fill_n(gains, count, 0.0f);
    // Decided before any search, because the mono channel has no direction and would not be found
    // as a loudspeaker.
    if (type_ == Type::Mono || count == 1) {
        gains[0] = 1;
        return true;
    }
    PanPair pair;
    if (!panAngle(*panning_, azimuthOf(direction), pair)) return false;
    // The panning may be that of an earlier, larger layout.
    if (std::max(pair.channels[0], pair.channels[1]) >= count) return false;
    // The second gain goes first. A lone loudspeaker appears twice in the pair, with gains 1 and
    // 0, and the 1 must be what remains.
    gains[pair.channels[1]] = pair.gains[1];
    gains[pair.channels[0]] = pair.gains[0];
    return true;
}

} // namespace qeva
