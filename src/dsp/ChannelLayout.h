#pragma once

#include <cstdint>
#include <optional>

#include "math/Vector.h"
#include "platform/ArrayList.h"
#include "platform/PODArray.h"

namespace qeva {

struct ChannelLayoutSH;

/// What the channels of a source or a listener stand for: loudspeakers around the head, the two
/// ears (binaural), or the channels of an ambisonic sound field.
class ChannelLayout {
public:
    enum class Type : uint32_t {
        Custom, ///< loudspeakers wherever their directions are set
        Mono,
        Stereo,
        Binaural, ///< the ears; pans like Stereo
        Quad,
        Surround51, ///< front left and right, centre, LFE, surround left and right
        Surround71, ///< as 5.1 up to the LFE, then side left and right, back left and right
        SphericalHarmonics,
    };

    struct ChannelInfo {
        /// +x right, +y up, −z ahead. Zero for a channel that takes no part in panning.
        math::Vector<float, 3> direction;
    };

    /// Custom, without channels.
    ChannelLayout() = default;
    explicit ChannelLayout(size_t channelCount) { setTypeAndChannels(Type::Custom, channelCount); }
    ChannelLayout(Type type, size_t channelCount) { setTypeAndChannels(type, channelCount); }

    /// Adds the channels that the type has at least, and points its loudspeakers. Directions that
    /// the type doesn't know are the caller's to set.
    void setTypeAndChannels(Type type, size_t channelCount);

    Type type() const { return type_; }
    size_t channelCount() const { return channels_.size(); }
    ChannelInfo& channel(size_t index) { return channels_[index]; }
    const ChannelInfo& channel(size_t index) const { return channels_[index]; }

    /// To be called before panning, and again whenever type or directions have changed. False
    /// without channels.
    bool updatePanning();

    /// Writes a gain for each channel: between two loudspeakers with constant power, whatever the
    /// height of the direction, or the spherical harmonics of a unit vector. False, with gains of
    /// 0, if there is no loudspeaker to pan to.
    bool panDirection(const math::Vector<float, 3>& direction, float* gains) const;

    /// Writes how an ambisonic field of up to the given order is played on this layout. False, and
    /// nothing changes, if the panning of a loudspeaker layout was never updated.
    bool convertToSH(size_t maxOrder, ChannelLayoutSH& result) const;

    /// A loudspeaker by its azimuth in [0, 2π): 0 ahead, π/2 on the left.
    struct ChannelAngle {
        size_t channel;
        float azimuth;
    };
    /// In ascending order of azimuth.
    using PanInfo = ArrayList<ChannelAngle>;

    /// The loudspeakers on both sides of an azimuth.
    struct PanPair {
        size_t channels[2];
        float gains[2];
    };
    /// False without loudspeakers.
    static bool panAngle(const PanInfo& loudspeakers, float azimuth, PanPair& pair);

private:
    Type type_ = Type::Custom;
    PODArray<ChannelInfo> channels_;
    std::optional<PanInfo> panning_;
};

} // namespace qeva
