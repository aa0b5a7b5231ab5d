/*
 * Halvet: real-time spatial audio. Everything an application may call, in plain C.
 *
 * There are two ways in, each with a context of its own kind:
 *
 *   Numbered sounds  Binaural rendering of each sound through an HRTF, for one listener, in a box
 *                    room or among your own geometry. Start here, with examples/hello.c and
 *                    examples/walls.c.
 *   Scenes           The propagation engine itself: ray-traced occlusion and reverberation between
 *                    any number of sources and listeners. See examples/scene.cpp.
 *
 * Contents
 *   Results and handles
 *   Numbered sounds      qevAudio_*            rendering, rooms, ambisonics, HRTF data sets
 *   Shared utilities     qevAudioShared_*      attenuation, clocks, random numbers, signals, memory
 *   Propagation          qevAudio_Context*     the engine that traces sound through scenes
 *     Scenes             qevAudio_Scene*       what is heard together; updates and ray queries
 *     Scene results      qevAudio_SceneResult* statistics and intensity responses of an update
 *     Sources            qevAudio_Source*      sound goes in; distance attenuation and directivity
 *     Listeners          qevAudio_Listener*    it comes out: binaural, loudspeakers or ambisonics
 *     Objects            qevAudio_Object*      geometry with its place in a scene
 *     Geometries         qevAudio_Geometry*    meshes and spheres, and mesh files
 *     Materials          qevAudio_Material*    absorption and transmission over frequency
 *     HRTFs              qevAudio_HRTF*        HRTFs and directivities from files
 *   The geometry of      qevAudio_Audio*       their occlusion, and their traced reverberation
 *   numbered sounds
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

/* A file, or whatever else the engine reads or writes. Each function gets `user`. Readers need no
 * `write`, and writers no `read`. */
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
 * Numbered sounds
 *
 * What most applications use: a context renders mono sounds, known by their numbers, binaurally for
 * one listener. Create it for a sample rate and a block length, place the listener and the sounds,
 * and then, for every block:
 *
 *     render each sound, and sum them        qevAudio_SpatializeMonoSourceInterleaved
 *     mix in reflections and reverberation   qevAudio_MixInSharedReverbInterleaved
 *
 * Best place the listener and the sounds between two blocks: one that is rendered meanwhile may
 * hear only some of them moved. At 30 m/s, a sound that rides along beside the listener is then 2
 * to 5 dB off.
 *
 * A new context is dry: the second step returns qevAudioError_ReverbDisabled (2009) until
 * qevAudio_Enable has turned on early reflections or reverberation. And its sounds don't fade with
 * distance until qevAudio_SetAudioSourceAttenuationMode asks for it.
 *
 * Positions are in application units (see qevAudio_SetUnitScale), axes +x right, +y up, -z ahead.
 *
 * Sounds are rendered on the audio thread, where nothing allocates unless they are traced (see "The
 * geometry of numbered sounds" at the end). Everything may be called from any thread, except that a
 * context is destroyed, and each stream, analyser and geometry used, by one thread at a time. Most
 * refused calls write a log line with the reason to the standard output.
 */

/* Contexts */

typedef struct qevAudioContext_ qevAudioContext_;

typedef struct qevAudioSpatializerContextConfiguration {
    uint32_t size;          /* of this record: 16 */
    uint32_t MaxNumSources; /* sounds are numbered from 0 to one less than this; others give 2001 */
    uint32_t SampleRate;    /* 16000 to 48000 Hz */
    uint32_t BufferLength;  /* samples in a block: 1 to 65536, at most a second */
} qevAudioSpatializerContextConfiguration;
QEV_AUDIO_RECORD(qevAudioSpatializerContextConfiguration, 16, BufferLength, 12);

/* Without a configuration the context still has to be initialised. If only the initialisation
 * fails, `context` is valid all the same and may be initialised again. Both steps return
 * qevAudioError_AllocationFailed when the voices find no memory. But each context also has a
 * propagation engine, and when memory runs out in there, now or later, the process ends.
 * `clientType` isn't used. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateContext(
    qevAudioContext_** context, const qevAudioSpatializerContextConfiguration* configuration,
    int32_t clientType);
/* The same, under the name that its log lines begin with. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateContextInternal(
    qevAudioContext_** context, const qevAudioSpatializerContextConfiguration* configuration,
    int32_t clientType);

/* Initialising again starts anew: sounds, rooms and streams don't ring on. Sounds have their
 * defaults, and so have their update period, the HRTF interpolation and the ambisonic order of
 * early reflections. Geometries, materials, the HRTF and the other settings of the listener and the
 * room stay. Make the streams of the context anew. A refusal leaves the context at work. */
QEV_AUDIO_API qevAudioResult qevAudio_InitializeContext(
    qevAudioContext_* context, const qevAudioSpatializerContextConfiguration* configuration);

QEV_AUDIO_API void qevAudio_DestroyContext(qevAudioContext_* context);

/* The context behind the module's two effects in Unity's mixer; a script gives it geometry through
 * this. Before there is one, this creates it, and the first effect initialises it.
 *
 * It stays when the mixer changes its rate or block length. XAQ_DeleteSpatializerContext destroys
 * it, which ends all its handles. So does DYX_DestroyFreeFieldStream, but only while nothing else
 * plays and it holds no geometry, material or ray callback of yours. So ask for it anew before you
 * create the first of them. */
QEV_AUDIO_API qevAudioResult qevAudio_GetPluginContext(void** context, uint32_t clientType);

/* The features of a context. Only ReflectionJitter is on by default. Reverberation that is switched
 * off ends at once, with a click: before that, set the wet level to 0 for 50 ms. */
enum {
    qevAudioEnable_Reserved1 = 1, /* kept, without effect */
    qevAudioEnable_EarlyReflections = 2,
    /* In a box, by convolution with a built-in impulse response that is faded to the room's
     * reverberation time: up to 2.4 s, or 4.7 s under an open sky. It is silent below 43200 Hz,
     * which is logged once, and doesn't follow a change of the reverberation time by less than
     * 0.05 s. */
    qevAudioEnable_LateReverberation = 3,
    /* Reflections a little uneven, as in real rooms. */
    qevAudioEnable_ReflectionJitter = 4,
    /* Together with LateReverberation: a feedback network instead of the convolution. It follows
     * the reverberation time band by band and sounds at all rates. It is about 16 dB quieter;
     * qevAudio_SetSharedReverbWetLevel makes up for that. */
    qevAudioEnable_GenericReverberation = 6
};

/* Before initialisation, and for feature 5, fails without a log line. */
QEV_AUDIO_API qevAudioResult qevAudio_Enable(qevAudioContext_* context, int32_t feature,
                                             int32_t enable);
QEV_AUDIO_API qevAudioResult qevAudio_IsEnabled(qevAudioContext_* context, int32_t feature,
                                                int32_t* enabled);

/* "1.60.0". The pointers may be null. */
QEV_AUDIO_API const char* qevAudio_GetVersion(int32_t* major, int32_t* minor, int32_t* patch);

/* Sample buffers with the alignment that the renderer likes best. Null for a count below 1. */
QEV_AUDIO_API float* qevAudio_AllocSamples(int32_t count);
QEV_AUDIO_API void qevAudio_FreeSamples(float* samples);

/* What the renderer's voices share, for code inside the module. */
QEV_AUDIO_API qevAudioResult qevAudio_GetInternalContext(qevAudioContext_* context, void** shared);

/* Rendering */

/* Bits that say what became of a block. In the mix-in, Silent tells of the room alone: the
 * application's field, and the last few milliseconds of the decoder, may be added all the same. */
enum {
    qevAudioStatus_Silent = 1,  /* nothing sounds any more; with Rendered: this was the last */
    qevAudioStatus_Rendered = 2 /* there is sound in the block */
};

/* Write one binaural block of a sound: its direct path, through the HRTF. Its reflections and its
 * reverb send wait for the mix-in below. Without input the sound rings out; call on until the
 * status says that it is silent. `status` may be null.
 *
 * With the defaults, white noise from ahead reaches each ear 7 dB below its input. Within 1 m it
 * gets quieter as it nears: 11 dB below at 0.5 m, and 21 dB at the listener's own position.
 *
 * A failure of the propagation engine is returned although the block was rendered. */
QEV_AUDIO_API qevAudioResult qevAudio_SpatializeMonoSourceLR(qevAudioContext_* context,
                                                             int32_t sound, uint32_t* status,
                                                             float* left, float* right,
                                                             const float* input);
QEV_AUDIO_API qevAudioResult qevAudio_SpatializeMonoSourceInterleaved(
    qevAudioContext_* context, int32_t sound, uint32_t* status, float* stereo, const float* input);

/* The mix-in: add to one block the early reflections and the reverberation of all sounds rendered
 * since the last call. Call it for every block: reverberation that nobody takes is heard later, as
 * after a bypass of the bus. `ambisonic` is null, or a first-order ambisonic field of the
 * application's that is decoded with them: four planar channels of a block (W Y Z X).
 *
 * Fails with qevAudioError_ReverbDisabled, without a log line, while early reflections and both
 * reverberations are off, as they are by default. */
QEV_AUDIO_API qevAudioResult qevAudio_MixInSharedReverbLR(qevAudioContext_* context,
                                                          uint32_t* status, float* left,
                                                          float* right);
QEV_AUDIO_API qevAudioResult qevAudio_MixInSharedReverbInterleaved(qevAudioContext_* context,
                                                                   uint32_t* status, float* stereo);
QEV_AUDIO_API qevAudioResult qevAudio_MixInSharedReverbAndAmbiLR(qevAudioContext_* context,
                                                                 const float* ambisonic,
                                                                 uint32_t* status, float* left,
                                                                 float* right);
/* Only the output is interleaved. */
QEV_AUDIO_API qevAudioResult qevAudio_MixInSharedReverbAndInterleavedAmbi(qevAudioContext_* context,
                                                                          const float* ambisonic,
                                                                          uint32_t* status,
                                                                          float* stereo);

/* The wet level: a linear gain of the late reverberation, or of all reflected sound of a traced
 * room; by default 1. At that a traced room is much drier than a real one. At 4 (+12 dB), the
 * clarity of a measured seminar room and of an auditorium comes out within 2 dB in the octaves up
 * to 500 Hz, and within 4 dB above.
 *
 * With such a level, also set qevAudioReflectionModel_Propagation. By default the context plays a
 * box while it has no geometry, as between two levels, and the box would drown all sounds.
 *
 * The wet level also acts on what still rings, which swells if it jumps. Where the next room is to
 * be much wetter, let it rise over half a second. */
QEV_AUDIO_API qevAudioResult qevAudio_SetSharedReverbWetLevel(qevAudioContext_* context,
                                                              float level);
QEV_AUDIO_API qevAudioResult qevAudio_GetSharedReverbWetLevel(qevAudioContext_* context,
                                                              float* level);

/* Each sound's settings. Changes are heard from the next block on. */

/* A sound that was never placed is at the world's origin, not at the listener.
 *
 * A number that takes on another sound elsewhere within 0.25 s may begin at its old place, unless
 * you call qevAudio_ResetAudioSource in between. Unless another sound plays all the while, that
 * time passes only with calls of the mix-in, also in a dry context. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourcePos(qevAudioContext_* context, int32_t sound,
                                                        float x, float y, float z);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourcePos(qevAudioContext_* context, int32_t sound,
                                                        float* x, float* y, float* z);

/* The position, and where the source faces; by default ahead, upright. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourceVectors(
    qevAudioContext_* context, int32_t sound, float positionX, float positionY, float positionZ,
    float forwardX, float forwardY, float forwardZ, float upX, float upY, float upZ);

enum {
    /* A new HRTF is cross-faded over 64, or 1024, samples instead of 256. */
    qevAudioSoundFlag_ShortBlend = 0x10,
    qevAudioSoundFlag_LongBlend = 0x20,
    /* Reflections are delayed from when the sound leaves its source, not from when it arrives. */
    qevAudioSoundFlag_TimeOfArrival = 0x80,
    qevAudioSoundFlag_NoReflections = 0x100, /* no reflections and no reverberation */
    qevAudioSoundFlag_Directivity = 0x400    /* the source is a talker, who faces one way */
};

QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourceFlags(qevAudioContext_* context, int32_t sound,
                                                          uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourceFlags(qevAudioContext_* context, int32_t sound,
                                                          uint32_t* flags);
QEV_AUDIO_API qevAudioResult qevAudio_SetSourceDirectivityEnabled(qevAudioContext_* context,
                                                                  int32_t sound, int32_t enabled);

enum {
    /* The application has already attenuated the input. The reverb send undoes that as if it had
     * followed qevAudio_SetAudioSourceRange: the default box lies 4 dB above a sound from 5 m away
     * or more, however that was attenuated. If you can, let the engine attenuate: then far
     * sounds are no louder in the box than near ones. */
    qevAudioSoundAttenuation_None = 0,
    /* The engine attenuates it, as qevAudio_SetAudioSourceRange says: with the default range by
     * 4 dB at 1 m, and by 24 dB at 10 m. */
    qevAudioSoundAttenuation_Distance = 2
};

/* The distance attenuation; by default None, which all other numbers are like. `scale` is a gain,
 * at most 10; by default 1. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourceAttenuationMode(qevAudioContext_* context,
                                                                    int32_t sound, uint32_t mode,
                                                                    float scale);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourceAttenuationMode(qevAudioContext_* context,
                                                                    int32_t sound, uint32_t* mode,
                                                                    float* scale);

/* Full level up to `rangeMin`, silence from `rangeMax`; by default 0.25 m and 250 m. Setters of
 * ranges and radii take application units, getters return metres.
 *
 * `rangeMax` also sets the slope. For about 6 dB per doubling of the distance, make it 400 times
 * `rangeMin`; with a range of 1 to 20 m, a sound at 2 m is 26 dB down.
 *
 * The late reverberation of a box fades less: within a small room by 3 dB, and in a hall by up to
 * 18 dB from 1 to 10 m. Turn it down with qevAudio_SetAudioReverbSendLevel. Beyond the box's
 * corners or `rangeMin`, whichever is farther, it falls by 6 dB with each doubling of the distance,
 * and beyond `rangeMax` by 12 dB.
 *
 * A traced room fades faster beyond `rangeMin`: if that is 10 m, by 21 dB up to 25 m, where the
 * sound itself loses 5 dB. So make a sound louder by the `scale` of its attenuation, and not by
 * `rangeMin`. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourceRange(qevAudioContext_* context, int32_t sound,
                                                          float rangeMin, float rangeMax);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourceRange(qevAudioContext_* context, int32_t sound,
                                                          float* rangeMin, float* rangeMax);

/* A source with a radius is volumetric: it is heard from a wider angle. By default 0.
 *
 * Footsteps need none, but for a simplified mesh, where they need its `maxError`: what lies less
 * than 5 cm below the ground is heard as if it lay on it. So a lamp that hangs this close under a
 * floor without thickness is heard above it, too.
 *
 * Impacts need 5 to 10 cm: a point is occluded, and so silent, as soon as it lies a millimetre
 * behind a wall. So is a sound inside a closed mesh, such as a radio at the centre of its own
 * model: give it a radius that encloses the mesh, or leave the mesh out. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioSourceRadius(qevAudioContext_* context, int32_t sound,
                                                           float radius);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourceRadius(qevAudioContext_* context, int32_t sound,
                                                           float* radius);

/* The reverb send: a linear gain on the way to the late reverberation, or to a traced room; by
 * default 1. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAudioReverbSendLevel(qevAudioContext_* context,
                                                              int32_t sound, float level);
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioReverbSendLevel(qevAudioContext_* context,
                                                              int32_t sound, float* level);

/* The near field: metres, whatever the unit scale, within which the head shadows a source more; by
 * default 1. The reverb send falls in there too: by 14 dB at 0.5 m, and by 45 dB at 0.15 m. So a
 * distance of 31, meant as a metre in units of 3.2 cm, takes 60 dB from the room of a sound 1 m
 * away.
 *
 * 0 turns the near field off. That is right for the player's own voice or gun, which would
 * otherwise fall silent on one ear as the head moves, and for a sound whose radius the listener may
 * enter, which would lose its room. Place the player's own sounds at the listener: a muzzle may be
 * in a wall. */
QEV_AUDIO_API qevAudioResult qevAudio_SetNearFieldDistance(qevAudioContext_* context, int32_t sound,
                                                           float distance);

/* The gain of the last block, of the louder ear: 1 for a distant source with default settings.
 * Walls don't lower it: a game that ends its quietest sound by it may keep one that isn't heard. */
QEV_AUDIO_API qevAudioResult qevAudio_GetAudioSourceOverallGain(qevAudioContext_* context,
                                                                int32_t sound, float* gain);

/* Makes the number free for another sound: silent, and with an attenuation scale of 1. All else
 * stays as it was set. The tail in a traced room goes on, but is cut off when the number moves away
 * without a reset. An invalid number fails without a log line. */
QEV_AUDIO_API qevAudioResult qevAudio_ResetAudioSource(qevAudioContext_* context, int32_t sound);

/* Seconds between refreshes of a moving sound's HRTF and reflections, 0 to 1; by default 0.02. */
QEV_AUDIO_API qevAudioResult qevAudio_SetSourceUpdatePeriod(qevAudioContext_* context,
                                                            float seconds);

/* The listener */

/* Metres in an application unit; by default 1. Places are converted when they are set, ranges and
 * radii stay what they are in metres. */
QEV_AUDIO_API qevAudioResult qevAudio_SetUnitScale(qevAudioContext_* context, float metres);
QEV_AUDIO_API qevAudioResult qevAudio_GetUnitScale(qevAudioContext_* context, float* metres);

/* By default at the origin, looking ahead, upright. Up may be that of the world while the head is
 * tilted. For tracing, the listener is a sphere with a radius of 10 cm, and hears through a wall
 * that is nearer than that.
 *
 * After a respawn there is nothing to call: place listener and sounds where they are now. */
QEV_AUDIO_API qevAudioResult qevAudio_SetListenerVectors(qevAudioContext_* context, float positionX,
                                                         float positionY, float positionZ,
                                                         float forwardX, float forwardY,
                                                         float forwardZ, float upX, float upY,
                                                         float upZ);
QEV_AUDIO_API qevAudioResult qevAudio_GetListenerVectors(qevAudioContext_* context,
                                                         float* positionX, float* positionY,
                                                         float* positionZ, float* forwardX,
                                                         float* forwardY, float* forwardZ,
                                                         float* upX, float* upY, float* upZ);

/* The beginning of a head tracker's record. Its rotation counts with +z ahead, and turns that into
 * where the head faces: ahead without any, and to the right after +90 degrees about y. */
typedef struct qevAudioPoseStatef {
    float orientation[4]; /* a quaternion: x, y, z, w */
    float position[3];    /* as everywhere, -z ahead */
} qevAudioPoseStatef;
QEV_AUDIO_RECORD(qevAudioPoseStatef, 28, position, 16);

QEV_AUDIO_API qevAudioResult qevAudio_SetListenerPoseStatef(qevAudioContext_* context,
                                                            const qevAudioPoseStatef* pose);
/* The rotated axes, z negated, and the position, of 3 numbers each. */
QEV_AUDIO_API qevAudioResult qevAudio_GetTransformFromPose(const qevAudioPoseStatef* pose,
                                                           float* xAxis, float* yAxis, float* zAxis,
                                                           float* position);

/* In metres; by default 0.078. */
QEV_AUDIO_API qevAudioResult qevAudio_SetHeadRadius(qevAudioContext_* context, float radius);
QEV_AUDIO_API qevAudioResult qevAudio_GetHeadRadius(qevAudioContext_* context, float* radius);

/* Rooms
 *
 * The default box is 8 x 3 x 5 m (width, height, depth) and moves with the listener. Its
 * reflectances are 0.9, times the band reflectances of plaster, and of a carpet on the floor.
 *
 * A box has four frequency bands, which meet at 176, 775 and 3400 Hz. The feedback network plays
 * each; early reflections and the convolution take means over them. */

enum {
    qevAudioReflectionModel_StaticBox = 0,
    qevAudioReflectionModel_DynamicBox = 1,  /* found by rays into the application's world */
    qevAudioReflectionModel_Propagation = 2, /* traced through geometry, which occludes only here */
    /* The default: traced while the context has geometry, else the static box. */
    qevAudioReflectionModel_Automatic = 3
};

/* The dynamic box is for walls that stand still: it keeps what its rays hit for up to 2 seconds. A
 * cabin 4 m long that drives at 20 m/s comes out about 30 m long, so give vehicles a static box. */
QEV_AUDIO_API qevAudioResult qevAudio_SetReflectionModel(qevAudioContext_* context, int32_t model);

/* A box around the listener. Reflectances go from 0 to 1; above 0.97 they count as that.
 *
 * They scale the band reflectances of the room before it, by default plaster and carpet. So it
 * rings shorter than an advanced box of the same numbers: less than half as long with 0.9 on all
 * walls of the default size. */
typedef struct qevAudioBoxRoomParameters {
    uint32_t size; /* of this record: 40 */
    float reflectLeft, reflectRight, reflectUp, reflectDown, reflectBehind, reflectFront;
    float width, height, depth; /* metres along x, y and z */
} qevAudioBoxRoomParameters;
QEV_AUDIO_RECORD(qevAudioBoxRoomParameters, 40, depth, 36);

/* Only for a static box: fails, without a log line, while the room is dynamic or traced. Without
 * effect while the room has a place of its own. */
QEV_AUDIO_API qevAudioResult qevAudio_SetSimpleBoxRoomParameters(
    qevAudioContext_* context, const qevAudioBoxRoomParameters* parameters);
/* The room that is heard. */
QEV_AUDIO_API qevAudioResult qevAudio_GetSimpleBoxRoomParameters(
    qevAudioContext_* context, qevAudioBoxRoomParameters* parameters);

/* A box whose walls have a reflectance, 0 to 1, for each of the four frequency bands. One with a
 * place of its own has no early reflections for a listener outside of it, but late reverberation
 * goes on there: fade that out with qevAudio_SetSharedReverbWetLevel. */
typedef struct qevAudioAdvancedBoxRoomParameters {
    uint32_t size; /* of this record: 128 */
    float reflectRight[4], reflectLeft[4], reflectUp[4], reflectDown[4], reflectBehind[4],
        reflectFront[4];
    float width, height, depth;      /* metres along x, y and z */
    uint32_t lockToListener;         /* or else the room has a place of its own: */
    float centreX, centreY, centreZ; /* in application units */
} qevAudioAdvancedBoxRoomParameters;
QEV_AUDIO_RECORD(qevAudioAdvancedBoxRoomParameters, 128, centreZ, 124);

QEV_AUDIO_API qevAudioResult qevAudio_SetAdvancedBoxRoomParameters(
    qevAudioContext_* context, const qevAudioAdvancedBoxRoomParameters* parameters);
QEV_AUDIO_API qevAudioResult qevAudio_GetAdvancedBoxRoomParameters(
    qevAudioContext_* context, qevAudioAdvancedBoxRoomParameters* parameters);
/* The same for callers without records: four bands for each of the walls right, left, up, down,
 * front and behind. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAdvancedBoxRoomParametersUnity(
    qevAudioContext_* context, bool lockToListener, const float bands[24], float width,
    float height, float depth, float centreX, float centreY, float centreZ);

/* How much things in the room dampen each band, 0 to 1. What rings already stays as loud. */
QEV_AUDIO_API qevAudioResult qevAudio_SetRoomClutterFactor(qevAudioContext_* context,
                                                           const float clutter[4]);

typedef struct qevAudioVector3f_ {
    float x, y, z;
} qevAudioVector3f_;
QEV_AUDIO_RECORD(qevAudioVector3f_, 12, z, 8);

/* The room that is heard: its size, the reflectances of its walls (right, left, up, down, front,
 * behind) and its centre, in application units. Null pointers fail without a log line. */
QEV_AUDIO_API qevAudioResult qevAudio_GetRoomDimensions(qevAudioContext_* context, float extents[3],
                                                        float reflectances[6],
                                                        qevAudioVector3f_* centre);

/* Early reflections of one sound, 0 to 24; by default 24. The loudest stay. At most 6 while late
 * reverberation is on. */
QEV_AUDIO_API qevAudioResult qevAudio_SetReflectionBounceCount(qevAudioContext_* context,
                                                               int32_t count);
/* The ambisonic order of early reflections. 1: they come from their directions. 0: from
 * everywhere. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAmbisonicReflectionOrder(qevAudioContext_* context,
                                                                  int32_t order);

/* The dynamic box: rays from the listener find its walls. */

/* Where a ray hits. The engine sets all outputs to 0 before; leave them for a miss. Positions are
 * in application units, reflectances those of four frequency bands. */
typedef void (*qevAudioRaycastCallback)(qevAudioVector3f_ origin, qevAudioVector3f_ direction,
                                        qevAudioVector3f_* hitPoint, qevAudioVector3f_* hitNormal,
                                        float bandReflectances[4], void* userData);

/* Called on the audio thread, while other calls on the context wait: it may not wait for a thread
 * that makes one. By default rays go into the geometry of the context. */
QEV_AUDIO_API qevAudioResult qevAudio_AssignRaycastCallback(qevAudioContext_* context,
                                                            qevAudioRaycastCallback callback,
                                                            void* userData);

/* The next four clamp values to their limits, and say so in a log line. */
/* 0 to 8192; by default 256. */
QEV_AUDIO_API qevAudioResult qevAudio_SetDynamicRoomRaysPerSecond(qevAudioContext_* context,
                                                                  int32_t rays);
/* How far the room moves to what rays found within a second, 0 to 1; by default 0.9. */
QEV_AUDIO_API qevAudioResult qevAudio_SetDynamicRoomInterpSpeed(qevAudioContext_* context,
                                                                float speed);
/* 0 to 250 metres; by default 50. */
QEV_AUDIO_API qevAudioResult qevAudio_SetDynamicRoomMaxWallDistance(qevAudioContext_* context,
                                                                    float distance);
/* Rays that the room is made of, 64 to 8192; by default 512. */
QEV_AUDIO_API qevAudioResult qevAudio_SetDynamicRoomRaysRayCacheSize(qevAudioContext_* context,
                                                                     int32_t size);

/* The last rays' hits in metres, zeros where there are no more. */
QEV_AUDIO_API qevAudioResult qevAudio_GetRaycastHits(qevAudioContext_* context,
                                                     qevAudioVector3f_* points,
                                                     qevAudioVector3f_* normals, int32_t count);

/* Rendering updates the room by itself. These two do it when nothing is rendered, or faster than
 * real time: for the time since the last update, or for `seconds`. They also update the traced
 * scene, and wait for it. That is a whole update for each call, so one for each block renders four
 * times slower than real time; once in 50 ms of sound is enough. */
QEV_AUDIO_API qevAudioResult qevAudio_UpdateRoomModelBlocking(qevAudioContext_* context);
QEV_AUDIO_API qevAudioResult qevAudio_UpdateRoomModelBlockingNonRealTime(qevAudioContext_* context,
                                                                         float seconds);
/* For `seconds`, and the box alone. */
QEV_AUDIO_API qevAudioResult qevAudio_UpdateRoomModelInternalNonRealtime(qevAudioContext_* context,
                                                                         float seconds);

/* Ambisonic streams: recorded sound fields, decoded binaurally as the listener's head turns. */

typedef struct qevAudioAmbisonicStream qevAudioAmbisonicStream;

enum {
    /* FuMa's weight of W, and its order of channels up to order 3. All else is as in ambiX. */
    qevAudioAmbisonicFormat_FuMa = 0,
    qevAudioAmbisonicFormat_AmbiX = 1 /* ACN order, SN3D */
};

/* Of order 1 to 8, with (order + 1)^2 channels. Destroy the streams of a context before it.
 * `sampleRate` isn't used: a stream has the context's. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateAmbisonicStream(qevAudioContext_* context,
                                                            int32_t sampleRate, int32_t blockLength,
                                                            int32_t format, int32_t order,
                                                            qevAudioAmbisonicStream** stream);
QEV_AUDIO_API qevAudioResult qevAudio_ResetAmbisonicStream(qevAudioAmbisonicStream* stream);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyAmbisonicStream(qevAudioAmbisonicStream* stream);

/* Decode one block, which is at most as long as the stream's. */
QEV_AUDIO_API qevAudioResult qevAudio_ProcessAmbisonicStreamInterleaved(
    qevAudioContext_* context, qevAudioAmbisonicStream* stream, const float* input, float* stereo,
    int32_t frames);
QEV_AUDIO_API qevAudioResult qevAudio_ProcessNoninterleavedAmbisonicStreamLR(
    qevAudioContext_* context, qevAudioAmbisonicStream* stream, const float* input, float* left,
    float* right, int32_t frames);
/* Both in one: channels as given, and without `right` the output is interleaved into `left`. */
QEV_AUDIO_API qevAudioResult qevAudio_ProcessAmbisonicStreamInternalLR(
    qevAudioContext_* context, qevAudioAmbisonicStream* stream, const float* input, float* left,
    float* right, int32_t frames, int32_t channels, bool interleaved);

/* Which way the field faces in the world. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAmbisonicOrientation(qevAudioAmbisonicStream* stream,
                                                              float forwardX, float forwardY,
                                                              float forwardZ, float upX, float upY,
                                                              float upZ);
QEV_AUDIO_API qevAudioResult qevAudio_GetAmbisonicOrientation(qevAudioAmbisonicStream* stream,
                                                              float* forwardX, float* forwardY,
                                                              float* forwardZ, float* upX,
                                                              float* upY, float* upZ);

enum {
    qevAudioAmbisonicRenderMode_Binaural = -1, /* the default */
    qevAudioAmbisonicRenderMode_Mono = -2      /* the first channel on both ears */
};

