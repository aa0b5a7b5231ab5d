/*
 * Halvet: real-time spatial audio.
 *
 * Everything an application may call, in plain C.
 *
 * Contents
 *   Results and handles                        what functions return, and what they are given
 *   Shared utilities     qevAudioShared_*      attenuation, clocks, random numbers, signals, memory
 *   Propagation          qevAudio_Context*     the engine that traces sound through scenes
 *   Scenes               qevAudio_Scene*       what is heard together, and rays through it
 *   Scene results        qevAudio_SceneResult* what an update found out
 *   Sources              qevAudio_Source*
 *   Listeners            qevAudio_Listener*
 *   Objects              qevAudio_Object*      geometry with its place in a scene
 */
#ifndef QEV_AUDIO_H
#define QEV_AUDIO_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

/* Marks what the module exports. */
#define QEV_AUDIO_API __attribute__((visibility("default")))

/* Divides by zero, and so doesn't compile, where a record isn't laid out as the module expects: its
 * size, and where its last field begins. */
#define QEV_AUDIO_RECORD(record, size, lastField, offset)                             \
    enum {                                                                            \
        record##_layout =                                                             \
            1 / (sizeof(record) == (size) && offsetof(record, lastField) == (offset)) \
    }

/* Declares a handle: a pointer to one of the engine's objects. */
#ifdef __cplusplus
#define QEV_AUDIO_HANDLE(handle, kind, object) \
    namespace qeva {                           \
    kind object;                               \
    }                                          \
    typedef qeva::object* handle
#else
#define QEV_AUDIO_HANDLE(handle, kind, object) typedef struct handle##_* handle
#endif

/* ------------------------------------------------------------------------------------------------
 * Results and handles
 */

QEV_AUDIO_HANDLE(qevAudioPropagationContext, class, AudioContext);
QEV_AUDIO_HANDLE(qevAudioScene, struct, AudioScene);
QEV_AUDIO_HANDLE(qevAudioSceneResult, class, AudioSceneResultSet);
QEV_AUDIO_HANDLE(qevAudioSource, struct, AudioSource);
QEV_AUDIO_HANDLE(qevAudioListener, struct, AudioListener);
QEV_AUDIO_HANDLE(qevAudioObject, struct, AudioObject);
QEV_AUDIO_HANDLE(qevAudioGeometry, struct, AudioGeometry);
QEV_AUDIO_HANDLE(qevAudioMaterial, struct, AudioMaterial);
QEV_AUDIO_HANDLE(qevAudioHRTF, class, HRTF);

