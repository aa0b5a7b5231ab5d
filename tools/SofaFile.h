#pragma once

#include <mysofa.h>

#include <memory>
#include <stdexcept>
#include <string>

struct FreeSofaFile {
    void operator()(MYSOFA_HRTF* file) const { mysofa_free(file); }
};

/// The impulse responses (HRIRs) of a SOFA file, as they were measured.
using SofaFile = std::unique_ptr<MYSOFA_HRTF, FreeSofaFile>;

/// Throws when it can't read the file.
inline SofaFile loadSofaFile(const char* path) {
    // mysofa_open would resample the responses and change their levels.
    int error = 0;
    SofaFile file(mysofa_load(path, &error));
    if (!file) throw std::runtime_error(std::string("Can't read ") + path);
    mysofa_tospherical(file.get()); // some have Cartesian positions
    return file;
}