/* In other modes nothing is written. */
QEV_AUDIO_API qevAudioResult qevAudio_SetAmbisonicRenderMode(qevAudioAmbisonicStream* stream,
                                                             int32_t mode);
QEV_AUDIO_API qevAudioResult qevAudio_GetAmbisonicRenderMode(qevAudioAmbisonicStream* stream,
                                                             int32_t* mode);

/* Encodes a sound from a direction as an interleaved ambisonic field of order 1 to 8, which
 * overwrites the output. */
QEV_AUDIO_API qevAudioResult qevAudio_MonoToAmbisonic(const float* input, int32_t format,
                                                      int32_t order, float* output, int32_t frames,
                                                      float x, float y, float z);
/* Decodes an interleaved field of order 1 to 3 for a loudspeaker in a direction. */
QEV_AUDIO_API qevAudioResult qevAudio_RenderAmbisonicSpeakerFeed(const float* input, int32_t format,
                                                                 int32_t order, float* output,
                                                                 int32_t frames, float x, float y,
                                                                 float z);

/* Blends binaural recordings of one scene, made for a head turned by 0, 90, 180 and 270 degrees,
 * for a head that faces (x, y, z). Null pointers fail without a log line. */
QEV_AUDIO_API qevAudioResult qevAudio_ProcessQuadBinaural(
    const float* stereo0, const float* stereo90, const float* stereo180, const float* stereo270,
    int32_t frames, float* stereo, float forwardX, float forwardY, float forwardZ);