#ifdef __cplusplus
extern "C" {
#endif

/* What functions return. An error changes nothing, unless the function's comment says so. */
typedef int32_t qevAudioResult;
enum {
    qevAudioSuccess = 0,
    qevAudioError_Unknown = 2000,          /* the engine refused or couldn't do it */
    qevAudioError_InvalidParam = 2001,     /* a null pointer, or a value that has no meaning here */
    qevAudioError_NotInitialized = 2005,   /* the context isn't initialised */
    qevAudioError_Unsupported = 2008,      /* there is no such operation */
    qevAudioError_ReverbDisabled = 2009,   /* there is no shared reverberation to mix */
    qevAudioError_AllocationFailed = 2017, /* no memory left for a new object */
    qevAudioError_OperationFailed = 2018,  /* a mesh or file is damaged, or a table is full */
    qevAudioError_NotAttached = 2019,      /* the objects don't belong to the same context */
    qevAudioError_OutOfRange = -1005       /* a setting beyond its limits */
};

/* A file, or whatever else the engine shall read or write. Each function gets `user`. Readers need
 * no `write`, and writers no `read`. */
typedef struct qevAudioSerializer {
    /* Both return how many bytes they moved. Fewer than asked for are a failure. */
    size_t (*read)(void* user, void* destination, size_t size);
    size_t (*write)(void* user, const void* source, size_t size);
    /* Moves by `offset` bytes from where it stands. Negative for a failure. */
    int64_t (*seek)(void* user, int64_t offset);
    void* user;
} qevAudioSerializer;
QEV_AUDIO_RECORD(qevAudioSerializer, 32, user, 24);

/* ------------------------------------------------------------------------------------------------
 * Shared utilities
 *
 * Small services for any thread. They need no context. Counts below 1 mean that there is nothing to
 * do, or an average of 0.
 */

/* Attenuation */

/* The gain of a source with a radius: 1 up to `nearDistance` from its surface, then falling with
 * distance to about 0.0025 at `farDistance`, and 0 beyond. */
QEV_AUDIO_API float qevAudioShared_CalculateInverseSquaredAttenuationRS3D(float distance,
                                                                          float radius,
                                                                          float nearDistance,
                                                                          float farDistance);

/* gain / (constant + linear * distance + quadratic * distance^2); 0 where the divisor is below
 * 0.000001. */
QEV_AUDIO_API float qevAudioShared_AttenuationCurve(float distance, float gain, float quadratic,
                                                    float linear, float constant);

/* Interleaved samples */

/* Gathers: destination[i] = source[i * stride]. */
QEV_AUDIO_API void qevAudioShared_strideCopy(float* destination, const float* source, int32_t count,
                                             int32_t stride);

/* Scatters: destination[i * stride] = source[i]. */
QEV_AUDIO_API void qevAudioShared_strideCopyTo(float* destination, const float* source,
                                               int32_t count, int32_t stride);

/* Time */

/* A clock that never jumps, in ticks, microseconds and milliseconds. Its zero has no meaning. */
QEV_AUDIO_API uint64_t qevAudioShared_GetTimeClocks(void);
QEV_AUDIO_API uint64_t qevAudioShared_GetTimeUs(void);
QEV_AUDIO_API uint64_t qevAudioShared_GetTimeMs(void);

/* The length of a span of ticks. */
QEV_AUDIO_API double qevAudioShared_ClocksToSeconds(uint64_t clocks);

/* Suspends the calling thread. */
QEV_AUDIO_API void qevAudioShared_Sleep(uint32_t milliseconds);

/* Log */

/* Writes one line to the standard output. Takes a format as printf does; text beyond 1023 bytes is
 * cut. */
QEV_AUDIO_API void qevAudioShared_Log(const char* format, ...)
    __attribute__((format(printf, 1, 2)));

/* Random numbers */

/* The state of a small, fast generator. Each thread needs its own. */
typedef struct QXS_RNGContext {
    uint32_t a, b, c, d;
} QXS_RNGContext;
QEV_AUDIO_RECORD(QXS_RNGContext, 16, d, 12);

/* The same seed gives the same numbers. */
QEV_AUDIO_API void qevAudioShared_RandSeed(QXS_RNGContext* context, uint32_t seed);

/* The next number, from 0 to 1, both included. */
QEV_AUDIO_API float qevAudioShared_Randf(QXS_RNGContext* context);

/* Signals */

/* The mean of the samples' magnitudes, and the root of the mean of their squares. */
QEV_AUDIO_API float qevAudioShared_CalculateAbsoluteAverage(const float* samples, int32_t count);
QEV_AUDIO_API float qevAudioShared_CalculateRMS(const float* samples, int32_t count);

/* Stretch or shrink a signal to another length, without a filter: each output sample is the input
 * sample at or before its place. Floats beyond +-1 become the largest short, NaN becomes 0. */
QEV_AUDIO_API void qevAudioShared_ResampleShortToFloat(const int16_t* input, int32_t inputLength,
                                                       float* output, int32_t outputLength);
QEV_AUDIO_API void qevAudioShared_ResampleFloatToShort(const float* input, int32_t inputLength,
                                                       int16_t* output, int32_t outputLength);

/* Numbers and directions */

/* The value kept between `low` and `high`; `high` where the two cross. */
QEV_AUDIO_API float qevAudioShared_ClampF(float value, float low, float high);
QEV_AUDIO_API int32_t qevAudioShared_ClampI(int32_t value, int32_t low, int32_t high);

/* The point at a distance from the origin. Angles in degrees: elevation counts upwards, towards y,
 * azimuth from the front, z, towards the right, x. */
QEV_AUDIO_API void qevAudioShared_EADtoXYZ(float elevation, float azimuth, float distance, float* x,
                                           float* y, float* z);

/* Memory */

/* The system's allocator. Null when there is no memory left. */
QEV_AUDIO_API void* qevAudioShared_Malloc(size_t size);
QEV_AUDIO_API void qevAudioShared_Free(void* block);

/* `alignment` is a power of two. Below 8 it plays no part. */
QEV_AUDIO_API void* qevAudioShared_AlignedMalloc(size_t size, size_t alignment);
QEV_AUDIO_API void qevAudioShared_AlignedFree(void* block);

/* As memset and memcpy. */
QEV_AUDIO_API void qevAudioShared_Memset(void* block, int value, size_t size);
QEV_AUDIO_API void qevAudioShared_Memcpy(void* destination, const void* source, size_t size);

/* ------------------------------------------------------------------------------------------------
 * Propagation
 *
 * The propagation engine finds out how sound travels from its sources to its listeners through the
 * geometry of a scene. A context holds everything that belongs together; objects of two contexts
 * don't mix. Distances are in scene units, axes +x right, +y up, -z ahead.
 *
 * This version keeps scenes and answers for their settings, but traces no paths and renders no
 * sound: functions that would give sound give silence and return qevAudioError_Unknown, and rays
 * hit only what the application's own ray functions find.
 *
 * Any thread may create and destroy objects, and change the settings of a context. Change one
 * object or scene from one thread at a time, and not while qevAudio_SceneUpdate or
 * qevAudio_SceneUpdateAsync runs for a scene that holds it.
 *
 * NaN is an invalid value everywhere, and so is infinity in poses and vectors.
 */

/* All memory of the engine passes through these. Both must be safe to call from several threads.
 * Call this before the first context is created, or when the last is gone.
 *
 * When `allocate` returns null, a function that can fail with qevAudioError_AllocationFailed may do
 * so; anywhere else the process ends. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAllocator(void* (*allocate)(size_t size),
                                                   void (*deallocate)(void* block));

typedef struct qevAudioContextConfiguration {
    uint32_t flags;              /* qevAudioContextFlag_* */
    uint64_t sampleRate;         /* Hz */
    uint64_t frequencyBandCount; /* raised to 4, 8 or 12 */
    uint64_t reserved[2];
    uint64_t directSHOrder; /* of the spherical harmonics that direct sound is kept in; at most 5 */
    uint64_t reverbSHOrder; /* the same for reverberation */
} qevAudioContextConfiguration;
QEV_AUDIO_RECORD(qevAudioContextConfiguration, 56, reverbSHOrder, 48);

