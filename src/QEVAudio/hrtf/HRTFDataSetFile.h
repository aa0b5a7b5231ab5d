#pragma once

#include "QEVAudio/hrtf/HRTFDataSet.h"

/// Files of HRTF data sets.
///
/// A file is the header of an HRTFDataSet and its five tables, each behind a four-letter name. All
/// numbers are little-endian and 32 bits wide.
namespace QevHQ {

enum HRTFFileStatus : int {
    kFileSuccess = 0,
    kFileNotAccessible = 1,
    kFileTooLarge = 2, ///< For the memory that is left.
    kFileDamaged = 100,
};

/// Describes the data set that a file's image holds. The set refers into the image, which must be
/// aligned like a block from malloc. A refusal leaves the set alone.
int readHRTFDataSetMemory(const void* image, long size, HRTFDataSet* set);

/// The file's image stays in memory for good, as data sets are never released. Only a set that
/// nobody has registered may be discarded.
int readHRTFDataSet(const char* path, HRTFDataSet* set);
void discardHRTFDataSet(const HRTFDataSet& set);

/// `sampleRate` must be the set's own, and 48000 or 16000.
int writeHRTFDataSet(const char* path, const HRTFDataSet& set, int sampleRate);

} // namespace QevHQ
