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

    /// Neither the length of the vectors matters nor the angle between them.
    void setOrientation(QEV::Vector3<float> position, QEV::Vector3<float> forward,
                        QEV::Vector3<float> up);

    QEV::Vector3<float> position() const { return position_; }
    /// As it was set, but normalised.
    const QEV::Matrix3<float>& getRotationMatrix() const { return rotation_; }
    /// The axes of the head, at right angles. All that is heard turns by them.
    const QEV::Matrix3<float>& head() const { return head_; }

    QEV::Vector3<float> transform(QEV::Vector3<float> v, ListenerTransformMode mode) const;

private:
    QEV::Vector3<float> position_;
    QEV::Matrix3<float> rotation_;
    QEV::Matrix3<float> head_;
};

} // namespace QevHQ
