#include <gtest/gtest.h>

#include "platform/RunProgram.h"
#include "platform/TemporaryFile.h"

namespace {

/// Files of transfer functions have no Data.IR. Without the first digit of 512, responses would
/// have 12 samples.
TEST(DefaultHRTFProgram, RefusesFilesWithoutImpulseResponsesByDirection) {
    std::ostringstream measured;
    measured << std::ifstream(MEASURED_HRTF, std::ios::binary).rdbuf();
    for (const char* missing : {"Data.IR", "SourcePosition", "Data.SamplingRate", "512"}) {
        std::string bytes = measured.str();
        bytes.at(bytes.find(missing)) = 'X';
        const TemporaryFile file(bytes);
        EXPECT_EQ(runProgram({DEFAULT_HRTF_PROGRAM, file.path(), "/dev/null"}), 1) << missing;
    }
}

} // namespace
