#pragma once

#include "dsp/ChannelLayout.h"
#include "dsp/ChannelLayoutSH.h"
#include "dsp/FrequencyBands.h"
#include "render/NestedAllPassReverb.h"

namespace qeva {

/// The one late reverberation that all sounds of a voice context share: four bands into a
/// first-order ambisonic field.
struct GenericReverb {
    /// Bands from 40 Hz to 15 kHz, two ears.
    GenericReverb()
        : GenericReverb(FrequencyBands(4, 40, 15000),
                        ChannelLayout(ChannelLayout::Type::Stereo, 0)) {}
    GenericReverb(const FrequencyBands& bands, const ChannelLayout& layout)
        : bands(bands), layout(layout) {
        transform.update(1);
    }

    NestedAllPassReverb reverb;
    ReverbSHTransform transform;
    FrequencyBands bands;     ///< in which the input arrives
    ChannelLayout layout;     ///< on which the field is heard in the end
    ChannelLayoutSH shLayout; ///< empty, since an HRTF and not loudspeakers plays the field
};

} // namespace qeva
