#pragma once

#include "dsp/BandValues.h"

namespace qeva {

/// The highest ambisonic order that sound is traced and rendered in.
constexpr size_t highestSHOrder = 5;

/// Turns a run-time number of bands and a spherical-harmonic order from 0 to 5 into the template
/// arguments that serve them. Call it once for a batch of work, not for each item:
///
///     dispatchBandsAndOrder(bands, order, [&]<size_t B, size_t L>() { smooth<B, L>(pair); });
template <typename Work>
decltype(auto) dispatchBandsAndOrder(size_t bands, size_t order, Work&& work) {
    return withBandCount(bands, [&]<size_t B>() -> decltype(auto) {
        switch (order) {
            case 0:
                return work.template operator()<B, 0>();
            case 1:
                return work.template operator()<B, 1>();
            case 2:
                return work.template operator()<B, 2>();
            case 3:
                return work.template operator()<B, 3>();
            case 4:
                return work.template operator()<B, 4>();
            default:
                return work.template operator()<B, 5>();
        }
    });
}

} // namespace qeva