/* Writes the defaults: all of these flags but FixedRandomSeed and DirectTracing, 44100 Hz, 4 bands,
 * orders 3 and 1. */
QEV_AUDIO_API qevAudioResult
qevAudio_InitializeContextConfiguration(qevAudioContextConfiguration* configuration);

/* Without a configuration the context has the defaults. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateContext2(
    qevAudioPropagationContext* context, const qevAudioContextConfiguration* configuration);

/* Waits for running updates, then destroys the context with everything created through it. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroyContext2(qevAudioPropagationContext context);

typedef uint32_t qevAudioContextProperty;
enum {
    qevAudioContextProperty_QualityScale = 0, /* scales every number of rays; above 0 */
    qevAudioContextProperty_ThreadCount = 1,  /* threads that trace paths; at least 1 */
    /* The share of the time between updates that tracing may use; above 0, at most 1. */
    qevAudioContextProperty_TimeBudgetFraction = 2,
    /* These three are the configuration's, and can't be set. */
    qevAudioContextProperty_FrequencyBandCount = 3,
    qevAudioContextProperty_DirectSHOrder = 4,
    qevAudioContextProperty_ReverbSHOrder = 5,
    qevAudioContextProperty_GainScale = 6, /* of everything that is heard */
    /* Rays of an update, and segments that their paths may have; at least 1. */
    qevAudioContextProperty_DirectRayCount = 7,
    qevAudioContextProperty_ListenerRayCount = 8,
    qevAudioContextProperty_ListenerMaxPathSegments = 9,
    qevAudioContextProperty_SourceRayCount = 10,
    qevAudioContextProperty_SourceMaxPathSegments = 11,
    /* Seconds that the part of an update on the caller's thread may take. */
    qevAudioContextProperty_SyncTimeBudget = 12,
    qevAudioContextProperty_UpdateInterval = 13 /* seconds between updates */
};

/* A value beyond a limit becomes the limit; counts lose their fraction. A change takes effect at
 * the next update of a scene. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetPropertyf(qevAudioPropagationContext context,
                                                          qevAudioContextProperty property,
                                                          float value);
QEV_AUDIO_API qevAudioResult qevAudio_ContextGetPropertyf(qevAudioPropagationContext context,
                                                          qevAudioContextProperty property,
                                                          float* value);

/* In Hz. Not while an update or an audio call runs. */
QEV_AUDIO_API qevAudioResult qevAudio_SetSampleRate(qevAudioPropagationContext context,
                                                    uint32_t sampleRate);

