/*
 * Puts a C-style interface over the SpectrumAnalyzer class, whose objects the caller holds as
 * opaque handles. Creation hands out a new analyzer and destruction deletes it; in between, blocks
 * of interleaved samples go in and magnitudes are read out, either by channel or through a set of
 * ambisonic coefficients. Arguments are tested first, so a refused call leaves the analyzer and
 * the output as they were.
 */
#include "QEVAudio/ambisonics/SpectrumAnalyzer.h"

#include "api/sounds/SoundCall.h"

using QevHQ::SpectrumAnalyzer;

namespace {

// Trusts the handle's type and dereferences it at once, so callers test it for null first.
SpectrumAnalyzer& from(void* handle) { return *static_cast<SpectrumAnalyzer*>(handle); }

} // namespace

qevAudioResult qevAudio_CreateSpectrumAnalyzer(int32_t channels, int32_t fftSize, int32_t overlap,
                                               void** analyzer) {
    // The class itself judges the sizes, before anything is allocated.
    if (!analyzer || !SpectrumAnalyzer::accepts(channels, fftSize, overlap))
        return REFUSE("Invalid parameter");
    return build(__func__, [&] {
        *analyzer = new SpectrumAnalyzer(channels, fftSize, overlap);
        return qevAudioSuccess;
    });
}

qevAudioResult qevAudio_DestroySpectrumAnalyzer(void* analyzer) {
    if (!analyzer) return REFUSE("Invalid parameter");
    // The cast back to the real type is what lets the destructor run; a void pointer can't be
    // deleted. The caller's handle dangles afterwards.
    delete &from(analyzer);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ResetSpectrumAnalyzer(void* analyzer) {
    if (!analyzer) return REFUSE("Invalid parameter");
    from(analyzer).reset();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SpectrumAnalyzerProcessBufferInterleaved(void* analyzer, const float* input,
                                                                 int32_t frames, int32_t channels) {
    if (!analyzer || !input || frames < 1 || channels < 1) return REFUSE("Invalid parameter");
    from(analyzer).processBuffer(input, frames, channels);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SpectrumAnalyzerGetSpectrumInterleaved(void* analyzer, float* magnitudes) {
    if (!analyzer || !magnitudes) return REFUSE("Invalid parameter");
    from(analyzer).getSpectrumMultiChannel(magnitudes);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SpectrumAnalyzerCalculateAmbisonicCoefficients(void* analyzer,
                                                                       int32_t order,
                                                                       float* coefficients, float x,
                                                                       float y, float z) {
    // Order 0 is valid. The calculation is static, so the handle is tested but its state is
    // neither read nor changed.
    if (!analyzer || order < 0 || !coefficients) return REFUSE("Invalid parameter");
    SpectrumAnalyzer::calculateAmbisonicCoefficients({x, y, z}, order, coefficients);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SpectrumAnalyzerGetSpectrumAmbisonic(void* analyzer,
                                                             const float* coefficients,
                                                             float* magnitudes) {
    if (!analyzer || !coefficients || !magnitudes) return REFUSE("Invalid parameter");
    from(analyzer).getSpectrumAmbisonic(coefficients, magnitudes);
    return qevAudioSuccess;
}
