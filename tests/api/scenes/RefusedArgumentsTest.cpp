/*
 * Calls the public functions with arguments they must turn down and checks both the result code
 * and that nothing was written. Each test builds a list of calls, which one helper runs in order,
 * and afterwards compares the possible outputs with their starting values. The bad arguments are
 * null handles and pointers, numbers out of range, unusable files, handles from another context
 * and objects with no context. The lists share their handles, so a call that is wrongly accepted
 * can also upset the ones after it.
 */
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "api/Meshes.h"
#include "api/World.h"
#include "dsp/AudioMaterial.h"
#include "engine/AudioContext.h"
#include "engine/AudioListener.h"
#include "engine/AudioObject.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"
#include "platform/Serializer.h"

namespace {

// One call to check. It is kept as a function so that the whole list can be built before anything
// runs, and its source text goes with it because the result code alone wouldn't tell which entry
// failed.
struct Call {
    const char* text;
    std::function<qevAudioResult()> run;
    // Used whenever an entry names no code, which is the case for most of the list entries.
    qevAudioResult expected = qevAudioError_InvalidParam;
};
// Turns an expression into its text and a lambda that evaluates it later. Commas within the
// parentheses of the call don't split the argument, so only a code after the closing parenthesis
// ends up in the variadic part. Without one, the initializer ends in a comma, which the language
// allows, and the expected code keeps its default. The lambda captures by reference, so the list
// must be run while the locals it names are alive.
#define CALL(expression, ...)                                \
    Call {                                                   \
#expression, [&] { return expression; }, __VA_ARGS__ \
    }

// Goes through the list in order and carries on after a failure, so one run reports all the
// entries that differ. The order matters where an entry changes something that later ones use.
void expectResults(const std::vector<Call>& calls) {
    for (const Call& call : calls) EXPECT_EQ(call.run(), call.expected) << call.text;
}

/// Whatever a refused call could write to.
struct Outputs {
    // Compares member by member, so a new member is covered without further code as long as its
    // type can be compared.
    bool operator==(const Outputs&) const = default;