/* Spectrum analysers */

/* `fftSize` is a power of two from 32 on. Spectra are `fftSize` - `overlap` samples apart. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateSpectrumAnalyzer(int32_t channels, int32_t fftSize,
                                                             int32_t overlap, void** analyzer);
QEV_AUDIO_API qevAudioResult qevAudio_DestroySpectrumAnalyzer(void* analyzer);
QEV_AUDIO_API qevAudioResult qevAudio_ResetSpectrumAnalyzer(void* analyzer);
QEV_AUDIO_API qevAudioResult qevAudio_SpectrumAnalyzerProcessBufferInterleaved(void* analyzer,
                                                                               const float* input,
                                                                               int32_t frames,
                                                                               int32_t channels);
/* A row of magnitudes for each frequency. Each new spectrum counts as much as all before it, so a
 * steady tone reads 6 dB low after the first, and 1 dB after the third. */
QEV_AUDIO_API qevAudioResult qevAudio_SpectrumAnalyzerGetSpectrumInterleaved(void* analyzer,
                                                                             float* magnitudes);
/* The magnitudes of what an ambisonic field plays from a direction, a vector of length 1. */
QEV_AUDIO_API qevAudioResult qevAudio_SpectrumAnalyzerCalculateAmbisonicCoefficients(
    void* analyzer, int32_t order, float* coefficients, float x, float y, float z);
QEV_AUDIO_API qevAudioResult qevAudio_SpectrumAnalyzerGetSpectrumAmbisonic(
    void* analyzer, const float* coefficients, float* magnitudes);

/* HRTF data sets */

/* Read a data set of measured head-related impulse responses, and register it under an index. Load
 * each only once: every call takes another of the context's 63 places, for good. Null pointers,
 * what can't be read, and a lack of memory (qevAudioError_AllocationFailed) fail without a log
 * line. The memory may go afterwards.
 *
 * The format is that of src/QEVAudio/hrtf/HRTFDataSetFile.h. SOFA files, and the HRTF files of
 * scenes, can't be read here. */
QEV_AUDIO_API qevAudioResult qevAudio_LoadHRTFDataSet(qevAudioContext_* context, const char* path,
                                                      int32_t* index);
QEV_AUDIO_API qevAudioResult qevAudio_LoadHRTFDataSetMemory(qevAudioContext_* context,
                                                            const void* data, int32_t size,
                                                            int32_t* index);
/* For code inside the module, which knows the record. Its tables must stay. */
struct HRTFDataSet;
QEV_AUDIO_API qevAudioResult qevAudio_RegisterHRTFDataSet(qevAudioContext_* context,
                                                          const struct HRTFDataSet* dataSet,
                                                          int32_t* index);
/* 0 is the built-in HRTF. Not on the audio thread. */
QEV_AUDIO_API qevAudioResult qevAudio_SetHRTFDataSetIndex(qevAudioContext_* context, int32_t index);

/* How sources with a radius are heard, in all contexts: by spherical harmonics, by default of order
 * 8, or like a point. */
QEV_AUDIO_API qevAudioResult qevAudio_SetHRTFModeSphericalHarmonicsEnabled(int32_t enabled);
QEV_AUDIO_API qevAudioResult qevAudio_SetHRTFSphericalHarmonicsOrder(int32_t order);

enum {
    qevAudioInterpolationMethod_Nearest = 0,
    qevAudioInterpolationMethod_MeasuredDelays = 1,
    qevAudioInterpolationMethod_Bilinear = 2, /* the default */
    qevAudioInterpolationMethod_MagnitudePhase = 3
};

/* How the HRTF of a direction is interpolated from those measured around it, for all sounds. */
QEV_AUDIO_API qevAudioResult qevAudio_SetHRTFInterpolationMethod(qevAudioContext_* context,
                                                                 int32_t method);
QEV_AUDIO_API qevAudioResult qevAudio_GetHRTFInterpolationMethod(qevAudioContext_* context,
                                                                 int32_t* method);

/* Diagnostics and profiling */

/* How much a volumetric source covers of a pattern of 81 spherical harmonics. */
QEV_AUDIO_API qevAudioResult qevAudio_CalculateSphericalHarmonicProjection(
    qevAudioContext_* context, int32_t sound, const float* pattern, float* projection);

/* 0 and 1: the gains of the left and right ear; 2 and 3: how far the head dulls a near source
 * there. Other numbers give 0. */
QEV_AUDIO_API qevAudioResult qevAudio_GetHRTFEffectPrivateState(qevAudioContext_* context,
                                                                int32_t sound, int32_t which,
                                                                float* value);

enum {
    qevAudioPerformanceCounter_Spatialization = 0,
    qevAudioPerformanceCounter_SharedReverb = 1 /* the mix-in, unless it is idle */
};

/* Calls since the last reset, and the time that they took. */
QEV_AUDIO_API qevAudioResult qevAudio_GetPerformanceCounter(qevAudioContext_* context,
                                                            int32_t counter, uint64_t* calls,
                                                            double* microseconds);
QEV_AUDIO_API qevAudioResult qevAudio_ResetPerformanceCounter(qevAudioContext_* context,
                                                              int32_t counter);

/* Lets a profiling tool connect over the network, to UDP port 2121 of all addresses, and follow the
 * numbers of the context; by default off. The port counts when the profiler is next enabled. */
QEV_AUDIO_API qevAudioResult qevAudio_SetProfilerEnabled(qevAudioContext_* context,
                                                         int32_t enabled);
QEV_AUDIO_API qevAudioResult qevAudio_SetProfilerPort(qevAudioContext_* context, int32_t port);
/* What the application tells the tool: how many sounds and how many streams it plays. Returns
 * qevAudioError_Unknown while a changed number waits for a tool. */
QEV_AUDIO_API qevAudioResult qevAudioProfilerSetNumSpatializedSounds(qevAudioContext_* context,
                                                                     int32_t count);
QEV_AUDIO_API qevAudioResult qevAudioProfilerSetNumAmbisonicSounds(qevAudioContext_* context,
                                                                   int32_t count);

/* Tracing; see "The geometry of numbered sounds" at the end. */

/* Scales the number of rays, 0 to 2; by default 1. That number also follows the time there is for
 * tracing, which largely cancels this. */
QEV_AUDIO_API qevAudioResult qevAudio_SetPropagationQuality(qevAudioContext_* context,
                                                            float quality);
/* Restricts the engine's threads to the processors whose bits are set. */
QEV_AUDIO_API qevAudioResult qevAudio_SetPropagationThreadAffinity(qevAudioContext_* context,
                                                                   uint64_t mask);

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
 * The propagation engine traces rays from its listeners and sources through the geometry of a
 * scene: the direct sound with its occlusion, and the reflections that make up an impulse response.
 * There is no diffraction, and all reflection is diffuse. A context holds everything that belongs
 * together; objects of two contexts don't mix. Distances are in scene units, axes +x right, +y up,
 * -z ahead.
 *
 * To hear a scene, as examples/scene.cpp does:
 *
 *     update it, now and then                qevAudio_SceneUpdate, qevAudio_SceneUpdateAsync
 *     write each source's next block         qevAudio_SourceWriteInterleaved
 *     clear the output, and add a listener   qevAudio_ListenerReadInterleaved
 *
 * Reflected sound is traced and rendered for pairs: a listener with a source, or with a cluster of
 * sources that are close together and sound alike. A pair is heard by convolution with its impulse
 * response, or parametrically: as early reflections and a feedback network with the traced
 * reverberation time.
 *
 * Traced sound, that of numbered sounds too, is not to physical scale. Air absorbs a quarter as
 * much as real air, so treble rings longer. Reflections carry a quarter of the energy of real ones,
 * and the tail that is heard lies another 4.8 dB below the intensity response of a scene's result.
 *
 * Any thread may create and destroy objects, and change the settings of a context. Change one
 * object or scene from one thread at a time, and not while qevAudio_SceneUpdate or
 * qevAudio_SceneUpdateAsync runs for a scene that holds it. Only the audio thread needn't wait: it
 * may write sources and read listeners while an update runs.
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
    uint64_t sampleRate;         /* Hz; more than 768000 is refused */
    uint64_t frequencyBandCount; /* raised to 4, 8 or 12 */
    uint64_t reserved[2];
    uint64_t directSHOrder; /* of the spherical harmonics that direct sound is kept in; at most 5 */
    uint64_t reverbSHOrder; /* the same for reverberation */
} qevAudioContextConfiguration;
QEV_AUDIO_RECORD(qevAudioContextConfiguration, 56, reverbSHOrder, 48);

