/*
 * Stores the listener's pose and converts world vectors with it, by the right-angled head axes and
 * not the raw rotation.
 */
#include "QEVAudio/QEVAudio_Listener.h"

namespace QevHQ {

void Listener::setOrientation(QEV::Vector3<float> position, QEV::Vector3<float> forward,
                              QEV::Vector3<float> up) {
    position_ = position;
    rotation_ = QEV::Matrix3<float>::facing(forward, up);
    // The previous axes go in as well, so this must read head_ before replacing it.
    head_ = rotation_.orthogonalised(head_);
}

QEV::Vector3<float> Listener::transform(QEV::Vector3<float> v, ListenerTransformMode mode) const {
    switch (mode) {
        case ListenerTransformMode::Position:
            return head_ * (v - position_);
        case ListenerTransformMode::Offset:
            return v - position_;
        case ListenerTransformMode::Direction:
            return head_ * v;
    }
    // Reached only by a value outside the enum.
    return v;
}

} // namespace QevHQ
