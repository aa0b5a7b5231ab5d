#pragma once

#include <cstdint>

#include "math/AffineTransform.h"

namespace qeva {

/// Names the plane on which a path hit an object, so that all paths which a wall reflects make one
/// early reflection. Planes are told apart to about 15° and half a metre, in the object's own
/// frame: a wall keeps its key while its object moves.
///
/// A path's key is the sum of those of its hits. A sum on purpose: two halves joined in the middle
/// must get the key of the same path traced from one end.
///
/// The position and the unit normal are in the world; `unitScale` is metres per scene unit.
uint32_t surfaceKey(uint32_t objectIndex, const math::AffineTransform& worldToObject,
                    math::Vector4 position, math::Vector4 normal, float unitScale);

} // namespace qeva