/* Writes the defaults: all qevAudioContextFlag_* but FixedRandomSeed and DirectTracing, 44100 Hz, 4
 * bands, orders 3 and 1. */
QEV_AUDIO_API qevAudioResult
qevAudio_InitializeContextConfiguration(qevAudioContextConfiguration* configuration);

/* Without a configuration the context has the defaults. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateContext2(
    qevAudioPropagationContext* context, const qevAudioContextConfiguration* configuration);

/* Waits for running updates, then destroys the context with everything created through it. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroyContext2(qevAudioPropagationContext context);

typedef uint32_t qevAudioContextProperty;
enum {
    /* Scales every number of rays; above 0, by default 1. */
    qevAudioContextProperty_QualityScale = 0,
    qevAudioContextProperty_ThreadCount = 1, /* threads that trace paths; 1 to 64, by default 1 */
    /* The share of the time between updates that tracing may use; above 0, at most 1, which is the
     * default. */
    qevAudioContextProperty_TimeBudgetFraction = 2,
    /* These three are the configuration's, and can't be set. */
    qevAudioContextProperty_FrequencyBandCount = 3,
    qevAudioContextProperty_DirectSHOrder = 4,
    qevAudioContextProperty_ReverbSHOrder = 5,
    qevAudioContextProperty_GainScale = 6, /* of everything that is heard; by default 1 */
    /* Rays of an update, and segments that their paths may have; at least 1. A listener whose paths
     * end early, as in the open, gets more of them. Whatever is set, an update traces at most 2^24
     * paths from a listener, 2^16 segments of a path, and 2^22 segments from the sources of a pair,
     * which it keeps in memory: 80 to 112 bytes each. The direct count is held to 2^20. */
    qevAudioContextProperty_DirectRayCount = 7,          /* by default 500 */
    qevAudioContextProperty_ListenerRayCount = 8,        /* by default 500 */
    qevAudioContextProperty_ListenerMaxPathSegments = 9, /* by default 200 */
    qevAudioContextProperty_SourceRayCount = 10,         /* by default 100 */
    qevAudioContextProperty_SourceMaxPathSegments = 11,  /* by default 10 */
    /* Seconds that the part of an update on the caller's thread may take; by default 0.0005. */
    qevAudioContextProperty_SyncTimeBudget = 12,
    qevAudioContextProperty_UpdateInterval = 13 /* seconds between updates; by default 0.05 */
};

/* A value beyond a limit becomes the limit; counts lose their fraction. A change takes effect at
 * the next update of a scene. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetPropertyf(qevAudioPropagationContext context,
                                                          qevAudioContextProperty property,
                                                          float value);
QEV_AUDIO_API qevAudioResult qevAudio_ContextGetPropertyf(qevAudioPropagationContext context,
                                                          qevAudioContextProperty property,
                                                          float* value);

/* In Hz; fails above 768000. Not while an update or an audio call runs. */
QEV_AUDIO_API qevAudioResult qevAudio_SetSampleRate(qevAudioPropagationContext context,
                                                    uint32_t sampleRate);

/* Writes the centre of each band in Hz: 84, 369, 1625 and 7151 for four. `capacity` is the length
 * of the array; fails if there are more bands. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextGetFrequencyBandCenters(
    qevAudioPropagationContext context, float* centers, size_t capacity);

/* Restricts the engine's threads to the processors whose bits are set. */
QEV_AUDIO_API qevAudioResult qevAudio_ContextSetThreadAffinity(qevAudioPropagationContext context,
                                                               uint64_t mask);

enum {
    qevAudioContextFlag_DirectPaths = 0x1,
    qevAudioContextFlag_IndirectPaths = 0x2,
    /* PartitionedIR: reverberation may be rendered by convolution, which costs more and is truer
     * than the parametric way. Listeners with loudspeakers always hear the parametric one.
     *
     * LimitPartitionedIR: only the most important pairs get convolution, five at full quality. With
     * AdaptiveQuality that number falls at once, to none in a heavy scene, and takes seconds to
     * rise.
     *
     * For VR, see qevAudioSourceFlag_Convolution. */
    qevAudioContextFlag_PartitionedIR = 0x4,
    qevAudioContextFlag_LimitPartitionedIR = 0x8,
    qevAudioContextFlag_AdaptiveQuality = 0x10,     /* numbers of rays follow the time budgets */
    qevAudioContextFlag_AdaptiveIRLength = 0x20,    /* impulse responses end where inaudible */
    qevAudioContextFlag_ThresholdIRs = 0x40,        /* what can't be heard is cut off */
    qevAudioContextFlag_IRCacheResponseTime = 0x80, /* impulse responses change smoothly */
    qevAudioContextFlag_SourceClustering = 0x100,   /* sources close together share their paths */
    /* The same scene gives the same sound again, but only with one tracing thread, the default, and
     * without AdaptiveQuality, which is on by default. */
    qevAudioContextFlag_FixedRandomSeed = 0x200,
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

/* A ray, and its hit. Points and directions have a fourth number, which must be 0. */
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
    void* hitGeometry;      /* the qevAudioGeometry, or what the application's function has set */
    uint32_t geometryIndex; /* the object's place among the scene's active ones */
} qevAudioRay;
QEV_AUDIO_RECORD(qevAudioRay, 96, geometryIndex, 80);

/* An application's own way to trace rays. Set `primitiveIndex` if the ray hits; with a first hit
 * also set `tMax`, `normal` and `hitGeometry`. Called from several threads at once.
 *
 * A hit must be found to within 0.1 mm, or paths leave the room through its walls: an error of
 * 0.3 mm takes most of the reverberation away.
 *
 * `hitGeometry` is null, or points to a record that has qevAudioGeometryFlag_* in the four bytes
 * from byte 4 on, as a qevAudioGeometry does. With null the surface is thin. */
typedef void (*qevAudioRayFunction)(const void* userData, qevAudioRay* ray);

typedef struct qevAudioSceneConfiguration {
    qevAudioRayFunction traceRayFirstHit;
    qevAudioRayFunction traceRayAnyHit;
    /* Of the surface that it hit. Null, or one of another context, stands for the default one. */
    qevAudioMaterial (*getRayMaterial)(const qevAudioRay* ray);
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
/* A listener from another scene brings that scene's tail along, for about 3 s after a large hall; a
 * new listener for each scene doesn't. */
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

enum { qevAudioSceneProperty_UnitScale = 0 /* metres in a scene unit; at least 0, by default 1 */ };

QEV_AUDIO_API qevAudioResult qevAudio_SceneSetPropertyf(qevAudioScene scene, uint32_t property,
                                                        float value);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetPropertyf(qevAudioScene scene, uint32_t property,
                                                        float* value);

/* Lets the scene's updates fill a result. A result serves one scene, and must live while the scene
 * has it. Replacing it by another waits for the scene's update. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneSetResult(qevAudioScene scene,
                                                     qevAudioSceneResult result);
/* Gives null when the scene has none. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetResult(qevAudioScene scene,
                                                     qevAudioSceneResult* result);

/* A pointer that the engine keeps for the application. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneSetUserData(qevAudioScene scene, void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_SceneGetUserData(qevAudioScene scene, void** userData);

/* Updates the scene to what its objects are now. `seconds` have passed since the last call; a
 * negative time counts as 0, and one that isn't finite is invalid. In updates of 0 s reverberation
 * goes on following the scene, as if they came at qevAudioContextProperty_UpdateInterval. A source,
 * listener or object whose transform can't be inverted is left out, and a unit scale of 0 leaves
 * the last one.
 *
 * Go on updating while the game is paused: sources that are new, or have moved to the listener,
 * such as those of a menu, are silent until the next update.
 *
 * Update a scene from one thread at a time; different scenes may have different threads. An update
 * converts the materials that have changed, and scenes share the converted ones: with several
 * scenes, finish their updates before you edit a material or change
 * qevAudioContextFlag_Transmission. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneUpdate(qevAudioScene scene, float seconds);

/* The same, with most of the work on a thread of the engine. While that is still busy with the last
 * update, a call returns without waiting. Rays, and the direct sound of parametric pairs, then
 * follow the changes at once. The direct sound of convolved pairs, reflected sound, settings,
 * materials and the result follow with the next call that finds the thread idle.
 *
 * A new source is heard dry until that thread has ended an update with it, and one with its own
 * output is silent until then. That takes tenths of a second, and in a scene's first update with
 * many sources it can take seconds. So keep sources in the scene for short sounds, and reset one
 * that takes on the next (qevAudio_SourceReset). */
QEV_AUDIO_API qevAudioResult qevAudio_SceneUpdateAsync(qevAudioScene scene, float seconds);

/* Waits until the engine's thread has finished the scene's update. */
QEV_AUDIO_API qevAudioResult qevAudio_SceneFinishUpdate(qevAudioScene scene);

/* Find the first hit of a ray, or whether it hits anything. Both return whether there is a hit; of
 * the answer to the second, only `primitiveIndex` has a meaning. Rays see the scene as its last
 * update left it, whatever was uploaded or destroyed since. Don't trace during a call that updates
 * it. */
QEV_AUDIO_API bool qevAudio_SceneTraceRayFirstHit(qevAudioScene scene, qevAudioRay* ray);
QEV_AUDIO_API bool qevAudio_SceneTraceRayAnyHit(qevAudioScene scene, qevAudioRay* ray);

/* The material of the surface that a ray hit: the application's own, or the one that the engine
 * computes with. Null unless `geometryIndex`, `hitGeometry` and `primitiveIndex` name a surface of
 * the scene. A hit, and a mesh's own material, hold until the scene's next update. */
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

/* What a result is asked to hold; by default nothing. 0x4, 0x8 and 0x10 list the pairs without
 * their responses.
 *
 * Intensity responses are costly. That of a pair with convolution has a bin for each sample: 3.5 MB
 * for each second of it with the defaults, and 78 MB with 12 bands and a reverberation order of 5.
 * Each update writes that much for every source of such a pair. Only a result with IntensityIR pays
 * for it. */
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

/* The size of a pair's intensity response, which is its impulse response in energy: what arrives in
 * each frequency band over time, counted from the direct sound. `binCount` covers all of it, the
 * direct sound and the early reflections included. A pair with convolution has a bin for each
 * sample, the others one for 1024 samples. Without qevAudioSceneResultFlag_IntensityIR all three
 * are 0. Pointers may be null. */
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
    /* L R C LFE, sides, backs. A WAV file has the backs before the sides. */
    qevAudioChannelLayout_Surround71 = 6,
    qevAudioChannelLayout_SphericalHarmonics = 7 /* ambisonics: (order + 1)^2 channels, ACN */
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
    /* 16: the axes right, up and back, and the position, each followed by a number that isn't kept
     * and reads 0. With forward in place of back, front and back are swapped. */
    qevAudioVectorProperty_Transform = 0,
    /* The others have 3. */
    qevAudioVectorProperty_Center = 1, /* in the object's own frame */
    /* Scene units per second; not for objects. Take it from the game's physics, or smooth it over
     * 0.1 s. Differences of positions that change at 50 Hz, in pictures at 60 Hz, make the pitch of
     * a car at 100 km/h waver by 9 %. */
    qevAudioVectorProperty_Velocity = 4
};

