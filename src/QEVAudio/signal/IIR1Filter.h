#pragma once

namespace QevHQ::Dsp {

enum class FilterMode : int {
    Off,
    LowPass,  ///< Gain 1 at 0 Hz.
    HighPass, ///< Gain 1 at half the rate.
    AllPass,
};

/// A filter of the first order with one control, the amount from 0 to 1.
class IIR1Filter {
public:
    IIR1Filter() = default;
    IIR1Filter(FilterMode mode, float amount);

    /// in and out may be the same.
    void processBuffer(const float* in, float* out, int n);

private:
    float b0_ = 1.0f;
    float b1_ = 0.0f;
    float a1_ = 0.0f;
    float previousIn_ = 0.0f;
    float previousOut_ = 0.0f;
};

} // namespace QevHQ::Dsp
