#pragma once

#include "QEVAudio/QEVAudio_HRTF.h"

namespace QevHQ {

/// The data sets that an application may choose from, and the one that all voices use. Set 0 is
/// built in. Operations return a Status.
///
/// It owns no samples and has no lock.
class HRTFManager {
public:
    /// Takes the host's rate, 16000 to 48000 Hz, and returns to the built-in set. Registered sets
    /// stay.
    int init(int sampleRate);

    /// The set's tables must stay as they are until unloadAll.
    int registerDataSet(const HRTFDataSet* set, int* index);
    int setDataSetIndex(int index);

    /// Forgets all but the built-in set.
    int unloadAll();

    /// The set in use, and its sample rate; 0 before init.
    const HRTFDataSet& dataSet() const;
    int sampleRate() const;

    /// Finds the responses of the set in use.
    HRTF& hrtf();
};

} // namespace QevHQ
