#pragma once

#include "QEVAudio/signal/Vector.h"

namespace QevHQ {

enum class ListenerTransformMode {
    Position,  ///< A place in the world, as the head sees it.
    Offset,    ///< The same, but in world axes.
    Direction, ///< A direction in the world, as the head sees it.
};

/// The listener's head in the world. It sees x to the right, y up and z in front.
class Listener {
public:
    /// Back to the origin, upright, with the axes of the world.
    void reset() { *this = {}; }

    /// The length of the vectors doesn't matter. They are not made orthogonal.
    void setOrientation(QEV::Vector3<float> position, QEV::Vector3<float> forward,
                        QEV::Vector3<float> up);

    QEV::Vector3<float> position() const { return position_; }
    const QEV::Matrix3<float>& getRotationMatrix() const { return rotation_; }

    QEV::Vector3<float> transform(QEV::Vector3<float> v, ListenerTransformMode mode) const;

private:
    QEV::Vector3<float> position_;
    QEV::Matrix3<float> rotation_;
};

} // namespace QevHQ
