/*
 * Loads HRTFs from memory and from files and checks that writing them gives back the same bytes,
 * with the built-in data as the reference. A fixture creates the handle for each test and destroys
 * it in its destructor body, while the context it belongs to still exists.
 */
#include "Bytes.h"
#include "api/World.h"
#include "hrtf/DefaultHRTF.h"
#include "hrtf/HeaderlessFile.h"
#include "platform/CountingAllocator.h"
#include "platform/TemporaryFile.h"

namespace {

using qeva::HRTF;

struct HRTFs : testing::Test {
    HRTFs() { EXPECT_EQ(qevAudio_CreateHRTF(world.context, &hrtf), qevAudioSuccess); }
    ~HRTFs() override { EXPECT_EQ(qevAudio_DestroyHRTF(hrtf), qevAudioSuccess); }

    const CountingAllocator allocator;
    World world;
    qevAudioHRTF hrtf = nullptr;
    const std::string builtIn{std::begin(qeva::defaultHRTFData), std::end(qeva::defaultHRTFData)};
};

TEST_F(HRTFs, AreWrittenAsTheyWereReadAndOutliveADamagedFile) {
    ASSERT_EQ(readFrom(builtIn, qevAudio_HRTFReadData, hrtf), qevAudioSuccess);
    // A file cut short fails to load, and the write after it must still give the data of the
    // earlier, complete read.
    EXPECT_EQ(readFrom(builtIn.substr(0, 32823), qevAudio_HRTFReadData, hrtf),
              qevAudioError_Unknown);
    // Compared inside EXPECT_TRUE, so a failure doesn't print both binary strings.
    EXPECT_TRUE(written(qevAudio_HRTFWriteData, hrtf) == builtIn);
}

TEST_F(HRTFs, ComeFromFilesAndGoToThem) {
    {
        const TemporaryFile file(builtIn);
        ASSERT_EQ(qevAudio_HRTFReadFile(hrtf, file.path()), qevAudioSuccess);
    }
    const TemporaryFile file;
    ASSERT_EQ(qevAudio_HRTFWriteFile(hrtf, file.path()), qevAudioSuccess);
    EXPECT_TRUE(file.bytes() == builtIn);
}

TEST_F(HRTFs, FromHeaderlessFilesAreSampledSpectra) {
    const HeaderlessFile older({1.0f});
    const TemporaryFile file({older.bytes.begin(), older.bytes.end()});
    ASSERT_EQ(qevAudio_HRTFReadFileDat(hrtf, file.path()), qevAudioSuccess);
    EXPECT_EQ(hrtf->representation(), HRTF::Representation::Sampled);
    EXPECT_EQ(hrtf->domain(), HRTF::Domain::Spectrum);
    EXPECT_EQ(hrtf->shellCount(), 1u);
}

} // namespace
