#pragma once

#include "platform/ArrayList.h"

namespace qeva {

/// The division of the audible range into bands, lowest first. Everything the propagation engine
/// knows per band (absorption, traced energy, reverberation time, filter gains) follows one of
/// these layouts: 4, 8 or 12 bands between 40 Hz and 15 kHz.
class FrequencyBands {
public:
    struct Band {
        float centre;    ///< Hz
        float upperEdge; ///< Hz; also the lower edge of the next band
    };

    /// No bands.
    FrequencyBands() = default;

    /// Equally wide bands on a logarithmic scale, their centres inside [low, high] Hz. The top band
    /// reaches at least 20 kHz.
    FrequencyBands(size_t count, float low, float high);

    /// Leaves no bands, and keeps the memory.
    void clear() { bands_.clear(); }

    size_t size() const { return bands_.size(); }
    const Band& operator[](size_t index) const { return bands_[index]; }
    const Band* begin() const { return bands_.begin(); }
    const Band* end() const { return bands_.end(); }

private:
    ArrayList<Band> bands_;
};

} // namespace qeva