/* ------------------------------------------------------------------------------------------------
 * Sources
 *
 * A source sends sound into the scenes that list it: from a point, a sphere or a geometry.
 */

enum {
    qevAudioSourceFlag_Enabled = 0x1,
    /* It sounds from all of its geometry, if it has one: to the side from which the triangles run
     * counterclockwise, and outwards from a sphere. On the other side only its reflections are
     * heard. So a river is too quiet if its triangles are the wrong way round, as those of a Unity
     * mesh are once its z is negated: swap two corners of each. (Walls don't need that.) And a
     * crowd falls silent as the listener enters its box: for a source to stand in, clear this flag
     * and set qevAudioSourceProperty_Radius. */
    qevAudioSourceFlag_Shape = 0x2,
    qevAudioSourceFlag_DirectPaths = 0x4,
    qevAudioSourceFlag_IndirectPaths = 0x8,
    qevAudioSourceFlag_OwnOutput = 0x10,  /* it is heard through qevAudio_SourceReadWrite alone */
    qevAudioSourceFlag_Parametric = 0x20, /* its reverberation may be parametric */
    /* Its reverberation may be rendered by convolution. Clear this flag for VR, or any first-person
     * listener: the direct sound of a convolved pair follows a turning head after about 0.1 s, that
     * of a parametric one after 20 to 30 ms. Clear it for short sounds too: a single one from a new
     * or reset source is over before its impulse response is there, and has no reverberation. */
    qevAudioSourceFlag_Convolution = 0x40,
    qevAudioSourceFlag_Directivity = 0x80,
    qevAudioSourceFlag_PropagationDelay = 0x100,
    qevAudioSourceFlag_SourceDirectIR = 0x200 /* qevAudio_SourceGetDirectIR works */
};

/* Writes the defaults: one channel, and all flags but OwnOutput and SourceDirectIR. */
QEV_AUDIO_API qevAudioResult
qevAudio_InitializeSourceConfiguration(qevAudioSourceConfiguration* configuration);
QEV_AUDIO_API qevAudioResult
qevAudio_GetSourceConfiguration(qevAudioSource source, qevAudioSourceConfiguration* configuration);

/* The layout is Mono or SphericalHarmonics, but either way a source is heard as the mean of its
 * channels: recorded ambisonics go through a qevAudioAmbisonicStream. Without a configuration it
 * has the defaults. */
QEV_AUDIO_API qevAudioResult
qevAudio_CreateSource(qevAudioPropagationContext context, qevAudioSource* source,
                      const qevAudioSourceConfiguration* configuration);
QEV_AUDIO_API qevAudioResult qevAudio_DestroySource(qevAudioSource source);

/* Makes the source a new one: what was heard of it so far rings out, but no longer counts. Reset a
 * pooled source before you move it away: the tail of its last sound is otherwise cut off, and a
 * shot may come from where the last one was. It is then silent until the scene's next update, so
 * write the new sound after that.
 *
 * After a respawn there is nothing to call. A reset would keep the old hall ringing. */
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
    /* At least 0; by default a point, which is silent as soon as it lies a millimetre behind a
     * surface. So footsteps and impacts need 5 to 10 cm, and a sound inside a closed mesh needs a
     * radius that encloses the mesh. */
    qevAudioSourceProperty_Radius = 2,
    qevAudioSourceProperty_Diameter = 3,
    /* 5 and 9 are kept for the application and have no effect. */
    qevAudioSourceProperty_SoundPower = 6, /* dB above 10^-12 W; by default 65 */
    /* Sound begins to fade at the first distance, by default 0, and is gone at the second, which is
     * never below the first and by default without limit. */
    qevAudioSourceProperty_RangeMin = 7,
    qevAudioSourceProperty_RangeMax = 8,
    qevAudioSourceProperty_IndirectProbability = 10, /* that a path is joined to it, 0 to 1 */
    /* At least 0. It scales reflected sound, and direct sound only if that comes from a shape.
     * Above 1 it raises reflected sound by less: 10 by 8 to 16 dB instead of 20. */
    qevAudioSourceProperty_Gain = 11,
    /* Seconds; by default 10. Of sources that share a pair, the longest counts. */
    qevAudioSourceProperty_MaxIRLength = 12
};

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetPropertyf(qevAudioSource source, uint32_t property,
                                                         float value);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetPropertyf(qevAudioSource source, uint32_t property,
                                                         float* value);

/* Distance attenuation: how sound falls with the distance x beyond the range's minimum, in
 * metres. */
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

/* The directional transfer function (DTF): the source's directivity. It must outlive the source, or
 * be taken away with null. Its magnitudes weight energy and are not squared, so 0.1 is heard as -10
 * dB. Below 0 they count as 0. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetDTF(qevAudioSource source, qevAudioHRTF dtf);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetDTF(qevAudioSource source, qevAudioHRTF* dtf);

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetFlag(qevAudioSource source, uint32_t flag,
                                                    bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_SourceSetFlags(qevAudioSource source, uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetFlags(qevAudioSource source, uint32_t* flags);

QEV_AUDIO_API qevAudioResult qevAudio_SourceSetUserData(qevAudioSource source, void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetUserData(qevAudioSource source, void** userData);

/* Gives the source its next block of sound, in place of the last: what the listener hasn't read by
 * then is lost. So gather network packets into blocks as long as your reads. The source keeps the
 * mean of the channels. A block with a sample that isn't finite counts as silence. Blocks of up to
 * 1024 frames allocate nothing.
 *
 * With the defaults a listener hears 1.02 / sqrt(1 + d^2) of it, d being the distance in metres.
 * With the flag PropagationDelay it arrives after its travel time, up to 0.2 s. That is 69 m, and
 * beyond there is no Doppler shift. Without DirectPaths parametric reverberation doesn't wait for
 * that. The delay follows motion faster than 1.7 m/s only if the velocities of source and listener
 * are set. After a jump that brings the two more than 17 m nearer it is right at once; after one
 * that takes them apart, that can take half a minute. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceWrite(qevAudioSource source,
                                                  const qevAudioBuffer* input);
QEV_AUDIO_API qevAudioResult qevAudio_SourceWriteInterleaved(qevAudioSource source,
                                                             size_t channelCount, size_t frameCount,
                                                             const float* samples);

/* The same, and overwrites the output with what the listener hears of this source alone. Needs the
 * flag OwnOutput. The listener must be binaural or ambisonic: such a source is always rendered by
 * convolution, and no impulse responses are built for loudspeakers. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceReadWrite(qevAudioSource source,
                                                      qevAudioListener listener,
                                                      const qevAudioBuffer* input,
                                                      qevAudioBuffer* output);
QEV_AUDIO_API qevAudioResult qevAudio_SourceReadWriteInterleaved(
    qevAudioSource source, qevAudioListener listener, size_t inputChannelCount,
    size_t outputChannelCount, size_t frameCount, const float* input, float* output);

/* The sound that goes straight from a source to a listener, through the air and whatever surfaces
 * lie between them. The caller supplies the arrays. */
typedef struct qevAudioSourceDirectIR {
    /* One for each frequency band: the factor on the source's signal, with its sound power, the
     * listener's level, distance, occlusion and both directivities. Distance always counts by
     * 1 / sqrt(1 + distance^2), whatever the source's attenuation and range. */
    float* gains;
    uint64_t gainCapacity;
    /* The direction that it comes from in spherical harmonics, those of an ambisonic listener's
     * channels: (direct order + 1)^2 rows with a value for each band. They are means over the
     * arriving energy, in the scene's frame, and 0 in a silent band. */
    float* coefficients;
    uint64_t coefficientCapacity;
    float delay;     /* seconds, of the shortest path, even if that is blocked */
    float delayRate; /* the Doppler shift: seconds by which the delay grows in a second */
    float distance;  /* metres, of the same path, from the listener's surface to the source's */
} qevAudioSourceDirectIR;
QEV_AUDIO_RECORD(qevAudioSourceDirectIR, 48, distance, 40);

/* Gives the direct sound, and so the occlusion, as the last update found it that traced this source
 * with this listener; zeros if none has. The source needs the flag SourceDirectIR, the listener and
 * the context each DirectPaths or DirectTracing. An array that is too small gives
 * qevAudioError_Unknown, and nothing is written. */
QEV_AUDIO_API qevAudioResult qevAudio_SourceGetDirectIR(qevAudioSource source,
                                                        qevAudioListener listener,
                                                        qevAudioSourceDirectIR* directIR);

/* ------------------------------------------------------------------------------------------------
 * Listeners
 *
 * A listener hears a scene binaurally, on loudspeakers or as ambisonics. Functions of the same name
 * do the same as for sources.
 */

enum {
    qevAudioListenerFlag_Enabled = 0x1,
    qevAudioListenerFlag_Shape = 0x2,
    qevAudioListenerFlag_DirectPaths = 0x4,
    qevAudioListenerFlag_IndirectPaths = 0x8,
    qevAudioListenerFlag_Reserved = 0x10, /* stored and read back, but changes nothing */
    qevAudioListenerFlag_Directivity = 0x20,
    qevAudioListenerFlag_DirectTracing = 0x40 /* direct paths even without DirectPaths */
};

