#pragma once

#include <vector>

#include "QEVAudio/hrtf/HRTF.h"

namespace QevHQ {

/// The HRTF data sets that an application may choose from, and the one that all voices use. Set 0
/// is built in. Operations return a Status.
///
/// It owns no samples and has no lock.
class HRTFManager {
public:
    static constexpr int kMaxDataSets = 64;

    /// Takes the host's rate, 16000 to 48000 Hz. Registered sets stay, and so does the one in use.
    int init(int sampleRate);

    /// The set's tables must stay as they are until unloadAll. `index` may be null.
    int registerDataSet(const HRTFDataSet* set, int* index);
    int setDataSetIndex(int index);

    /// Forgets all but the built-in set.
    int unloadAll();

    /// The set in use, and its own sample rate. Before init, that is the built-in set at 48000 Hz.
    const HRTFDataSet& dataSet() const { return sets_[current_]; }
    int sampleRate() const { return dataSet().sampleRate; }

    /// Finds the HRIRs of the set in use.
    HRTF& hrtf() { return hrtf_; }
    const HRTF& hrtf() const { return hrtf_; }

    /// Another number, never 0, each time that a set is put into use.
    unsigned revision() const { return revision_; }

private:
    std::vector<HRTFDataSet> sets_{builtInHRTFDataSet(48000)};
    int current_ = 0;
    unsigned revision_ = 1;
    int hostRate_ = 0; // 0 until init
    HRTF hrtf_{builtInHRTFDataSet(48000), 48000};
};

} // namespace QevHQ