/* Writes the centre of each band in Hz. `capacity` is the length of the array; fails if there are
 * more bands. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextGetFrequencyBandCenters(
    qevAudioPropagationContext context, float* centers, size_t capacity);

/* Restricts the engine's threads to the processors whose bits are set. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetThreadAffinity(qevAudioPropagationContext context,
                                                               uint64_t mask);

enum {
    qevAudioContextFlag_DirectPaths = 0x1,
    qevAudioContextFlag_IndirectPaths = 0x2,
    /* Reverberation may be rendered by convolution, which is dearer and truer than the parametric
     * way; and only the most important pairs of a source and a listener get it. */
    qevAudioContextFlag_PartitionedIR = 0x4,
    qevAudioContextFlag_LimitPartitionedIR = 0x8,
    qevAudioContextFlag_AdaptiveQuality = 0x10,     /* numbers of rays follow the time budgets */
    qevAudioContextFlag_AdaptiveIRLength = 0x20,    /* responses are as long as they are audible */
    qevAudioContextFlag_ThresholdIRs = 0x40,        /* what can't be heard is cut off */
    qevAudioContextFlag_IRCacheResponseTime = 0x80, /* responses change smoothly */
    qevAudioContextFlag_SourceClustering = 0x100,   /* sources close together share their paths */
    qevAudioContextFlag_FixedRandomSeed = 0x200,    /* the same scene gives the same sound again */
    qevAudioContextFlag_DirectTracing = 0x400,      /* direct paths even without DirectPaths */
    qevAudioContextFlag_Transmission = 0x800,       /* sound passes through walls */
    qevAudioContextFlag_BidirectionalPaths = 0x4000 /* paths start at sources too */
};

/* Sets or clears the bits of `flag`. Other bits than these are kept and have no effect. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetFlag(qevAudioPropagationContext context,
                                                     uint32_t flag, bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetFlags(qevAudioPropagationContext context,
                                                      uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_ContextGetFlags(qevAudioPropagationContext context,
                                                      uint32_t* flags);

/* ------------------------------------------------------------------------------------------------
 * Scenes
 *
 * A scene lists the sources, listeners and objects that are simulated together. It doesn't own
 * them: remove an object from its scenes before you destroy it.
 */

#define QEV_AUDIO_NO_PRIMITIVE 0xFFFFFFFFu

/* A ray's question, and its answer. Points and directions have a fourth number, which must be 0. */
typedef struct __attribute__((aligned(16), may_alias)) qevAudioRay {
    float origin[4];
    float direction[4];
    /* Only hits between these count. They are multiples of the direction's length. The first hit
     * moves tMax to itself. */
    float tMin;
    float tMax;
    uint32_t reserved;
    uint32_t primitiveIndex; /* a triangle, 0 for a sphere, or QEV_AUDIO_NO_PRIMITIVE */
    float normal[4];         /* of any length */
    float u;                 /* weights of the triangle's second and third corner */
    float v;
    void* hitGeometry;
    uint32_t geometryIndex;
} qevAudioRay;
QEV_AUDIO_RECORD(qevAudioRay, 96, geometryIndex, 80);

/* An application's own way to trace rays. Set `primitiveIndex` if the ray hits; with a first hit
 * also set `tMax`, `normal` and `hitGeometry`. Called from several threads at once. */
typedef void (*qevAudioRayFunction)(const void* userData, qevAudioRay* ray);

typedef struct qevAudioSceneConfiguration {
    qevAudioRayFunction traceRayFirstHit;
    qevAudioRayFunction traceRayAnyHit;
    qevAudioMaterial (*getRayMaterial)(const qevAudioRay* ray); /* of the surface that it hit */
    const void* userData;
} qevAudioSceneConfiguration;
QEV_AUDIO_RECORD(qevAudioSceneConfiguration, 32, userData, 24);

/* With a configuration whose three functions are set, rays go to them instead of the scene's
 * objects. The scene is filled with air. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateScene(qevAudioPropagationContext context,
                                                  qevAudioScene* scene,
                                                  const qevAudioSceneConfiguration* configuration);

/* Waits for the scene's update. What it lists lives on. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroyScene(qevAudioScene scene);

/* What the scene lists, in the order in which it was added. An index at or beyond the count is
 * invalid. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetObjectCount(qevAudioScene scene, size_t* count);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetSourceCount(qevAudioScene scene, size_t* count);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetListenerCount(qevAudioScene scene, size_t* count);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetObject(qevAudioScene scene, size_t index,
                                                     qevAudioObject* object);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetSource(qevAudioScene scene, size_t index,
                                                     qevAudioSource* source);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetListener(qevAudioScene scene, size_t index,
                                                       qevAudioListener* listener);

/* What is added twice is listed twice. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneAddObject(qevAudioScene scene, qevAudioObject object);
QEV_AUDIO_API qevAudioResult qevAudio_SceneAddSource(qevAudioScene scene, qevAudioSource source);
QEV_AUDIO_API qevAudioResult qevAudio_SceneAddListener(qevAudioScene scene,
                                                       qevAudioListener listener);

/* Removes the first entry. Succeeds also when there is none. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneRemoveObject(qevAudioScene scene, qevAudioObject object);
QEV_AUDIO_API qevAudioResult qevAudio_SceneRemoveSource(qevAudioScene scene, qevAudioSource source);
QEV_AUDIO_API qevAudioResult qevAudio_SceneRemoveListener(qevAudioScene scene,
                                                          qevAudioListener listener);

QEV_AUDIO_API qevAudioResult qevAudio_SceneClearObjects(qevAudioScene scene);
QEV_AUDIO_API qevAudioResult qevAudio_SceneClearSources(qevAudioScene scene);
QEV_AUDIO_API qevAudioResult qevAudio_SceneClearListeners(qevAudioScene scene);

enum { qevAudioSceneProperty_UnitScale = 0 /* metres in a scene unit; at least 0, at first 1 */ };