/* Writes the defaults: binaural, and all flags below 0x40. */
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
    /* By default 0.1. A listener hears through a wall that is nearer than this. */
    qevAudioListenerProperty_Radius = 2,
    qevAudioListenerProperty_Diameter = 3,
    /* 5 and 7 are kept for the application and have no effect. */
    /* dB; by default 40. It also says how faint a sound may be and still be heard: impulse
     * responses end there. For longer tails raise it, and lower qevAudioContextProperty_GainScale
     * as much. */
    qevAudioListenerProperty_Level = 6,
    qevAudioListenerProperty_RayFactor = 8, /* scales the number of its rays */
    /* Scales reflected sound, and direct sound only if the listener has a shape;
     * qevAudioContextProperty_GainScale scales everything. */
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

/* The HRTF that a binaural listener hears through; null stands for the built-in one. It must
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

/* Adds the next block of what the listener hears to the output. Updates may come at their own pace,
 * also from another thread. A read allocates nothing, and at a sample rate of 0 adds nothing.
 *
 * A binaural listener hears in its first two channels. At 48 kHz it hears 256 frames later than one
 * with loudspeakers, and so does an ambisonic one once the context has had the flag PartitionedIR.
 *
 * An ambisonic listener hears the field in the scene's axes, however it is turned. Its channels are
 * orthonormal spherical harmonics in ACN order, with z as the polar axis: sound from the direction
 * (x, y, z) has the factors 0.2821, -0.4886 y, 0.4886 z and -0.4886 x in the first four, c0 to c3.
 * With -z ahead and +y up, W = 3.545 c0, Y = 2.047 c3, Z = -2.047 c1 and X = -2.047 c2 are ambiX.
 *
 * A listener that isn't read keeps what rings: a camera that comes back after 5 s plays the tail
 * from before. Move one listener between cameras, or read the idle one too.
 *
 * A listener is heard in one scene at a time: the one that was updated last with it. Disabled or
 * taken out, it goes on hearing its sources as that update left them. */
QEV_AUDIO_API qevAudioResult qevAudio_ListenerRead(qevAudioListener listener,
                                                   qevAudioBuffer* output);
QEV_AUDIO_API qevAudioResult qevAudio_ListenerReadInterleaved(qevAudioListener listener,
                                                              size_t channelCount,
                                                              size_t frameCount, float* samples);

/* ------------------------------------------------------------------------------------------------
 * Objects
 *
 * An object places a geometry in a scene, and may move. Functions of the same name do the same as
 * for sources.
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

/* ------------------------------------------------------------------------------------------------
 * Geometries
 *
 * A geometry is a mesh or a sphere. It has no place of its own: objects carry it into a scene, and
 * it gives sources and listeners their shape. A change is heard from the next update on.
 *
 * Any thread may upload, read or write a mesh, also while updates run; not the audio thread, since
 * these take time and memory. Whatever is refused leaves the mesh as it was.
 */

enum { qevAudioGeometryType_Mesh = 0, qevAudioGeometryType_Sphere = 1 };

/* A new geometry has both. */
enum {
    qevAudioGeometryFlag_Enabled = 0x1,
    /* Its surfaces are sheets, with no inside to travel through. Cleared, the two sides of a wall
     * share its transmission, but a room with such walls can ring 15 dB too loudly. Leave it set,
     * and give each side the square root of the wall's transmission. */
    qevAudioGeometryFlag_Thin = 0x2
};

/* A new mesh is empty. A new sphere lies at the origin, with a radius of 0.5. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateGeometry(qevAudioPropagationContext context,
                                                     uint32_t type, qevAudioGeometry* geometry);
/* Take it away from whatever carries it first. Running updates may finish with it. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroyGeometry(qevAudioGeometry geometry);

QEV_AUDIO_API qevAudioResult qevAudio_GeometrySetFlag(qevAudioGeometry geometry, uint32_t flag,
                                                      bool enable);
QEV_AUDIO_API qevAudioResult qevAudio_GeometrySetFlags(qevAudioGeometry geometry, uint32_t flags);
QEV_AUDIO_API qevAudioResult qevAudio_GeometryGetFlags(qevAudioGeometry geometry, uint32_t* flags);

QEV_AUDIO_API qevAudioResult qevAudio_GeometrySetUserData(qevAudioGeometry geometry,
                                                          void* userData);
QEV_AUDIO_API qevAudioResult qevAudio_GeometryGetUserData(qevAudioGeometry geometry,
                                                          void** userData);

/* The centre and the radius, all finite. Spheres have the default material. */
QEV_AUDIO_API qevAudioResult qevAudio_GeometryUploadSphere(qevAudioGeometry geometry, float x,
                                                           float y, float z, float radius);

/* Meshes */

/* Integer coordinates count as they are, without scaling. Indices are integers; those of 64 bits
 * keep their low half. */
typedef uint32_t qevAudioScalarType;
enum {
    qevAudioScalarType_Int8 = 0,
    qevAudioScalarType_UInt8 = 1,
    qevAudioScalarType_Int16 = 2,
    qevAudioScalarType_UInt16 = 3,
    qevAudioScalarType_Int32 = 4,
    qevAudioScalarType_UInt32 = 5,
    qevAudioScalarType_Int64 = 6,
    qevAudioScalarType_UInt64 = 7,
    qevAudioScalarType_Float16 = 8,
    qevAudioScalarType_Float32 = 9,
    qevAudioScalarType_Float64 = 10
};

/* A group of any other type has no faces. */
typedef uint32_t qevAudioFaceType;
enum {
    qevAudioFaceType_Triangles = 0,
    qevAudioFaceType_Quads = 1 /* a, b, c, d becomes the triangles a, b, c and c, d, a */
};

#pragma pack(push, 4)

/* Faces of one material, whose indices follow each other. */
typedef struct qevAudioMeshGroup {
    uint64_t indexOffset; /* of the first index, counted in indices */
    uint64_t faceCount;
    qevAudioFaceType faceType;
    /* It must last until the upload returns. Null, or one of another context, stands for the
     * default material. */
    qevAudioMaterial material;
} qevAudioMeshGroup;

/* Vertices and indices may lie at any address. */
typedef struct qevAudioMesh {
    const void* vertexData;
    uint64_t vertexByteOffset; /* of the first vertex */
    uint64_t vertexCount;
    uint64_t vertexStride;         /* bytes from one vertex to the next; 0 if there is no gap */
    qevAudioScalarType vertexType; /* of x, y and z */
    const void* indexData;
    uint64_t indexByteOffset; /* of index 0 */
    uint64_t indexCount;      /* not read: the groups say which indices there are */
    qevAudioScalarType indexType;
    const qevAudioMeshGroup* groups;
    uint64_t groupCount;
} qevAudioMesh;

#pragma pack(pop)

QEV_AUDIO_RECORD(qevAudioMeshGroup, 28, material, 20);
QEV_AUDIO_RECORD(qevAudioMesh, 80, groupCount, 72);

/* Welds vertices that lie within 1 mm (or `maxError`, if that is less) of each other, and removes
 * the detail that sound doesn't need. The borders between materials stay. Surfaces move a little,
 * which can open a sealed building where they only touched. It also silences many footsteps on
 * hilly ground, unless they have a radius of at least `maxError`. */
enum { qevAudioMeshSimplificationFlag_Simplify = 0x1 };

typedef struct qevAudioMeshSimplificationParameters {
    uint32_t flags;
    float unitScale; /* metres in a unit of the mesh; 0 counts as 1 */
    /* In metres: about how far the surface may move. It is no hard bound; at a few places the
     * distance may be several times as large. */
    float maxError;
    uint64_t threadCount; /* the most threads for a large mesh; 0 for one on each processor */
} qevAudioMeshSimplificationParameters;
QEV_AUDIO_RECORD(qevAudioMeshSimplificationParameters, 24, threadCount, 16);

/* Writes the defaults: no flags, units of 1 m, an error of 0.1 m, and all processors. */
QEV_AUDIO_API qevAudioResult qevAudio_GeometryInitializeMeshSimplificationParameters(
    qevAudioMeshSimplificationParameters* parameters);

/* Replaces the mesh's content with a copy of this. `parameters` may be null. Triangles with a
 * corner that isn't finite are dropped. An upload of nothing empties the mesh; its arrays may be
 * null.
 *
 * qevAudioError_OperationFailed for a missing array, an unknown scalar type, an index that names no
 * vertex, 2^28 vertices or more, and more than 89,478,485 triangles. */
QEV_AUDIO_API qevAudioResult
qevAudio_GeometryUploadMesh(qevAudioGeometry geometry, const qevAudioMesh* mesh,
                            const qevAudioMeshSimplificationParameters* parameters);
/* The same, with the record's fields as arguments. */
QEV_AUDIO_API qevAudioResult qevAudio_GeometryUploadMeshArrays(
    qevAudioGeometry geometry, const void* vertexData, uint64_t vertexByteOffset,
    uint64_t vertexCount, uint64_t vertexStride, qevAudioScalarType vertexType,
    const void* indexData, uint64_t indexByteOffset, uint64_t indexCount,
    qevAudioScalarType indexType, const qevAudioMeshGroup* groups, uint64_t groupCount,
    const qevAudioMeshSimplificationParameters* parameters);

/* Save a mesh as the engine has it, simplified and with its materials as they were at the upload,
 * and load it again. A mesh that was read has materials of its own. Reading ends at the file's last
 * byte, so other data may follow.
 *
 * qevAudioError_InvalidParam if the file can't be opened; qevAudioError_OperationFailed if it is
 * damaged or couldn't be written whole. What was written until then stays. */
