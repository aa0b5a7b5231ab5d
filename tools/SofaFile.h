#pragma once

#include <mysofa.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <stdexcept>
#include <string>

struct FreeSofaFile {
    void operator()(MYSOFA_HRTF* file) const { mysofa_free(file); }
};

/// The impulse responses (HRIRs) of a SOFA file, as they were measured.
using SofaFile = std::unique_ptr<MYSOFA_HRTF, FreeSofaFile>;

/// Whether each measurement has a direction, and an impulse response for each ear. Other files hold
/// transfer functions, or the responses of several loudspeakers; some are damaged.
inline bool hasResponses(const MYSOFA_HRTF& file) {
    const auto holds = [](const MYSOFA_ARRAY& array, size_t count) {
        return array.elements == count &&
               std::all_of(array.values, array.values + count,
                           [](float value) { return std::isfinite(value); });
    };
    const size_t measurements = file.M, samples = measurements * file.R * file.N;
    return samples > 0 && holds(file.DataIR, samples) && file.C == 3 &&
           holds(file.SourcePosition, measurements * 3) && file.DataSamplingRate.elements > 0;
}

/// Throws when it can't read the file.
inline SofaFile loadSofaFile(const char* path) {
    // mysofa_open would resample the responses and change their levels.
    int error = 0;
    SofaFile file(mysofa_load(path, &error));
    if (!file) throw std::runtime_error(std::string("Can't read ") + path);
    if (!hasResponses(*file))
        throw std::runtime_error(std::string("Impulse responses are missing or damaged in ") +
                                 path);
    mysofa_tospherical(file.get()); // some have Cartesian positions
    return file;
}
