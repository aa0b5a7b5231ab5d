#pragma once

#include "dsp/BandValues.h"
#include "hrtf/PropagationDTF.h"
#include "math/SphericalHarmonics.h"
#include "scene/PropagationTransducer.h"

namespace qeva {

/// A source's or listener's directivity in the context's bands. It is shared by counted references,
/// and never changes once it is built.
struct InternalDTF : PropagationDTF {};

/// The factor on the energy that a source sends out in a direction, or that a listener hears from
/// there. The direction is in the scene's frame and points away from the transducer.
///
/// It is 1 without a directivity, and never below 0, although the harmonics dip there between two
/// lobes.
template <size_t B>
BandValues<B> directivityGain(const PropagationTransducer& transducer, math::Vector4 direction) {
    if (!transducer.dtf) return 1.0f;
    const math::Vector4 local = normalize(transducer.inverseTransform.basis.transform(direction));
    const auto* harmonics = reinterpret_cast<const BandValues<B>*>(transducer.dtf->coefficients());
    return max(SH::dot<B>(transducer.dtf->shOrder(), local.x(), local.y(), local.z(), harmonics),
               BandValues<B>(0.0f));
}

} // namespace qeva
