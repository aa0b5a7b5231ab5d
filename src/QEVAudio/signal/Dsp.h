#pragma once

/// The loops over blocks of samples that the voice renderer shares.
///
/// Inputs stand before outputs; n counts samples, or frames of interleaved signals. Any alignment
/// will do. An output may be one of the inputs where the layout stays the same, but may not
/// overlap it partly.
///
/// A ramp is linear: sample i gets gain + i × step. With step = (end − start) ÷ n the block after
/// this one starts with the end gain.
namespace QevHQ::Dsp {

// Gains

/// out = gain × in
void ampMono(const float* in, float* out, int n, float gain);
void rampMono(const float* in, float* out, int n, float gain, float step);

/// out += gain × in. Gain 0 leaves the output alone whatever the input holds, NaN too.
void mixMono(const float* in, float* out, int n, float gain);
void mixRampMono(const float* in, float* out, int n, float gain, float step);

/// out += in
void accumulateSignals(const float* in, float* out, int n);

/// out = gainA × a + gainB × b
void blendMono(const float* a, const float* b, float* out, int n, float gainA, float gainB);

/// out = (1 − way) × from + way × to, where the way is a ramp.
void crossFadeMono(const float* from, const float* to, float* out, int n, float way, float step);

/// Whether there is neither NaN nor infinity.
bool isFinite(const float* in, int n);

/// The largest absolute value, 0 for no samples.
float getPeakLevelMono(const float* in, int n);

// Layouts

void interleave2x32(const float* a, const float* b, float* out, int n);
void deinterleave2x32(const float* in, float* a, float* b, int n);
void interleave4x32(const float* a, const float* b, const float* c, const float* d, float* out,
                    int n);
void deinterleave4x32(const float* in, float* a, float* b, float* c, float* d, int n);

/// These two add to their outputs.
void mixInterleave2xf32(const float* a, const float* b, float* out, int n);
void mixDeinterleave4xf32(const float* in, float* a, float* b, float* c, float* d, int n);

// First-order ambisonics: four interleaved channels, at addresses that are multiples of 16 bytes

/// Adds a mono signal with one gain for each channel.
void monoToAmbisonicMixInterleaved(const float* in, float* out, int n, const float gains[4]);
/// The gains ramp from one set to the other within the n frames.
void monoToAmbisonicMixFadeInterleaved(const float* in, float* out, int n, const float from[4],
                                       const float to[4]);

/// out = a × b, row-major; out is neither of them.
void matrixMultiply4x4(const float a[16], const float b[16], float out[16]);

} // namespace QevHQ::Dsp
