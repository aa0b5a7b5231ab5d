/*
 * Keeps the list of data sets and builds a new HRTF whenever the rate or the choice changes.
 * Registering needs the rate from init and only extends the list; nothing sounds different until
 * setDataSetIndex picks the new entry.
 */
#include "QEVAudio/QEVAudio_HRTFManager.h"

#include "QEVAudio/signal/Status.h"

namespace QevHQ {
namespace {

bool isComplete(const HRTFDataSet& set) {
    return set.azimuthCounts && set.hrirs && set.delays && set.shHrirs && set.shMagnitudes;
}

} // namespace

int HRTFManager::init(int sampleRate) {
    if (sampleRate < 16000 || sampleRate > 48000) return kInvalidParameter;
    const HRTFDataSet builtIn = builtInHRTFDataSet(sampleRate);
    // First: without memory, nothing changes.
    hrtf_ = HRTF(current_ == 0 ? builtIn : dataSet(), sampleRate);
    hostRate_ = sampleRate;
    // Replaced even while another set is in use, so that a later return to index 0 finds tables
    // for the current rate.
    sets_[0] = builtIn;
    ++revision_;
    return kSuccess;
}

int HRTFManager::registerDataSet(const HRTFDataSet* set, int* index) {
    if (!set || !isComplete(*set) || !isUsable(*set) || !hasPlausibleTables(*set)) {
        return kInvalidParameter;
    }
    // The built-in set counts too, which leaves room for 63 others.
    if (sets_.size() == kMaxDataSets) return kOperationFailed;
    if (hostRate_ == 0) return kNotInitialised;
    sets_.push_back(*set);
    if (index) *index = int(sets_.size()) - 1;
    return kSuccess;
}

int HRTFManager::setDataSetIndex(int index) {
    if (index < 0 || index >= int(sets_.size())) return kInvalidParameter;
    hrtf_ = HRTF(sets_[index], hostRate_); // first: without memory, nothing changes
    current_ = index;
    ++revision_;
    return kSuccess;
}

int HRTFManager::unloadAll() {
    if (hostRate_ == 0) return kSuccess;
    // Switching comes before shrinking, or current_ could point past the end of the list.
    const int status = setDataSetIndex(0);
    sets_.resize(1);
    return status;
}

} // namespace QevHQ
