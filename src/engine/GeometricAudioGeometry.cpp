/*
 * Binds each geometry to a deleter of its own, which hands it back to the context when executed.
 */
#include "engine/GeometricAudioGeometry.h"

#include "engine/GeometricAudioContext.h"

namespace qeva {

GeometricAudioGeometry::GeometricAudioGeometry(GeometricAudioContext& context, Type type)
    : AudioGeometry(context, type), deleter(context, *this) {}

void GeometryAsyncDeleter::execute() { context_.deleteGeometry(geometry_); }

} // namespace qeva