QEV_AUDIO_API qevAudioResult qevAudio_SceneSetPropertyf(qevAudioScene scene, uint32_t property,
                                                        float value);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetPropertyf(qevAudioScene scene, uint32_t property,
                                                        float* value);

/* Lets the scene's updates fill a result. A result serves one scene, and must outlive it. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneSetResult(qevAudioScene scene,
                                                     qevAudioSceneResult result);
/* Gives null when the scene has none. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetResult(qevAudioScene scene,
                                                     qevAudioSceneResult* result);

/* A pointer that the engine keeps for the application. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneSetUserData(qevAudioScene scene, void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetUserData(qevAudioScene scene, void** userData);

/* Updates the scene to what its objects are now. `seconds` have passed since the last call. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneUpdate(qevAudioScene scene, float seconds);

/* The same, with most of the work on a thread of the engine. While that is still busy with the last
 * update, a call leaves the changes to the next. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneUpdateAsync(qevAudioScene scene, float seconds);

/* Waits until the engine's thread has finished the scene's update. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneFinishUpdate(qevAudioScene scene);

/* Find the first hit of a ray, or whether it hits anything. Both return whether there is a hit; of
 * the answer to the second, only `primitiveIndex` has a meaning. */
QEV_AUDIO_API bool qevAudio_SceneTraceRayFirstHit(qevAudioScene scene, qevAudioRay* ray);
QEV_AUDIO_API bool qevAudio_SceneTraceRayAnyHit(qevAudioScene scene, qevAudioRay* ray);

/* The material of the surface that a ray hit: the application's own, or the one that the engine
 * computes with. Null when there is none. */
QEV_AUDIO_API qevAudioMaterial qevAudio_SceneGetRayMaterial(qevAudioScene scene,
                                                            const qevAudioRay* ray);
QEV_AUDIO_API qevAudioMaterial qevAudio_SceneGetRayInternalMaterial(qevAudioScene scene,
                                                                    const qevAudioRay* ray);

/* ------------------------------------------------------------------------------------------------
 * Scene results
 *
 * A result shows the last update that has finished. Lock it to read several values of the same
 * update.
 */

QEV_AUDIO_API qevAudioResult qevAudio_CreateSceneResult(qevAudioSceneResult* result);
/* Not while a scene has it. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroySceneResult(qevAudioSceneResult result);

/* Between the two, updates don't change what is read. Locks add up. Unlocking what isn't locked
 * fails with qevAudioError_Unknown. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultLock(qevAudioSceneResult result);
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultUnlock(qevAudioSceneResult result);

/* What a result is asked to hold; at first nothing. 0x4, 0x8 and 0x10 list the pairs without their
 * responses. */
enum {
    qevAudioSceneResultFlag_Statistics = 0x1, /* the properties, except PairCount */
    qevAudioSceneResultFlag_IntensityIR = 0x2 /* the pairs with their intensity responses */
};

