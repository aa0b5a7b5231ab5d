/*
 * Halvet: real-time spatial audio.
 *
 * Everything an application may call, in plain C.
 *
 * Contents
 *   Shared utilities   qevAudioShared_*   attenuation, clocks, random numbers, signals, memory
 */
#ifndef QEV_AUDIO_H
#define QEV_AUDIO_H

#include <stddef.h>
#include <stdint.h>

/* Marks what the module exports. */
#define QEV_AUDIO_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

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

#ifdef __cplusplus
}
#endif

#endif