    // Handles start as null, so one that is created or looked up in spite of the refusal makes the
    // comparison fail.
    qevAudioPropagationContext context{};
    qevAudioScene scene{};
    qevAudioSceneResult result{};
    qevAudioSource source{};
    qevAudioListener listener{};
    qevAudioObject object{};
    qevAudioGeometry geometry{};
    qevAudioMaterial material{};
    qevAudioHRTF hrtf{};
    void* userData{};
    // Numbers start at 77 and not at 0, so that a call which clears its output before refusing is
    // noticed as well.
    uint32_t flags = 77;
    size_t count = 77;
    float number = 77;
    // The first three differ from each other and the other thirteen are 0, so overwriting,
    // clearing or moving the first values shows.
    std::array<float, 16> numbers{77, 78, 79};
};

// Puts a null in place of each handle or pointer that must not be null. Where a function takes
// several, the null moves from one position to the next while the others stay valid, so each check
// is exercised by itself: qevAudio_SourceReadWrite has four such entries.
TEST(RefusedArguments, NullHandles) {
    World world;
    Outputs out;
    // Points into the outputs, so whatever is written through it is caught by the comparison at
    // the end. The same array serves as a transform, a vector, samples and user data, which works
    // because no call in the list should get as far as using it.
    float* const numbers = out.numbers.data();
    // Kept apart from the result handle in the outputs, which has to stay null for the comparison.
    // This one is really created, since the entries with a null second argument need a valid first
    // one.
    qevAudioSceneResult result;
    qevAudio_CreateSceneResult(&result);
    qevAudioSourceConfiguration configuration{};
    // Two times four samples take 8 of the 16 floats. The block stands in for both input and
    // output in the calls that read and write.
    qevAudioBuffer block{2, 4, numbers, nullptr};
    qevAudioSourceDirectIR directIR{numbers, 4, numbers, 12, 0, 0, 0};
    // The two functions of an allocator belong together, as memory from one has to go back through
    // its partner. Each of the two entries gives one half and leaves the other null, and both must
    // be refused.
    void* (*const allocate)(size_t) = std::malloc;

    // Destroy, remove and clear calls get a null where a handle belongs, so the objects of the
    // world stay whole for the rest of the list. Besides the nulls there are a few numbers out of
    // range: the scene has no second object, source or listener, so index 1 is refused, and so is
    // attenuation mode 5.
    expectResults({
        // Contexts
        CALL(qevAudio_SetAllocator(allocate, nullptr)),
        CALL(qevAudio_SetAllocator(nullptr, std::free)),
        CALL(qevAudio_InitializeContextConfiguration(nullptr)),
        CALL(qevAudio_CreateContext2(nullptr, nullptr)),
        CALL(qevAudio_DestroyContext2(nullptr)),
        CALL(qevAudio_ContextSetPropertyf(nullptr, 0, 1)),
        CALL(qevAudio_ContextGetPropertyf(nullptr, 0, numbers)),
        CALL(qevAudio_ContextGetPropertyf(world.context, 0, nullptr)),
        CALL(qevAudio_SetSampleRate(nullptr, 48000)),
        CALL(qevAudio_ContextGetFrequencyBandCenters(nullptr, numbers, 4)),
        CALL(qevAudio_ContextGetFrequencyBandCenters(world.context, nullptr, 4)),
        CALL(qevAudio_ContextSetThreadAffinity(nullptr, 1)),
        CALL(qevAudio_ContextSetFlag(nullptr, 1, true)),
        CALL(qevAudio_ContextSetFlags(nullptr, 1)),
        CALL(qevAudio_ContextGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_ContextGetFlags(world.context, nullptr)),

        // Scenes
        CALL(qevAudio_CreateScene(nullptr, &out.scene, nullptr)),
        CALL(qevAudio_CreateScene(world.context, nullptr, nullptr)),
        CALL(qevAudio_DestroyScene(nullptr)),
        CALL(qevAudio_SceneGetObjectCount(nullptr, &out.count)),
        CALL(qevAudio_SceneGetObjectCount(world.scene, nullptr)),
        CALL(qevAudio_SceneGetSourceCount(nullptr, &out.count)),
        CALL(qevAudio_SceneGetSourceCount(world.scene, nullptr)),
        CALL(qevAudio_SceneGetListenerCount(nullptr, &out.count)),
        CALL(qevAudio_SceneGetListenerCount(world.scene, nullptr)),
        CALL(qevAudio_SceneGetObject(nullptr, 0, &out.object)),
        CALL(qevAudio_SceneGetObject(world.scene, 0, nullptr)),
        CALL(qevAudio_SceneGetObject(world.scene, 1, &out.object)),
        CALL(qevAudio_SceneGetSource(nullptr, 0, &out.source)),
        CALL(qevAudio_SceneGetSource(world.scene, 0, nullptr)),
        CALL(qevAudio_SceneGetSource(world.scene, 1, &out.source)),
        CALL(qevAudio_SceneGetListener(nullptr, 0, &out.listener)),
        CALL(qevAudio_SceneGetListener(world.scene, 0, nullptr)),
        CALL(qevAudio_SceneGetListener(world.scene, 1, &out.listener)),
        CALL(qevAudio_SceneAddObject(nullptr, world.object)),
        CALL(qevAudio_SceneAddObject(world.scene, nullptr)),
        CALL(qevAudio_SceneAddSource(nullptr, world.source)),
        CALL(qevAudio_SceneAddSource(world.scene, nullptr)),
        CALL(qevAudio_SceneAddListener(nullptr, world.listener)),
        CALL(qevAudio_SceneAddListener(world.scene, nullptr)),
        CALL(qevAudio_SceneRemoveObject(nullptr, world.object)),
        CALL(qevAudio_SceneRemoveObject(world.scene, nullptr)),
        CALL(qevAudio_SceneRemoveSource(nullptr, world.source)),
        CALL(qevAudio_SceneRemoveSource(world.scene, nullptr)),
        CALL(qevAudio_SceneRemoveListener(nullptr, world.listener)),
        CALL(qevAudio_SceneRemoveListener(world.scene, nullptr)),
        CALL(qevAudio_SceneClearObjects(nullptr)),
        CALL(qevAudio_SceneClearSources(nullptr)),
        CALL(qevAudio_SceneClearListeners(nullptr)),
        CALL(qevAudio_SceneSetPropertyf(nullptr, 0, 1)),
        CALL(qevAudio_SceneGetPropertyf(nullptr, 0, numbers)),
        CALL(qevAudio_SceneGetPropertyf(world.scene, 0, nullptr)),
        CALL(qevAudio_SceneSetResult(nullptr, result)),
        CALL(qevAudio_SceneSetResult(world.scene, nullptr)),
        CALL(qevAudio_SceneGetResult(nullptr, &out.result)),
        CALL(qevAudio_SceneGetResult(world.scene, nullptr)),
        CALL(qevAudio_SceneSetUserData(nullptr, numbers)),
        CALL(qevAudio_SceneGetUserData(nullptr, &out.userData)),
        CALL(qevAudio_SceneGetUserData(world.scene, nullptr)),
        CALL(qevAudio_SceneUpdate(nullptr, 0.1f)),
        CALL(qevAudio_SceneUpdateAsync(nullptr, 0.1f)),
        CALL(qevAudio_SceneFinishUpdate(nullptr)),

        // Scene results
        CALL(qevAudio_CreateSceneResult(nullptr)),
        CALL(qevAudio_DestroySceneResult(nullptr)),
        CALL(qevAudio_SceneResultLock(nullptr)),
        CALL(qevAudio_SceneResultUnlock(nullptr)),
        CALL(qevAudio_SceneResultSetFlag(nullptr, 1, true)),
        CALL(qevAudio_SceneResultSetFlags(nullptr, 1)),
        CALL(qevAudio_SceneResultGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_SceneResultGetFlags(result, nullptr)),
        CALL(qevAudio_SceneResultGetPropertyf(nullptr, 0, numbers)),
        CALL(qevAudio_SceneResultGetPropertyf(result, 0, nullptr)),
        CALL(qevAudio_SceneResultGetPairID(nullptr, world.source, world.listener, &out.count)),
        CALL(qevAudio_SceneResultGetPairID(result, nullptr, world.listener, &out.count)),
        CALL(qevAudio_SceneResultGetPairID(result, world.source, nullptr, &out.count)),
        CALL(qevAudio_SceneResultGetPairID(result, world.source, world.listener, nullptr)),
        CALL(qevAudio_SceneResultGetPairIntensityIRFormat(nullptr, 0, numbers, &out.count,
                                                          &out.count)),
        CALL(qevAudio_SceneResultGetPairIntensityIRBand(nullptr, 0, 0, numbers, 1)),

        // Sources
        CALL(qevAudio_InitializeSourceConfiguration(nullptr)),
        CALL(qevAudio_GetSourceConfiguration(nullptr, &configuration)),
        CALL(qevAudio_GetSourceConfiguration(world.source, nullptr)),
        CALL(qevAudio_CreateSource(nullptr, &out.source, nullptr)),
        CALL(qevAudio_CreateSource(world.context, nullptr, nullptr)),
        CALL(qevAudio_DestroySource(nullptr)),
        CALL(qevAudio_SourceReset(nullptr)),
        CALL(qevAudio_SourceSetTransform(nullptr, numbers)),
        CALL(qevAudio_SourceSetTransform(world.source, nullptr)),
        CALL(qevAudio_SourceGetTransform(nullptr, numbers)),
        CALL(qevAudio_SourceGetTransform(world.source, nullptr)),
        CALL(qevAudio_SourceSetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_SourceSetPropertyfv(world.source, 1, nullptr)),
        CALL(qevAudio_SourceGetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_SourceGetPropertyfv(world.source, 1, nullptr)),
        CALL(qevAudio_SourceSetPropertyf(nullptr, 2, 1)),
        CALL(qevAudio_SourceGetPropertyf(nullptr, 2, numbers)),
        CALL(qevAudio_SourceGetPropertyf(world.source, 2, nullptr)),
        CALL(qevAudio_SourceSetAttenuation(nullptr, 1, nullptr)),
        CALL(qevAudio_SourceSetAttenuation(world.source, 5, nullptr)),
        CALL(qevAudio_SourceSetGeometry(nullptr, nullptr)),
        CALL(qevAudio_SourceGetGeometry(nullptr, &out.geometry)),
        CALL(qevAudio_SourceGetGeometry(world.source, nullptr)),
        CALL(qevAudio_SourceSetDTF(nullptr, nullptr)),
        CALL(qevAudio_SourceGetDTF(nullptr, &out.hrtf)),
        CALL(qevAudio_SourceGetDTF(world.source, nullptr)),
        CALL(qevAudio_SourceSetFlag(nullptr, 1, true)),
        CALL(qevAudio_SourceSetFlags(nullptr, 1)),
        CALL(qevAudio_SourceGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_SourceGetFlags(world.source, nullptr)),
        CALL(qevAudio_SourceSetUserData(nullptr, numbers)),
        CALL(qevAudio_SourceGetUserData(nullptr, &out.userData)),
        CALL(qevAudio_SourceGetUserData(world.source, nullptr)),
        CALL(qevAudio_SourceWrite(nullptr, &block)),
        CALL(qevAudio_SourceWrite(world.source, nullptr)),
        CALL(qevAudio_SourceWriteInterleaved(nullptr, 1, 4, numbers)),
        CALL(qevAudio_SourceWriteInterleaved(world.source, 1, 4, nullptr)),
        CALL(qevAudio_SourceReadWrite(nullptr, world.listener, &block, &block)),
        CALL(qevAudio_SourceReadWrite(world.source, nullptr, &block, &block)),
        CALL(qevAudio_SourceReadWrite(world.source, world.listener, nullptr, &block)),
        CALL(qevAudio_SourceReadWrite(world.source, world.listener, &block, nullptr)),
        CALL(qevAudio_SourceReadWriteInterleaved(nullptr, world.listener, 1, 2, 4, numbers,
                                                 numbers)),
        CALL(qevAudio_SourceReadWriteInterleaved(world.source, nullptr, 1, 2, 4, numbers, numbers)),
        CALL(qevAudio_SourceReadWriteInterleaved(world.source, world.listener, 1, 2, 4, nullptr,
                                                 numbers)),
        CALL(qevAudio_SourceReadWriteInterleaved(world.source, world.listener, 1, 2, 4, numbers,
                                                 nullptr)),
        CALL(qevAudio_SourceGetDirectIR(nullptr, world.listener, &directIR)),
        CALL(qevAudio_SourceGetDirectIR(world.source, nullptr, &directIR)),
        CALL(qevAudio_SourceGetDirectIR(world.source, world.listener, nullptr)),

        // Listeners
        CALL(qevAudio_InitializeListenerConfiguration(nullptr)),
        CALL(qevAudio_GetListenerConfiguration(nullptr, &configuration)),
        CALL(qevAudio_GetListenerConfiguration(world.listener, nullptr)),
        CALL(qevAudio_CreateListener(nullptr, &out.listener, nullptr)),
        CALL(qevAudio_CreateListener(world.context, nullptr, nullptr)),
        CALL(qevAudio_DestroyListener(nullptr)),
        CALL(qevAudio_ListenerSetTransform(nullptr, numbers)),
        CALL(qevAudio_ListenerGetTransform(nullptr, numbers)),
        CALL(qevAudio_ListenerSetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_ListenerGetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_ListenerSetPropertyf(nullptr, 2, 1)),
        CALL(qevAudio_ListenerGetPropertyf(nullptr, 2, numbers)),
        CALL(qevAudio_ListenerSetGeometry(nullptr, nullptr)),
        CALL(qevAudio_ListenerGetGeometry(nullptr, &out.geometry)),
        CALL(qevAudio_ListenerSetHRTF(nullptr, nullptr)),
        CALL(qevAudio_ListenerGetHRTF(nullptr, &out.hrtf)),
        CALL(qevAudio_ListenerGetHRTF(world.listener, nullptr)),
        CALL(qevAudio_ListenerSetDTF(nullptr, nullptr)),
        CALL(qevAudio_ListenerGetDTF(nullptr, &out.hrtf)),
        CALL(qevAudio_ListenerSetFlag(nullptr, 1, true)),
        CALL(qevAudio_ListenerSetFlags(nullptr, 1)),
        CALL(qevAudio_ListenerGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_ListenerSetUserData(nullptr, numbers)),
        CALL(qevAudio_ListenerGetUserData(nullptr, &out.userData)),
        CALL(qevAudio_ListenerRead(nullptr, &block)),
        CALL(qevAudio_ListenerRead(world.listener, nullptr)),
        CALL(qevAudio_ListenerReadInterleaved(nullptr, 2, 4, numbers)),
        CALL(qevAudio_ListenerReadInterleaved(world.listener, 2, 4, nullptr)),

        // Objects
        CALL(qevAudio_CreateObject(nullptr, &out.object, nullptr)),
        CALL(qevAudio_CreateObject(world.context, nullptr, nullptr)),
        CALL(qevAudio_DestroyObject(nullptr)),
        CALL(qevAudio_ObjectSetTransform(nullptr, numbers)),
        CALL(qevAudio_ObjectGetTransform(nullptr, numbers)),
        CALL(qevAudio_ObjectSetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_ObjectGetPropertyfv(nullptr, 1, numbers)),
        CALL(qevAudio_ObjectSetGeometry(nullptr, nullptr)),
        CALL(qevAudio_ObjectGetGeometry(nullptr, &out.geometry)),
        CALL(qevAudio_ObjectSetParent(nullptr, nullptr)),
        CALL(qevAudio_ObjectGetParent(nullptr, &out.object)),
        CALL(qevAudio_ObjectGetParent(world.object, nullptr)),
        CALL(qevAudio_ObjectSetFlag(nullptr, 1, true)),
        CALL(qevAudio_ObjectSetFlags(nullptr, 1)),
        CALL(qevAudio_ObjectGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_ObjectSetUserData(nullptr, numbers)),
        CALL(qevAudio_ObjectGetUserData(nullptr, &out.userData)),
    });
    // One comparison covers the whole list. It shows that some refused call wrote to its output,
    // but not which one; running a shorter list would narrow it down.
    EXPECT_TRUE(out == Outputs());

    // The ray functions return a bool or a material and no result code, so they don't fit into the
    // list and are checked by hand. The ray itself is zeroed but valid as a pointer, so in each
    // pair only one argument is null.
    qevAudioRay ray{};
    EXPECT_FALSE(qevAudio_SceneTraceRayFirstHit(nullptr, &ray));
    EXPECT_FALSE(qevAudio_SceneTraceRayFirstHit(world.scene, nullptr));
    EXPECT_FALSE(qevAudio_SceneTraceRayAnyHit(nullptr, &ray));
    EXPECT_FALSE(qevAudio_SceneTraceRayAnyHit(world.scene, nullptr));
    // Null stands for no material here, so a refusal looks the same to the caller as a ray without
    // one.
    EXPECT_EQ(qevAudio_SceneGetRayMaterial(nullptr, &ray), nullptr);
    EXPECT_EQ(qevAudio_SceneGetRayMaterial(world.scene, nullptr), nullptr);
    EXPECT_EQ(qevAudio_SceneGetRayInternalMaterial(nullptr, &ray), nullptr);
    EXPECT_EQ(qevAudio_SceneGetRayInternalMaterial(world.scene, nullptr), nullptr);

    // No scene has taken this result, since the calls that would attach it were refused, so the
    // test destroys it itself. It has to last until here because the list captured it by
    // reference.
    qevAudio_DestroySceneResult(result);
}

// Covers the handles that hold data. Besides nulls, the list tries the wrong kind of geometry,
// numbers that are not finite, callbacks for the wrong direction and paths that can't be opened or
// used.
TEST(RefusedArguments, GeometriesMaterialsAndHRTFs) {
    World world;
    Outputs out;
    const meshes::Faces box = meshes::box({0, 0, 0}, {1, 1, 1});
    // Both kinds are needed, because each must refuse what belongs to the other: a mesh takes no
    // sphere, and a sphere takes no faces and is neither read from nor written to a mesh file.
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    const qevAudioGeometry sphere = meshes::sphere(world.context, {0, 0, 0}, 1);
    // The list expects index 1 of its absorption points to be out of range. That also depends on
    // the earlier entries: had the one at 500 with NAN been accepted, there could be a second
    // point, and the index check would fail as well.
    const qevAudioMaterial material = meshes::material(world.context, 0.3f);
    qevAudioHRTF hrtf;
    ASSERT_EQ(qevAudio_CreateHRTF(world.context, &hrtf), qevAudioSuccess);

    // A stream with no room and no data. The reader has only the read callback and the writer only
    // the write callback, and each is also passed to the opposite function, where the callback it
    // needs is null.
    qeva::MemoryStream nothing{nullptr, 0};
    const qevAudioSerializer reader{qeva::memoryReadCallback, nullptr, nullptr, &nothing};
    const qevAudioSerializer writer{nullptr, qeva::memoryWriteCallback, nullptr, &nothing};
    // The folder doesn't exist, so opening fails for writing too, where a file that isn't there
    // would simply be created. The device paths fail later: /dev/null opens but has nothing to
    // read, and /dev/full opens but refuses every write. The codes keep the two apart: a path that
    // can't be opened is an invalid parameter, while a failure after opening is a failed operation
    // for meshes and an unknown error for HRTFs.
    const char* const nowhere = "/no/such/folder/file";
    // Each has exactly one number that isn't finite, so the second and the third field are checked
    // separately.
    const qevAudioMeshSimplificationParameters noScale{1, NAN, 0.1f, 0}, noError{1, 1, INFINITY, 0};
    // The first field is 0 here, and then the same fields may hold NAN: the upload with these
    // parameters is expected to succeed. The numbers are only checked when simplification is asked
    // for.
    const qevAudioMeshSimplificationParameters unused{0, NAN, NAN, 0};

    // Two entries are meant to succeed, the upload with unused parameters and the HRTF write to
    // /dev/null. They show that the refusals around them come from the bad argument and not from
    // the handle. The upload also changes the mesh: from there on it holds the box, which is what
    // the later writes to /dev/full try to store.
    expectResults({
        CALL(qevAudio_CreateGeometry(nullptr, 0, &out.geometry)),
        CALL(qevAudio_CreateGeometry(world.context, 2, &out.geometry)),
        CALL(qevAudio_CreateGeometry(world.context, 0, nullptr)),
        CALL(qevAudio_DestroyGeometry(nullptr)),
        CALL(qevAudio_GeometrySetFlag(nullptr, 1, true)),
        CALL(qevAudio_GeometrySetFlags(nullptr, 1)),
        CALL(qevAudio_GeometryGetFlags(nullptr, &out.flags)),
        CALL(qevAudio_GeometryGetFlags(mesh, nullptr)),
        CALL(qevAudio_GeometrySetUserData(nullptr, &out)),
        CALL(qevAudio_GeometryGetUserData(nullptr, &out.userData)),
        CALL(qevAudio_GeometryGetUserData(mesh, nullptr)),
        CALL(qevAudio_GeometryUploadSphere(nullptr, 0, 0, 0, 1)),
        CALL(qevAudio_GeometryUploadSphere(mesh, 0, 0, 0, 1)),
        CALL(qevAudio_GeometryUploadSphere(sphere, 0, 0, NAN, 1)),
        CALL(qevAudio_GeometryUploadSphere(sphere, 0, 0, 0, INFINITY)),
        CALL(qevAudio_GeometryInitializeMeshSimplificationParameters(nullptr)),
        CALL(qevAudio_GeometryUploadMesh(mesh, nullptr, nullptr)),
        CALL(meshes::upload(nullptr, box)),
        CALL(meshes::upload(sphere, box)),
        CALL(meshes::upload(mesh, box, nullptr, &noScale)),
        CALL(meshes::upload(mesh, box, nullptr, &noError)),
        CALL(meshes::upload(mesh, box, nullptr, &unused), qevAudioSuccess),
        CALL(qevAudio_GeometryWriteMeshData(nullptr, &writer)),
        CALL(qevAudio_GeometryWriteMeshData(sphere, &writer)),
        CALL(qevAudio_GeometryWriteMeshData(mesh, &reader)),
        CALL(qevAudio_GeometryWriteMeshData(mesh, nullptr)),
        CALL(qevAudio_GeometryReadMeshData(nullptr, &reader)),
        CALL(qevAudio_GeometryReadMeshData(sphere, &reader)),
        CALL(qevAudio_GeometryReadMeshData(mesh, &writer)),
        CALL(qevAudio_GeometryReadMeshData(mesh, nullptr)),
        CALL(qevAudio_GeometryReadMeshFile(nullptr, "/dev/null")),
        CALL(qevAudio_GeometryReadMeshFile(sphere, "/dev/null")),
        CALL(qevAudio_GeometryReadMeshFile(mesh, nullptr)),
        CALL(qevAudio_GeometryReadMeshFile(mesh, nowhere)),
        CALL(qevAudio_GeometryReadMeshFile(mesh, "/dev/null"), qevAudioError_OperationFailed),
        CALL(qevAudio_GeometryWriteMeshFile(nullptr, "/dev/null")),
        CALL(qevAudio_GeometryWriteMeshFile(mesh, nullptr)),
        CALL(qevAudio_GeometryWriteMeshFile(mesh, nowhere)),
        CALL(qevAudio_GeometryWriteMeshFile(mesh, "/dev/full"), qevAudioError_OperationFailed),
        CALL(qevAudio_GeometryWriteMeshFileObj(nullptr, "/dev/null")),
        CALL(qevAudio_GeometryWriteMeshFileObj(mesh, nullptr)),
        CALL(qevAudio_GeometryWriteMeshFileObj(mesh, nowhere)),
        CALL(qevAudio_GeometryWriteMeshFileObj(mesh, "/dev/full"), qevAudioError_OperationFailed),

        CALL(qevAudio_CreateMaterial(nullptr, &out.material)),
        CALL(qevAudio_CreateMaterial(world.context, nullptr)),
        CALL(qevAudio_DestroyMaterial(nullptr)),
        CALL(qevAudio_MaterialSetFrequency(nullptr, 0, 500, 0.5f)),
        CALL(qevAudio_MaterialSetFrequency(material, 3, 500, 0.5f)),
        CALL(qevAudio_MaterialSetFrequency(material, 0, INFINITY, 0.5f)),
        CALL(qevAudio_MaterialSetFrequency(material, 0, 500, NAN)),
        CALL(qevAudio_MaterialReset(nullptr, 0)),
        CALL(qevAudio_MaterialReset(material, 3)),
        CALL(qevAudio_MaterialGetFrequencyCount(nullptr, 0, &out.count)),
        CALL(qevAudio_MaterialGetFrequencyCount(material, 3, &out.count)),
        CALL(qevAudio_MaterialGetFrequencyCount(material, 0, nullptr)),
        CALL(qevAudio_MaterialGetFrequencyData(nullptr, 0, 0, &out.number, &out.number)),
        CALL(qevAudio_MaterialGetFrequencyData(material, 3, 0, &out.number, &out.number)),
        CALL(qevAudio_MaterialGetFrequencyData(material, 0, 1, &out.number, &out.number)),
        CALL(qevAudio_MaterialGetFrequencyData(material, 0, 0, nullptr, &out.number)),
        CALL(qevAudio_MaterialGetFrequencyData(material, 0, 0, &out.number, nullptr)),

        CALL(qevAudio_CreateHRTF(nullptr, &out.hrtf)),
        CALL(qevAudio_CreateHRTF(world.context, nullptr)),
        CALL(qevAudio_DestroyHRTF(nullptr)),
        CALL(qevAudio_HRTFWriteData(nullptr, &writer)),
        CALL(qevAudio_HRTFWriteData(hrtf, &reader)),
        CALL(qevAudio_HRTFWriteData(hrtf, nullptr)),
        CALL(qevAudio_HRTFReadData(nullptr, &reader)),
        CALL(qevAudio_HRTFReadData(hrtf, &writer)),
        CALL(qevAudio_HRTFReadData(hrtf, nullptr)),
        CALL(qevAudio_HRTFWriteFile(nullptr, "/dev/null")),
        CALL(qevAudio_HRTFWriteFile(hrtf, nullptr)),
        CALL(qevAudio_HRTFWriteFile(hrtf, nowhere)),
        CALL(qevAudio_HRTFWriteFile(hrtf, "/dev/null"), qevAudioSuccess),
        CALL(qevAudio_HRTFWriteFile(hrtf, "/dev/full"), qevAudioError_Unknown),
        CALL(qevAudio_HRTFReadFile(nullptr, "/dev/null")),
        CALL(qevAudio_HRTFReadFile(hrtf, nowhere)),
        CALL(qevAudio_HRTFReadFile(hrtf, "/dev/null"), qevAudioError_Unknown),
        CALL(qevAudio_HRTFReadFileDat(nullptr, "/dev/null")),
        CALL(qevAudio_HRTFReadFileDat(hrtf, nowhere)),
        CALL(qevAudio_HRTFReadFileDat(hrtf, "/dev/null"), qevAudioError_Unknown),
    });
    // The entries that succeed take no pointer into the outputs, so the starting values are still
    // what is expected.
    EXPECT_TRUE(out == Outputs());
    // Comes last, as the list above uses the handle and the context has to exist while it is
    // destroyed.
    qevAudio_DestroyHRTF(hrtf);
}

// All handles are valid here, but half of them belong to another context. A null check isn't
// enough to catch that; the functions have to compare the contexts of their arguments.
TEST(RefusedArguments, ObjectsOfAnotherContext) {
    World ours, theirs;
    // Belongs to the second world and is offered to the source, listener and object of the first.
    // The variable is used again below to receive what they hold.
    qevAudioGeometry geometry = theirs.context->createGeometry(qeva::AudioGeometry::Type::Sphere);
    // Twelve floats, of which the block uses 2 × 4 = 8. The first three differ from 0 and from
    // each other, so that both processing and clearing would leave a trace.
    std::array<float, 12> samples{1, 2, 3};
    qevAudioBuffer block{2, 4, samples.data(), nullptr};
    qevAudioSourceDirectIR directIR{samples.data(), 4, samples.data(), 12, 0, 0, 0};
    // With both flags on, a flag that is off can't be what turns down the read-write and direct
    // response calls below. The listener of the other context remains as the reason.
    qevAudio_SourceSetFlag(ours.source,
                           qevAudioSourceFlag_OwnOutput | qevAudioSourceFlag_SourceDirectIR, true);

    // Most of these report that the argument isn't attached, but a parent from another context
    // counts as an invalid parameter, so that entry names no code. The samples are input and
    // output at once, so a call that went ahead would overwrite them.
    expectResults({
        CALL(qevAudio_SourceSetGeometry(ours.source, geometry), qevAudioError_NotAttached),
        CALL(qevAudio_ListenerSetGeometry(ours.listener, geometry), qevAudioError_NotAttached),
        CALL(qevAudio_ObjectSetGeometry(ours.object, geometry), qevAudioError_NotAttached),
        CALL(qevAudio_ObjectSetParent(ours.object, theirs.object)),
        CALL(qevAudio_SourceReadWrite(ours.source, theirs.listener, &block, &block),
             qevAudioError_NotAttached),
        CALL(qevAudio_SourceReadWriteInterleaved(ours.source, theirs.listener, 2, 2, 4,
                                                 samples.data(), samples.data()),
             qevAudioError_NotAttached),
        CALL(qevAudio_SourceGetDirectIR(ours.source, theirs.listener, &directIR),
             qevAudioError_NotAttached),
    });

    // The variable still holds the other world's sphere, so finding null shows that the getter
    // wrote to it and that the source kept no geometry from the refused call.
    qevAudio_SourceGetGeometry(ours.source, &geometry);
    EXPECT_EQ(geometry, nullptr);
    qevAudio_ListenerGetGeometry(ours.listener, &geometry);
    EXPECT_EQ(geometry, nullptr);
    qevAudio_ObjectGetGeometry(ours.object, &geometry);
    EXPECT_EQ(geometry, nullptr);
    // Has no value until the getter writes one, so the check depends on that call going through.
    qevAudioObject parent;
    qevAudio_ObjectGetParent(ours.object, &parent);
    EXPECT_EQ(parent, nullptr);
    // The same three values, and 0 for the other nine: the refused calls left the samples alone.
    EXPECT_EQ(samples, (std::array<float, 12>{1, 2, 3}));
}

// Uses objects whose context pointer is null although their handles are not. Such a handle passes
// a null check, so the functions have to look at the context before they use it.
TEST(RefusedArguments, ObjectsWithoutAContext) {
    World world;
    // These are locals, built directly and not through the create functions. They end with the
    // scope, so a destroy call that freed one would have it destroyed twice. The constructors need
    // a context by reference, which is why they get a real one first.
    qeva::AudioScene scene(*world.context, {});
    qeva::AudioSource source(*world.context, qeva::AudioSource::defaults);
    qeva::AudioListener listener(*world.context, qeva::AudioListener::defaults, {});
    qeva::AudioObject object(*world.context, qeva::AudioObject::defaults);
    qeva::AudioGeometry geometry(*world.context, qeva::AudioGeometry::Type::Sphere);
    // Built without a context from the start, so it is not in the assignment below.
    qeva::AudioMaterial material;
    // Must come after all the constructors and before the list. The pointers are not restored, so
    // the destructors at the end of the scope run with a null context as well.
    geometry.context = scene.context = source.context = listener.context = object.context = nullptr;
    // Exactly the 2 × 4 samples that the block describes.
    float samples[8];
    qevAudioBuffer block{2, 4, samples, nullptr};

    // Every entry names its code, since none of them is the default. Destroying gives an unknown
    // error, except for the listener, which reports that it is not attached. The other calls
    // report not attached, except for reading from the listener, which gives an unknown error.
    // Callers can tell these apart, so the differences have to be kept.
    expectResults({
        CALL(qevAudio_DestroyScene(&scene), qevAudioError_Unknown),
        CALL(qevAudio_SceneUpdate(&scene, 0), qevAudioError_NotAttached),
        CALL(qevAudio_SceneUpdateAsync(&scene, 0), qevAudioError_NotAttached),
        CALL(qevAudio_SceneFinishUpdate(&scene), qevAudioError_NotAttached),
        CALL(qevAudio_DestroySource(&source), qevAudioError_Unknown),
        CALL(qevAudio_SourceReset(&source), qevAudioError_NotAttached),
        CALL(qevAudio_SourceWrite(&source, &block), qevAudioError_NotAttached),
        CALL(qevAudio_SourceReadWrite(&source, &listener, &block, &block),
             qevAudioError_NotAttached),
        CALL(qevAudio_DestroyListener(&listener), qevAudioError_NotAttached),
        CALL(qevAudio_ListenerRead(&listener, &block), qevAudioError_Unknown),
        CALL(qevAudio_DestroyObject(&object), qevAudioError_Unknown),
        CALL(qevAudio_DestroyGeometry(&geometry), qevAudioError_Unknown),
        CALL(qevAudio_DestroyMaterial(&material), qevAudioError_Unknown),
    });
}

} // namespace
