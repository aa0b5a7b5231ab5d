#pragma once

namespace qeva {

struct PropagationSource;

/// What a source's sound is multiplied by on its way into a pair: the root of its power, and its
/// distance attenuation in place of the law 1 ÷ √(1 + d²) that traced sound has in it already. May
/// call the application's curve. Not always finite.
float sourceGain(const PropagationSource& source, float distanceMetres, float metresPerUnit);

} // namespace qeva