QEV_AUDIO_API qevAudioResult qevAudio_GeometryWriteMeshData(qevAudioGeometry geometry,
                                                            const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_GeometryReadMeshData(qevAudioGeometry geometry,
                                                           const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_GeometryWriteMeshFile(qevAudioGeometry geometry,
                                                            const char* path);
QEV_AUDIO_API qevAudioResult qevAudio_GeometryReadMeshFile(qevAudioGeometry geometry,
                                                           const char* path);
/* The triangles as Wavefront OBJ text, to look at what rays meet. */
QEV_AUDIO_API qevAudioResult qevAudio_GeometryWriteMeshFileObj(qevAudioGeometry geometry,
                                                               const char* path);

/* ------------------------------------------------------------------------------------------------
 * Materials
 *
 * Each property is a curve over frequency: straight lines between its points, level beyond them.
 * The engine takes its mean in each band, limited to 0..1. Where reflection and transmission would
 * add up to more than 1, both are scaled down. An edit is heard from the next update on.
 */

enum {
    /* Parts of the energy that meets a surface, 0 to 1. */
    qevAudioMaterialProperty_Absorption = 0,
    /* A wall that is a closed box applies it twice: give its sides the square root, and at least as
     * much absorption. */
    qevAudioMaterialProperty_Transmission = 1,
    /* The diffuse part of what is reflected. It is kept, but has no effect: all reflection is
     * diffuse. */
    qevAudioMaterialProperty_Scattering = 2
};

/* It has the defaults: absorption 0.1, transmission 0 and scattering 0.5, each as one point at
 * 1000 Hz. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateMaterial(qevAudioPropagationContext context,
                                                     qevAudioMaterial* material);
/* Meshes that name it keep a copy of it as it is now, which is also what they save. Don't destroy
 * it during an upload that names it, or while your own ray functions may return it. With several
 * scenes, this counts as an edit: see qevAudio_SceneUpdate. */
QEV_AUDIO_API qevAudioResult qevAudio_DestroyMaterial(qevAudioMaterial material);

/* Adds a point, or replaces the one at this frequency in Hz. Both numbers are finite. */
QEV_AUDIO_API qevAudioResult qevAudio_MaterialSetFrequency(qevAudioMaterial material,
                                                           uint32_t property, float frequency,
                                                           float value);
/* The value at a frequency in Hz. */
QEV_AUDIO_API qevAudioResult qevAudio_MaterialGetFrequency(qevAudioMaterial material,
                                                           uint32_t property, float frequency,
                                                           float* value);
/* Removes all points, the default one too. Without any the property sounds like the default. */
QEV_AUDIO_API qevAudioResult qevAudio_MaterialReset(qevAudioMaterial material, uint32_t property);

/* The points as they were given, ascending in frequency. */
QEV_AUDIO_API qevAudioResult qevAudio_MaterialGetFrequencyCount(qevAudioMaterial material,
                                                                uint32_t property, size_t* count);
QEV_AUDIO_API qevAudioResult qevAudio_MaterialGetFrequencyData(qevAudioMaterial material,
                                                               uint32_t property, size_t index,
                                                               float* frequency, float* value);

/* ------------------------------------------------------------------------------------------------
 * HRTFs
 *
 * A set of filters by direction: the HRTF of a listener, or the directivity (DTF) of a source or a
 * listener. It belongs to no context, and must outlive the listeners and sources that have it.
 * Numbered sounds have data sets of their own: see qevAudio_LoadHRTFDataSet.
 *
 * The engine doesn't read SOFA files. tools/DefaultHRTF turns one into a file for
 * qevAudio_HRTFReadFile: see "Your own HRTF" in the README.
 */

/* A new one is empty. `context` only has to be there. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateHRTF(qevAudioPropagationContext context,
                                                 qevAudioHRTF* hrtf);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyHRTF(qevAudioHRTF hrtf);

/* Write and read the engine's HRTF file. Don't read into a set during a call that updates a scene
 * with it.
 *
 * qevAudioError_InvalidParam if the file can't be opened; qevAudioError_Unknown if it is damaged,
 * which leaves the set as it was, or couldn't be written whole. */
QEV_AUDIO_API qevAudioResult qevAudio_HRTFWriteData(qevAudioHRTF hrtf,
                                                    const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_HRTFReadData(qevAudioHRTF hrtf,
                                                   const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_HRTFWriteFile(qevAudioHRTF hrtf, const char* path);
QEV_AUDIO_API qevAudioResult qevAudio_HRTFReadFile(qevAudioHRTF hrtf, const char* path);
/* The older file without a header. */
QEV_AUDIO_API qevAudioResult qevAudio_HRTFReadFileDat(qevAudioHRTF hrtf, const char* path);

/* ------------------------------------------------------------------------------------------------
 * The geometry of numbered sounds
 *
 * Give a context the walls of your world: they occlude its sounds, and form the rooms in which
 * these reverberate. With the default reflection model, a context traces while it has any geometry.
 * When the first comes or the last goes, what rings in the room is cut off with a click. The
 * dynamic box finds its walls there, too. examples/walls.c shows all that it takes.
 *
 * Geometry is in application units and in the axes of sounds, -z ahead. Unity has +z ahead:
 * examples/unity/HalvetGeometry.cs uploads its meshes as they are, and mirrors their transforms.
 *
 * Occlusion is one gain for all frequencies. It works whatever the features are, but not in the two
 * boxes of qevAudio_SetReflectionModel. There is no diffraction, so a wall without transmission
 * cuts the direct sound wholly. So does the model around a radio, unless the sound has a radius:
 * see qevAudio_SetAudioSourceRadius.
 *
 * The traced room plays whole, reflections and reverberation, while early reflections or either
 * reverberation is on. It is about as loud as the feedback network of a like box, and 15 to 20 dB
 * below its convolution; qevAudio_SetSharedReverbWetLevel raises it. Sounds that begin in about one
 * direction share it, unless one is three times as far away as the other. In a damped hall it is
 * then too loud for the farther one: by 4 dB, and by up to 7 dB as you walk up to the nearer one.
 *
 * While a context traces, the audio thread runs the first half of each update of its scene, and
 * allocates when a sound starts. A thread of low priority traces all the time. If you render faster
 * than real time, wait for it with qevAudio_UpdateRoomModelBlockingNonRealTime.
 *
 * A sound that starts is occluded from its first block. If more than five start in one block, and
 * each is placed just before it is rendered, as in a mixer, the room misses the first block of the
 * others.
 *
 * A sound that starts on its own, away from those that play, gets its room 40 to 100 ms late, since
 * that has to be traced first. One that is placed in every block, also while it is silent, and
 * isn't reset, has its room at once.
 *
 * All of this works before the context is initialised. One thread at a time uses a geometry. The
 * geometries and materials that are left end with their context.
 */

typedef struct qevAudioAudioGeometry qevAudioAudioGeometry;

/* An empty mesh at the origin. Each costs the audio thread time in every block, also while nothing
 * moves: 1000 take about 0.2 ms, and 5000 about 1 ms, or up to 4 ms in a block in which several
 * sounds start. Merge what stands still. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateAudioGeometry(qevAudioContext_* context,
                                                          qevAudioAudioGeometry** geometry);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyAudioGeometry(qevAudioAudioGeometry* geometry);

/* As qevAudio_GeometryUploadMesh and qevAudio_GeometryUploadMeshArrays, without simplification.
 * Sound plays on meanwhile, with the old mesh until the new one is ready. A mesh that is refused
 * fails without a log line. */
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryUploadMesh(qevAudioAudioGeometry* geometry,
                                                              const qevAudioMesh* mesh);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryUploadMeshArrays(
    qevAudioAudioGeometry* geometry, const void* vertexData, uint64_t vertexByteOffset,
    uint64_t vertexCount, uint64_t vertexStride, qevAudioScalarType vertexType,
    const void* indexData, uint64_t indexByteOffset, uint64_t indexCount,
    qevAudioScalarType indexType, const qevAudioMeshGroup* groups, uint64_t groupCount);

/* As qevAudioVectorProperty_Transform: three axes and the position, in four numbers each. One that
 * isn't finite fails without a log line.
 *
 * When one geometry moves, the tree over all of them is rebuilt on the audio thread: 0.3 ms for
 * 1000, and 2 to 3 ms for 5000. Merge what stands still. */
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometrySetTransform(qevAudioAudioGeometry* geometry,
                                                                const float transform[16]);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryGetTransform(qevAudioAudioGeometry* geometry,
                                                                float transform[16]);

/* As qevAudio_GeometryWriteMeshData and its kin, whose failures come without a log line. Sound
 * doesn't wait for these either. */
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryWriteMeshData(
    qevAudioAudioGeometry* geometry, const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryReadMeshData(
    qevAudioAudioGeometry* geometry, const qevAudioSerializer* serializer);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryWriteMeshFile(qevAudioAudioGeometry* geometry,
                                                                 const char* path);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryReadMeshFile(qevAudioAudioGeometry* geometry,
                                                                const char* path);
QEV_AUDIO_API qevAudioResult qevAudio_AudioGeometryWriteMeshFileObj(qevAudioAudioGeometry* geometry,
                                                                    const char* path);

/* Materials for the groups of these meshes; see "Materials" above. Meshes keep a copy of one that
 * is destroyed, so it may go at any time but during an upload that names it. */
QEV_AUDIO_API qevAudioResult qevAudio_CreateAudioMaterial(qevAudioContext_* context,
                                                          qevAudioMaterial* material);
QEV_AUDIO_API qevAudioResult qevAudio_DestroyAudioMaterial(qevAudioMaterial material);

/* By qevAudioMaterialProperty_*; another property fails without a log line. Frequencies go from 0
 * to 24000 Hz, values from 0 to 1. A new material has a point at 1000 Hz: replace it, or reset the
 * property first. */
QEV_AUDIO_API qevAudioResult qevAudio_AudioMaterialSetFrequency(qevAudioMaterial material,
                                                                uint32_t property, float frequency,
                                                                float value);
QEV_AUDIO_API qevAudioResult qevAudio_AudioMaterialGetFrequency(qevAudioMaterial material,
                                                                uint32_t property, float frequency,
                                                                float* value);
QEV_AUDIO_API qevAudioResult qevAudio_AudioMaterialReset(qevAudioMaterial material,
                                                         uint32_t property);

#ifdef __cplusplus
}
#endif

#endif
