/*
 * Calls the API with arguments, states and amounts of memory that it can't work with, and compares
 * both the returned code and the text on standard output. The cases are rows for expectRefusals,
 * which makes the calls in their order, so a row may rely on what an earlier one has set. Only the
 * memory test has a loop of its own: it allows a call one more block each time until the call
 * succeeds. Some rows expect success, with a line about a replaced value or with silence.
 */
#include <functional>
#include <limits>
#include <utility>

#include "PlainWorld.h"
#include "api/sounds/SoundContext.h"
#include "platform/AllocationCount.h"

namespace {

constexpr float notANumber = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr auto invalid = qevAudioError_InvalidParam;
constexpr auto notInitialized = qevAudioError_NotInitialized;

// One row: a call that is put off until its output can be captured, and what must come of it.
struct Refusal {
    std::function<qevAudioResult()> call;
    qevAudioResult result;
    const char* line; ///< Empty for those that stay silent.
};

// Makes each call and compares its code and its output. The row's number tells silent rows apart
// when one fails, as they have no line to be known by.
void expectRefusals(std::initializer_list<Refusal> refusals) {
    int row = 0;
    for (const Refusal& refusal : refusals) {
        testing::internal::CaptureStdout();
        const qevAudioResult result = refusal.call();
        // The capture ends before the checks, or it would swallow what they print about a failure.
        const std::string output = testing::internal::GetCapturedStdout();
        // Silent rows have to give an empty string, as a std::string can't be made from a null
        // pointer.
        const std::string line = refusal.line;
        EXPECT_EQ(result, refusal.result) << "row " << row << ": " << line;
        // The whole output has to match, so a second line fails the row, and so does any line from
        // a call that should stay silent.
        EXPECT_EQ(output, line.empty() ? "" : line + "\n") << "row " << row;
        ++row;
    }
}

TEST(SoundRefusals, CheckArgumentsThenInitialisationThenTheSound) {
    SoundWorld world;
    qevAudioContext_* context = world.context;
    // Created but not initialised, for the rows about the missing initialisation.
    qevAudioContext_* empty;
    ASSERT_EQ(qevAudio_CreateContext(&empty, nullptr, 0), qevAudioSuccess);
    // One float stands in for results and for whole output blocks. That is enough only because
    // these calls are refused before they write to it.
    float value;
    // Several rows break more than one rule, and the answer tells which is checked first. The
    // second has a null result, no initialisation and the index 9, and is told of the parameter.
    // The third has the last two and is told of the initialisation. The fourth has the index 4 and
    // a minimum above its maximum, and is told of the index.
    expectRefusals({
        {[&] { return qevAudio_SetAudioSourceRange(nullptr, 0, 1, 2); }, invalid,
         "qevAudio_SetAudioSourceRange: Invalid parameter"},
        {[&] { return qevAudio_GetAudioSourceRange(empty, 9, &value, nullptr); }, invalid,
         "qevAudio_GetAudioSourceRange: Invalid parameter"},
        {[&] { return qevAudio_SetAudioSourceRange(empty, 9, 1, 2); }, notInitialized,
         "qevAudio_SetAudioSourceRange: QEVAudio not initialized"},
        {[&] { return qevAudio_SetAudioSourceRange(context, 4, 2, 1); }, invalid,
         "qevAudio_SetAudioSourceRange: Sound index out of range"},
        {[&] { return qevAudio_GetAudioSourceRadius(context, -1, &value); }, invalid,
         "qevAudio_GetAudioSourceRadius: Sound index out of range"},
        {[&] {
             // The input is null as well, but the answer speaks only of the initialisation.
             return qevAudio_SpatializeMonoSourceLR(empty, 0, nullptr, &value, &value, nullptr);
         },
         notInitialized, "qevAudio_SpatializeMonoSourceLR: QEVAudio not initialized"},
        {[&] { return qevAudio_MixInSharedReverbInterleaved(context, nullptr, nullptr); }, invalid,
         "qevAudio_MixInSharedReverbInterleaved: Invalid parameter"},
        {[&] { return qevAudio_MixInSharedReverbInterleaved(context, nullptr, &value); },
         qevAudioError_ReverbDisabled, ""},
    });
    // Made by hand, so the world doesn't destroy it.
    qevAudio_DestroyContext(empty);
}

TEST(SoundRefusals, NameTheOffendingValue) {
    SoundWorld world;
    qevAudioContext_* context = world.context;
    // Numbers are printed with six decimals, so the scale 1e-10 and the lower limit of its range
    // both appear as 0.000000. A scale of 0 is no error but becomes 1. The up vector is printed as
    // it is used: of length 1, although 2 was given, and with z negated, hence −0. The last three
    // calls succeed, as they clamp the value and only report it.
    expectRefusals({
        {[&] { return qevAudio_SetAudioSourceRange(context, 0, 2, 1); }, invalid,
         "qevAudio_SetAudioSourceRange: RangeMin 2.000000 is greater than RangeMax 1.000000"},
        {[&] { return qevAudio_SetAudioSourceRange(context, 0, -1, 1); }, invalid,
         "qevAudio_SetAudioSourceRange: RangeMin -1.000000 is less than 0.0"},
        {[&] { return qevAudio_SetAudioSourceRadius(context, 0, -1); }, invalid,
         "qevAudio_SetAudioSourceRadius: Radius -1.000000 is less than 0.0"},
        {[&] { return qevAudio_SetAudioReverbSendLevel(context, 0, -1); }, invalid,
         "qevAudio_SetAudioReverbSendLevel: Level -1.000000 is less than 0.0"},
        {[&] { return qevAudio_SetNearFieldDistance(context, 0, -1); }, invalid,
         "qevAudio_SetNearFieldDistance: dist -1.000000 is less than 0.0"},
        {[&] { return qevAudio_SetAudioSourceAttenuationMode(context, 0, 2, 10.5f); }, invalid,
         "qevAudio_SetAudioSourceAttenuationMode: Invalid parameter"},
        // These would leave the room without a sound that is a number.
        {[&] { return qevAudio_SetAudioSourceAttenuationMode(context, 0, 2, -infinity); }, invalid,
         "qevAudio_SetAudioSourceAttenuationMode: Invalid parameter"},
        {[&] { return qevAudio_SetAudioReverbSendLevel(context, 0, infinity); }, invalid,
         "qevAudio_SetAudioReverbSendLevel: Invalid parameter"},
        {[&] { return qevAudio_SetNearFieldDistance(context, 0, infinity); }, invalid,
         "qevAudio_SetNearFieldDistance: Invalid parameter"},
        {[&] { return qevAudio_SetUnitScale(context, 1e-10f); }, invalid,
         "qevAudio_SetUnitScale: Invalid unit scale: 0.000000! (Expected range 0.000000 - "
         "10000000000.000000)"},
        {[&] { return qevAudio_SetUnitScale(context, 0); }, qevAudioSuccess,
         "qevAudio_SetUnitScale: Ignoring invalid unit scale: 0.0, setting to default 1.0"},
        {[&] { return qevAudio_SetListenerVectors(context, 0, 0, 0, 0, 0, 0, 0, 2, 0); }, invalid,
         "qevAudio_SetListenerVectors: Invalid listener orientation: forward=(0.000000, 0.000000, "
         "0.000000) up=(0.000000, 1.000000, -0.000000)"},
        {[&] { return qevAudio_SetDynamicRoomRaysPerSecond(context, 10000); }, qevAudioSuccess,
         "qevAudio_SetDynamicRoomRaysPerSecond: RaysPerSecond 10000 is outside the range 0 - 8192, "
         "clamping value"},
        {[&] { return qevAudio_SetDynamicRoomInterpSpeed(context, 2); }, qevAudioSuccess,
         "qevAudio_SetDynamicRoomInterpSpeed: InterpSpeed 2.000000 is outside the range 0.000000 - "
         "1.000000, clamping value"},
        {[&] { return qevAudio_SetDynamicRoomMaxWallDistance(context, 251); }, qevAudioSuccess,
         "qevAudio_SetDynamicRoomMaxWallDistance: MaxWallDistance 251.000000 is outside the range "
         "0.000000 - 250.000000, clamping value"},
    });
}

TEST(SoundRefusals, RefuseConfigurationsThatCannotPlay) {
    // A refused initialisation leaves the context uninitialised, so one context serves all the
    // cases.
    qevAudioContext_* context;
    ASSERT_EQ(qevAudio_CreateContext(&context, nullptr, 0), qevAudioSuccess);
    struct Case {
        qevAudioSpatializerContextConfiguration configuration;
        const char* message;
    };
    // The fields are the structure's size, the number of sources, the sample rate and the buffer
    // length. A size of 20 instead of 16 passes for another version. The sample rates are one step
    // outside their range at either end. 48001 frames at 48000 Hz are just over one second, which
    // the message gives in whole seconds as 1.
    for (const Case& c : {
             Case{{20, 1, 48000, 512}, "Bad configuration version"},
             Case{{16, 0, 48000, 512}, "MaxNumSources must be > 0"},
             Case{{16, 1, 15999, 512},
                  "Invalid sample rate: 15999! (Expected range 16000 - 48000)"},
             Case{{16, 1, 48001, 512},
                  "Invalid sample rate: 48001! (Expected range 16000 - 48000)"},
             Case{{16, 1, 48000, 0}, "Invalid buffer length: 0! (Expected range 1 - 65536)"},
             Case{{16, 1, 48000, 48001},
                  "Invalid buffer length:  1 seconds! (Must be less than  1 seconds)"},
         }) {
        // A Refusal keeps only a pointer to its line, so this string has to live until
        // expectRefusals has returned.
        const std::string line = std::string("qevAudio_InitializeContext: ") + c.message;
        expectRefusals({{[&] { return qevAudio_InitializeContext(context, &c.configuration); },
                         invalid, line.c_str()}});
    }
    qevAudio_DestroyContext(context);
}

TEST(SoundRefusals, RefuseRoomsThatHaveNoMeaning) {
    SoundWorld world;
    qevAudioContext_* context = world.context;
    // Turns a change to a good box into a call. The inner lambda copies `spoil`, because the
    // parameter is gone by the time the call is made.
    const auto setBox = [&](void (*spoil)(qevAudioBoxRoomParameters&)) {
        return [=] {
            // The first field is the structure's own size, by which the API recognises its
            // version. The row with 44 makes it wrong on purpose.
            qevAudioBoxRoomParameters box{sizeof box, 1, 1, 1, 1, 1, 1, 4, 3, 5};
            spoil(box);
            return qevAudio_SetSimpleBoxRoomParameters(context, &box);
        };
    };
    // Also expected for a reflection that is no number. NaN compares false with both limits, so a
    // test like x < 0 || x > 1 would let it through.
    const char* const badReflection =
        "qevAudio_SetSimpleBoxRoomParameters: Reflection parameter out of range, must be between 0 "
        "and 1";
    // The order counts here: once the dynamic box is chosen, even an unspoilt box is refused, and
    // silently. The last two values, 25 and 2, are one above their ranges and come back as
    // qevAudioError_OutOfRange, not as an invalid parameter.
    expectRefusals({
        {setBox([](auto& box) { box.size = 44; }), invalid,
         "qevAudio_SetSimpleBoxRoomParameters: Param size invalid -- mismatched versions?"},
        {setBox([](auto& box) { box.depth = -1; }), invalid,
         "qevAudio_SetSimpleBoxRoomParameters: Invalid parameter"},
        {setBox([](auto& box) { box.width = notANumber; }), invalid,
         "qevAudio_SetSimpleBoxRoomParameters: Invalid parameter"},
        {setBox([](auto& box) { box.reflectUp = 1.1f; }), invalid, badReflection},
        {setBox([](auto& box) { box.reflectUp = notANumber; }), invalid, badReflection},
        {[&] { return qevAudio_SetReflectionModel(context, 4); }, invalid,
         "qevAudio_SetReflectionModel: Invalid parameter"},
        {[&] { return qevAudio_SetReflectionModel(context, qevAudioReflectionModel_DynamicBox); },
         qevAudioSuccess, ""},
        {setBox([](auto&) {}), invalid, ""}, // only for a static room
        {[&] { return qevAudio_SetReflectionBounceCount(context, 25); }, qevAudioError_OutOfRange,
         "qevAudio_SetReflectionBounceCount: Bounce count 25 is outside the range 0 - 24"},
        {[&] { return qevAudio_SetAmbisonicReflectionOrder(context, 2); }, qevAudioError_OutOfRange,
         "qevAudio_SetAmbisonicReflectionOrder: Reflection order 2 is outside the range 0 - 1"},
    });
}

TEST(SoundRefusals, RefuseStreamsAnalysersAndDataSetsThatCannotWork) {
    SoundWorld world;
    qevAudioContext_* context = world.context;
    qevAudioAmbisonicStream* stream;
    // Good for blocks of up to 64 frames. The rows that fail to create a stream get the address of
    // this same pointer and must leave it alone, as later rows and the end of the test still use
    // it.
    ASSERT_EQ(qevAudio_CreateAmbisonicStream(context, 0, 64, 1, 1, &stream), qevAudioSuccess);
    // Four channels of 65 frames, one more than the stream takes, so the block that is too long
    // still lies within the buffer.
    std::vector<float> samples(4 * 65);
    float* const data = samples.data();
    void* analyzer = nullptr;
    int32_t index;
    // Order 9 and format 2 are refused for a stream, and order 4 for a loudspeaker. The data set
    // index 1 doesn't exist, since this world has registered none beside the built-in one at 0.
    // Port 70000 is above 65535, the highest there is.
    expectRefusals({
        {[&] { return qevAudio_CreateAmbisonicStream(context, 0, 64, 1, 9, &stream); }, invalid,
         "qevAudio_CreateAmbisonicStream: Invalid parameter"},
        {[&] { return qevAudio_CreateAmbisonicStream(context, 0, 64, 2, 1, &stream); }, invalid,
         "qevAudio_CreateAmbisonicStream: Invalid parameter"},
        {[&] {
             // The line names another function, qevAudio_ProcessAmbisonicStreamInternalLR, because
             // it is there that the length is checked.
             return qevAudio_ProcessAmbisonicStreamInterleaved(context, stream, data, data, 65);
         },
         invalid, "qevAudio_ProcessAmbisonicStreamInternalLR: Invalid parameter"},
        {[&] { return qevAudio_RenderAmbisonicSpeakerFeed(data, 1, 4, data, 1, 0, 0, 1); }, invalid,
         "qevAudio_RenderAmbisonicSpeakerFeed: Invalid parameter"},
        {[&] {
             return qevAudio_ProcessQuadBinaural(data, data, data, data, 1, data, notANumber, 0, 1);
         },
         qevAudioError_Unknown, ""},
        {[&] { return qevAudio_CreateSpectrumAnalyzer(1, 1000, 0, &analyzer); }, invalid,
         "qevAudio_CreateSpectrumAnalyzer: Invalid parameter"},
        {[&] { return qevAudio_LoadHRTFDataSet(context, "no such file", &index); },
         qevAudioError_Unknown, ""},
        {[&] { return qevAudio_SetHRTFDataSetIndex(context, 1); }, invalid, ""},
        {[&] { return qevAudio_SetProfilerEnabled(nullptr, 1); }, qevAudioError_Unknown, ""},
        {[&] { return qevAudio_SetProfilerPort(context, 70000); }, invalid, ""},
    });
    qevAudio_DestroyAmbisonicStream(stream);
}

/// The leak checker sees whether all that was built is released.
TEST(SoundRefusals, ChangeNothingWhereverMemoryRunsOut) {
    // Its own set is the chosen one, so a switch to the built-in set by a call that failed would
    // be noticed.
    PlainWorld world;
    qevAudioAmbisonicStream* stream = nullptr;
    void* analyzer = nullptr;
    int32_t index = 0;
    // The choice of set 0 has to come last. Once it succeeds, the world's own set is no longer the
    // chosen one, and the check of hrirs would fail for any case after it.
    const struct {
        const char* name;
        std::function<qevAudioResult()> call;
    } cases[] = {
        {"qevAudio_CreateAmbisonicStream",
         [&] { return qevAudio_CreateAmbisonicStream(world.context, 0, 64, 1, 1, &stream); }},
        {"qevAudio_CreateSpectrumAnalyzer",
         [&] { return qevAudio_CreateSpectrumAnalyzer(1, 64, 0, &analyzer); }},
        {"qevAudio_RegisterHRTFDataSet",
         [&] { return qevAudio_RegisterHRTFDataSet(world.context, &world.set, &index); }},
        {"qevAudio_SetHRTFDataSetIndex",
         [&] { return qevAudio_SetHRTFDataSetIndex(world.context, 0); }},
    };
    for (const auto& [name, call] : cases) {
        // With 0, 1, 2 and more blocks allowed, each allocation of the call gets its turn to be
        // the one that fails.
        for (size_t blocks = 0;; ++blocks) {
            SCOPED_TRACE(testing::Message() << name << " with " << blocks << " blocks");
            qevAudioResult result;
            // Capturing may need memory itself, so it begins before the shortage and is read after
            // it.
            testing::internal::CaptureStdout();
            {
                const MemoryShortage shortage(blocks);
                result = call();
            }
            const std::string log = testing::internal::GetCapturedStdout();
            // Success is 0. A call that succeeds with no block at all would have allocated
            // nothing, and its case would prove nothing.
            if (!result) {
                EXPECT_GT(blocks, 0u);
                break;
            }
            // An ASSERT, because a call that kept returning some other error would otherwise keep
            // this loop going for ever.
            ASSERT_EQ(result, qevAudioError_AllocationFailed);
            EXPECT_EQ(log, std::string(name) + ": Error: out of memory!\n");
            // A failed call may not have touched its results. This needs them to be empty at the
            // start of each case.
            EXPECT_TRUE(!stream && !analyzer && index == 0);
            EXPECT_EQ(world.context->shared.dataSets.dataSet().hrirs, world.set.hrirs);
        }
        // What the successful call made is released and its pointer emptied, so that the check
        // above holds for the next case as well. The index is put back for the same reason.
        if (stream) qevAudio_DestroyAmbisonicStream(std::exchange(stream, nullptr));
        if (analyzer) qevAudio_DestroySpectrumAnalyzer(std::exchange(analyzer, nullptr));
        index = 0;
    }
}

TEST(SoundRefusals, RefuseGeometriesAndMaterialsThatMakeNoSense) {
    qevAudioContext_* context; // they need no initialisation
    ASSERT_EQ(qevAudio_CreateContext(&context, nullptr, 0), qevAudioSuccess);
    qevAudioAudioGeometry* geometry;
    qevAudioMaterial material;
    // Succeeds on a context that was only created, and so does the material.
    ASSERT_EQ(qevAudio_CreateAudioGeometry(context, &geometry), qevAudioSuccess);
    ASSERT_EQ(qevAudio_CreateAudioMaterial(context, &material), qevAudioSuccess);

    // The one NaN, in the first element, is enough for the transform to be refused further down.
    float value, transform[16] = {notANumber};
    const float vertices[9] = {};
    // There are only the vertices 0, 1 and 2, so the 3 points past them. The rows with a null
    // pointer never get that far; the upload with all its pointers does, and fails for it.
    const uint32_t indices[] = {0, 1, 3};
    const qevAudioMeshGroup group{0, 1, qevAudioFaceType_Triangles, nullptr};
    // Makes a call that uploads one triangle. The pointers are copied into the inner lambda, as
    // the parameters are gone when it runs.
    const auto upload = [](qevAudioAudioGeometry* target, const float* v, const uint32_t* i,
                           const qevAudioMeshGroup* g) {
        return [=] {
            return qevAudio_AudioGeometryUploadMeshArrays(target, v, 0, 3, 0,
                                                          qevAudioScalarType_Float32, i, 0, 3,
                                                          qevAudioScalarType_UInt32, g, 1);
        };
    };
    const char* const badArrays = "qevAudio_AudioGeometryUploadMeshArrays: Invalid parameter";
    const qevAudioSerializer nothing{};

// Makes a row whose line begins with the function's own name, written once for both the call and
// the text.
#define INVALID(function, ...) \
    Refusal{[&] { return function(__VA_ARGS__); }, invalid, #function ": Invalid parameter"}
    // 24000 Hz is still accepted for a material and 24001 is not. Null pointers bring a line where
    // the API itself checks them, but a null serializer for an existing geometry is refused
    // without one.
    expectRefusals({
        INVALID(qevAudio_CreateAudioGeometry, nullptr, &geometry),
        INVALID(qevAudio_CreateAudioGeometry, context, nullptr),
        INVALID(qevAudio_DestroyAudioGeometry, nullptr),
        INVALID(qevAudio_AudioGeometryUploadMesh, geometry, nullptr),
        {upload(nullptr, vertices, indices, &group), invalid, badArrays},
        {upload(geometry, nullptr, indices, &group), invalid, badArrays},
        {upload(geometry, vertices, nullptr, &group), invalid, badArrays},
        {upload(geometry, vertices, indices, nullptr), invalid, badArrays},
        INVALID(qevAudio_AudioGeometrySetTransform, geometry, nullptr),
        INVALID(qevAudio_AudioGeometryGetTransform, nullptr, transform),
        INVALID(qevAudio_AudioGeometryWriteMeshFile, geometry, nullptr),
        INVALID(qevAudio_AudioGeometryReadMeshFile, nullptr, "mesh"),
        INVALID(qevAudio_AudioGeometryWriteMeshFileObj, nullptr, "mesh"),
        INVALID(qevAudio_AudioGeometryWriteMeshData, nullptr, &nothing),
        INVALID(qevAudio_AudioGeometryReadMeshData, nullptr, &nothing),
        INVALID(qevAudio_CreateAudioMaterial, nullptr, &material),
        INVALID(qevAudio_DestroyAudioMaterial, nullptr),
        INVALID(qevAudio_AudioMaterialSetFrequency, material, 0, 24001, 1),
        INVALID(qevAudio_AudioMaterialSetFrequency, material, 0, 1000, -0.1f),
        INVALID(qevAudio_AudioMaterialSetFrequency, material, 0, 1000, notANumber),
        INVALID(qevAudio_AudioMaterialGetFrequency, material, 0, notANumber, &value),
        INVALID(qevAudio_AudioMaterialGetFrequency, material, 0, 1000, nullptr),
        INVALID(qevAudio_AudioMaterialReset, nullptr, 0),
        {[&] { return qevAudio_AudioMaterialSetFrequency(material, 0, 24000, 1); }, qevAudioSuccess,
         ""},
        // What the engine refuses comes with its code, and without a line.
        {upload(geometry, vertices, indices, &group), qevAudioError_OperationFailed, ""},
        {[&] { return qevAudio_AudioGeometrySetTransform(geometry, transform); }, invalid, ""},
        {[&] { return qevAudio_AudioGeometryReadMeshData(geometry, nullptr); }, invalid, ""},
        {[&] { return qevAudio_AudioGeometryReadMeshFile(geometry, "no such file"); }, invalid, ""},
        {[&] { return qevAudio_AudioMaterialReset(material, 3); }, invalid, ""},
    });
#undef INVALID
    qevAudio_DestroyContext(context); // the leak checker sees whether both go with it
}

} // namespace