QEV_AUDIO_API qevAudioResult qevAudio_SceneResultSetFlag(qevAudioSceneResult result, uint32_t flag,
                                                         bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultSetFlags(qevAudioSceneResult result,
                                                          uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultGetFlags(qevAudioSceneResult result,
                                                          uint32_t* flags);

enum {
    /* What the scene lists, and what of it takes part. */
    qevAudioSceneResultProperty_ListenerCount = 0,
    qevAudioSceneResultProperty_ActiveListenerCount = 1,
    qevAudioSceneResultProperty_SourceCount = 2,
    qevAudioSceneResultProperty_ActiveSourceCount = 3,
    qevAudioSceneResultProperty_ObjectCount = 4,
    qevAudioSceneResultProperty_ActiveObjectCount = 5,
    /* Seconds that the update took on the caller's thread, and after that. */
    qevAudioSceneResultProperty_SyncTime = 6,
    qevAudioSceneResultProperty_AsyncTime = 7,
    qevAudioSceneResultProperty_RenderLoad = 8,
    /* 9 is always 0. */
    qevAudioSceneResultProperty_PairCount = 10
};

QEV_AUDIO_API qevAudioResult qevAudio_SceneResultGetPropertyf(qevAudioSceneResult result,
                                                              uint32_t property, float* value);

/* Finds the index of a pair of a source and a listener. Invalid if the result doesn't list it. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultGetPairID(qevAudioSceneResult result,
                                                           qevAudioSource source,
                                                           qevAudioListener listener, size_t* pair);

/* The size of a pair's intensity response: what arrives in each frequency band over time. Pointers
 * may be null. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultGetPairIntensityIRFormat(
    qevAudioSceneResult result, size_t pair, float* binsPerSecond, size_t* binCount,
    size_t* bandCount);

/* Writes one band of it: `length` time bins, zeros beyond its end. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneResultGetPairIntensityIRBand(qevAudioSceneResult result,
                                                                        size_t pair, size_t band,
                                                                        float* bins, size_t length);

/* ------------------------------------------------------------------------------------------------
 * What sources, listeners and objects share
 */

/* A block of sound, in one of two forms: the other pointer is null. Channels may be more than the
 * source or listener has. */
typedef struct qevAudioBuffer {
    uint64_t channelCount;
    uint64_t frameCount;
    float* interleaved;
    float** planar; /* a pointer for each channel */
} qevAudioBuffer;
QEV_AUDIO_RECORD(qevAudioBuffer, 32, planar, 24);

enum {
    qevAudioChannelLayout_Mono = 1,
    qevAudioChannelLayout_Stereo = 2,
    qevAudioChannelLayout_Binaural = 3, /* the two ears, through the listener's HRTF */
    qevAudioChannelLayout_Quad = 4,
    qevAudioChannelLayout_Surround51 = 5,
    qevAudioChannelLayout_Surround71 = 6,
    qevAudioChannelLayout_SphericalHarmonics = 7 /* (order + 1)^2 channels in ACN order */
};

typedef struct qevAudioTransducerConfiguration {
    uint32_t flags;
    uint32_t reserved0;
    uint32_t channelLayout; /* qevAudioChannelLayout_* */
    uint32_t reserved1;
    uint64_t channelCount; /* 1 to 1024; raised to what the layout needs */
} qevAudioSourceConfiguration, qevAudioListenerConfiguration;
QEV_AUDIO_RECORD(qevAudioSourceConfiguration, 24, channelCount, 16);

/* Properties of several numbers. */
enum {
    /* 16: three axes and the position, each followed by a number that isn't kept and reads 0. */
    qevAudioVectorProperty_Transform = 0,
    /* The others have 3. */
    qevAudioVectorProperty_Center = 1,  /* in the object's own frame */
    qevAudioVectorProperty_Velocity = 4 /* scene units per second; not for objects */
};

/* ------------------------------------------------------------------------------------------------
 * Sources
 */

enum {
    qevAudioSourceFlag_Enabled = 0x1,
    qevAudioSourceFlag_Shape = 0x2, /* it sounds from all of its geometry, if it has one */
    qevAudioSourceFlag_DirectPaths = 0x4,
    qevAudioSourceFlag_IndirectPaths = 0x8,
    qevAudioSourceFlag_OwnOutput = 0x10,   /* it is heard through qevAudio_SourceReadWrite alone */
    qevAudioSourceFlag_Parametric = 0x20,  /* its reverberation may be parametric, */
    qevAudioSourceFlag_Convolution = 0x40, /* or rendered by convolution */
    qevAudioSourceFlag_Directivity = 0x80,
    qevAudioSourceFlag_PropagationDelay = 0x100,
    qevAudioSourceFlag_SourceDirectIR = 0x200 /* qevAudio_SourceGetDirectIR works */
};

/* Writes the defaults: one channel, and all flags but OwnOutput and SourceDirectIR. */
QEV_AUDIO_API qevAudioResult
qevAudio_InitializeSourceConfiguration(qevAudioSourceConfiguration* configuration);
QEV_AUDIO_API qevAudioResult
qevAudio_GetSourceConfiguration(qevAudioSource source, qevAudioSourceConfiguration* configuration);

/* A source is mono or a sound field. Without a configuration it has the defaults. */
QEV_AUDIO_API qevAudioResult
qevAudio_CreateSource(qevAudioPropagationContext context, qevAudioSource* source,
                      const qevAudioSourceConfiguration* configuration);
QEV_AUDIO_API qevAudioResult qevAudio_DestroySource(qevAudioSource source);

/* Makes the source a new one: what was heard of it so far no longer counts. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceReset(qevAudioSource source);

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetTransform(qevAudioSource source,
                                                         const float* transform);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetTransform(qevAudioSource source, float* transform);

/* By qevAudioVectorProperty_*. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetPropertyfv(qevAudioSource source, uint32_t property,
                                                          const float* values);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetPropertyfv(qevAudioSource source, uint32_t property,
                                                          float* values);

enum {
    qevAudioSourceProperty_Radius = 2, /* at least 0; a point at first */
    qevAudioSourceProperty_Diameter = 3,
    /* 5 and 9 are kept for the application and have no effect. */
    qevAudioSourceProperty_SoundPower = 6, /* dB above 10^-12 W; at first 65 */
    /* Sound begins to fade at the first distance and is gone at the second, which is never below
     * the first. */
    qevAudioSourceProperty_RangeMin = 7,
    qevAudioSourceProperty_RangeMax = 8,
    qevAudioSourceProperty_IndirectProbability = 10, /* that a path is joined to it, 0 to 1 */
    qevAudioSourceProperty_Gain = 11,                /* at least 0 */
    qevAudioSourceProperty_MaxIRLength = 12          /* seconds; at first 10 */
};

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetPropertyf(qevAudioSource source, uint32_t property,
                                                         float value);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetPropertyf(qevAudioSource source, uint32_t property,
                                                         float* value);

/* How sound falls with the distance x beyond the range's minimum, in metres. */
enum {
    qevAudioSourceAttenuation_None = 1,
    qevAudioSourceAttenuation_Inverse = 2,        /* 1 / (x + 1) */
    qevAudioSourceAttenuation_InverseSquared = 3, /* 1 / (x^2 + 1) */
    qevAudioSourceAttenuation_Natural = 4,        /* 1 / sqrt(x^2 + 1); the default */
    qevAudioSourceAttenuation_Curve = 5           /* as the application's function says */
};

/* Returns the gain at a distance beyond `rangeMin`. All three are in scene units. */
typedef float (*qevAudioAttenuationCurve)(float rangeMin, float rangeMax, float distance);

/* `curve` may be null in every mode but Curve. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetAttenuation(qevAudioSource source, uint32_t mode,
                                                           qevAudioAttenuationCurve curve);

/* Null takes the geometry away. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetGeometry(qevAudioSource source,
                                                        qevAudioGeometry geometry);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetGeometry(qevAudioSource source,
                                                        qevAudioGeometry* geometry);

/* The directivity; it must outlive the source, or be taken away with null. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetDTF(qevAudioSource source, qevAudioHRTF dtf);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetDTF(qevAudioSource source, qevAudioHRTF* dtf);

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetFlag(qevAudioSource source, uint32_t flag,
                                                    bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetFlags(qevAudioSource source, uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetFlags(qevAudioSource source, uint32_t* flags);

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetUserData(qevAudioSource source, void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetUserData(qevAudioSource source, void** userData);

/* Gives the source its next block of sound. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceWrite(qevAudioSource source,
                                                  const qevAudioBuffer* input);
QEV_AUDIO_API qevAudioResult qevAudio_SourceWriteInterleaved(qevAudioSource source,
                                                             size_t channelCount, size_t frameCount,
                                                             const float* samples);

/* The same, and writes what the listener hears of this source alone. Needs the flag OwnOutput. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceReadWrite(qevAudioSource source,
                                                      qevAudioListener listener,
                                                      const qevAudioBuffer* input,
                                                      qevAudioBuffer* output);
QEV_AUDIO_API qevAudioResult qevAudio_SourceReadWriteInterleaved(
    qevAudioSource source, qevAudioListener listener, size_t inputChannelCount,
    size_t outputChannelCount, size_t frameCount, const float* input, float* output);

/* The direct sound of a source as the last update found it. The caller supplies the arrays. */
typedef struct qevAudioSourceDirectIR {
    float* gains; /* one for each frequency band */
    uint64_t gainCapacity;
    /* The direction that it comes from in spherical harmonics: (direct order + 1)^2 rows with a
     * value for each band. */
    float* coefficients;
    uint64_t coefficientCapacity;
    float delay; /* seconds */
    float delayRate;
    float distance; /* metres */
} qevAudioSourceDirectIR;
QEV_AUDIO_RECORD(qevAudioSourceDirectIR, 48, distance, 40);

/* Needs the flag SourceDirectIR. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetDirectIR(qevAudioSource source,
                                                        qevAudioListener listener,
                                                        qevAudioSourceDirectIR* directIR);

/* ------------------------------------------------------------------------------------------------
 * Listeners
 *
 * Functions of the same name do the same as for sources.
 */

enum {
    qevAudioListenerFlag_Enabled = 0x1,
    qevAudioListenerFlag_Shape = 0x2,
    qevAudioListenerFlag_DirectPaths = 0x4,
    qevAudioListenerFlag_IndirectPaths = 0x8,
    qevAudioListenerFlag_Directivity = 0x20,
    qevAudioListenerFlag_DirectTracing = 0x40 /* direct paths even without DirectPaths */
};

/* Writes the defaults: two ears, and all flags below 0x40. */
QEV_AUDIO_API qevAudioResult
qevAudio_InitializeListenerConfiguration(qevAudioListenerConfiguration* configuration);
QEV_AUDIO_API qevAudioResult qevAudio_GetListenerConfiguration(
    qevAudioListener listener, qevAudioListenerConfiguration* configuration);

QEV_AUDIO_API qevAudioResult
qevAudio_CreateListener(qevAudioPropagationContext context, qevAudioListener* listener,
                        const qevAudioListenerConfiguration* configuration);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyListener(qevAudioListener listener);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetTransform(qevAudioListener listener,
                                                           const float* transform);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetTransform(qevAudioListener listener,
                                                           float* transform);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetPropertyfv(qevAudioListener listener,
                                                            uint32_t property, const float* values);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetPropertyfv(qevAudioListener listener,
                                                            uint32_t property, float* values);

enum {
    qevAudioListenerProperty_Radius = 2, /* at first 0.1 */
    qevAudioListenerProperty_Diameter = 3,
    /* 5 and 7 are kept for the application and have no effect. */
    qevAudioListenerProperty_Level = 6,     /* dB; at first 40 */
    qevAudioListenerProperty_RayFactor = 8, /* scales the number of its rays */
    qevAudioListenerProperty_Gain = 9,
    qevAudioListenerProperty_MaxIRLength = 10
};

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetPropertyf(qevAudioListener listener,
                                                           uint32_t property, float value);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetPropertyf(qevAudioListener listener,
                                                           uint32_t property, float* value);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetGeometry(qevAudioListener listener,
                                                          qevAudioGeometry geometry);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetGeometry(qevAudioListener listener,
                                                          qevAudioGeometry* geometry);

/* The head that a binaural listener hears through; null stands for the built-in one. It must
 * outlive the listener. */
QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetHRTF(qevAudioListener listener, qevAudioHRTF hrtf);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetHRTF(qevAudioListener listener,
                                                      qevAudioHRTF* hrtf);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetDTF(qevAudioListener listener, qevAudioHRTF dtf);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetDTF(qevAudioListener listener, qevAudioHRTF* dtf);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetFlag(qevAudioListener listener, uint32_t flag,
                                                      bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetFlags(qevAudioListener listener, uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetFlags(qevAudioListener listener, uint32_t* flags);

QEV_AUDIO_API qevAudioResult qevAudio_ListenerSetUserData(qevAudioListener listener,
                                                          void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerGetUserData(qevAudioListener listener,
                                                          void** userData);

/* Writes the next block of what the listener hears. */
QEV_AUDIO_API qevAudioResult qevAudio_ListenerRead(qevAudioListener listener,
                                                   qevAudioBuffer* output);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerReadInterleaved(qevAudioListener listener,
                                                              size_t channelCount,
                                                              size_t frameCount, float* samples);

/* ------------------------------------------------------------------------------------------------
 * Objects
 *
 * Functions of the same name do the same as for sources.
 */

enum { qevAudioObjectFlag_Enabled = 0x1 };

typedef struct qevAudioObjectConfiguration {
    uint32_t flags;
} qevAudioObjectConfiguration;
QEV_AUDIO_RECORD(qevAudioObjectConfiguration, 4, flags, 0);

/* Without a configuration the object is enabled. */
QEV_AUDIO_API qevAudioResult
qevAudio_CreateObject(qevAudioPropagationContext context, qevAudioObject* object,
                      const qevAudioObjectConfiguration* configuration);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyObject(qevAudioObject object);

/* Relative to the parent, if the object has one. */
QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetTransform(qevAudioObject object,
                                                         const float* transform);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetTransform(qevAudioObject object, float* transform);

QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetPropertyfv(qevAudioObject object, uint32_t property,
                                                          const float* values);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetPropertyfv(qevAudioObject object, uint32_t property,
                                                          float* values);

QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetGeometry(qevAudioObject object,
                                                        qevAudioGeometry geometry);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetGeometry(qevAudioObject object,
                                                        qevAudioGeometry* geometry);

/* Null takes the parent away. An object can't be its own ancestor. Detach the children before you
 * destroy a parent. */
QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetParent(qevAudioObject object, qevAudioObject parent);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetParent(qevAudioObject object,
                                                      qevAudioObject* parent);

QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetFlag(qevAudioObject object, uint32_t flag,
                                                    bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetFlags(qevAudioObject object, uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetFlags(qevAudioObject object, uint32_t* flags);

QEV_AUDIO_API qevAudioResult qevAudio_ObjectSetUserData(qevAudioObject object, void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_ObjectGetUserData(qevAudioObject object, void** userData);

#ifdef __cplusplus
}
#endif

#endif
