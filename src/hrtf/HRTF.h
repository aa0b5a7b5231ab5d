#pragma once

#include <cmath>

#include "hrtf/DirectionHull.h"
#include "math/FFTReal.h"
#include "math/MatrixN.h"
#include "platform/PODArray.h"
#include "qevAudio.h"

namespace qeva {

/// A head-related transfer function (HRTF): the set of filters through which two ears hear, or any
/// other directivity.
///
/// A set has one or more shells, spheres of measurement around the head. A shell has one filter for
/// each channel (ear) and each sample: a measured direction, or a spherical harmonic. All filters
/// of a set have the same length, sample rate and domain.
///
/// Sets are prepared outside the audio path: conversions allocate. Interpolation allocates nothing
/// once its scratch has grown. Any number of threads may read a set at once, each with scratch of
/// its own.
class HRTF {
public:
    enum class Representation : uint32_t {
        Sampled,            ///< sample s belongs to direction s
        SphericalHarmonics, ///< sample s is the coefficient of harmonic s
    };

    /// What a filter holds. N is `fftSize()`, H is N / 2. Spectra are those of unscaled transforms.
    enum class Domain : uint32_t {
        Time,         ///< `length()` taps
        Spectrum,     ///< Re 0, Re H, then Re k, Im k for k = 1 … H − 1
        Magnitude,    ///< of bins 0 to H; the filter's delay stands beside it
        LogMagnitude, ///< the common logarithm of that, in bels; delays too
        Polar,        ///< as Spectrum, but magnitude and phase; for 0 and H the magnitude alone
    };

    /// Given to spectra that are rebuilt from magnitudes.
    enum class Phase : uint32_t {
        Minimum,
        Linear, ///< the peak stands at tap H
    };

    /// How a sampled shell is read between its directions.
    enum class Interpolation : uint32_t {
        Nearest, ///< of the three directions around
        Blend,   ///< of these three
    };

    enum class Equalization : uint32_t {
        DiffuseField,  ///< makes the mean over all directions flat
        Frontal,       ///< the same, but what comes from the front counts most
        ZeroFrequency, ///< takes the lowest bin away
        Level,         ///< makes the mean 1 and leaves its shape
    };

    /// The common logarithm of the loudest magnitude that a filter may have: 120 dB.
    static constexpr float maxLogarithm = 6.0f;

    using Direction = math::Vector<float, 3>;
    using Rows = PODArray<float, 2, size_t, AlignedAllocator<16>>;

    struct Shell {
        float* filter(size_t channel, size_t sample) {
            return filters.row(channel) + sample * stride;
        }
        const float* filter(size_t channel, size_t sample) const {
            return filters.row(channel) + sample * stride;
        }
        /// The highest order that has no more harmonics than there are samples, of which there is
        /// at least one.
        size_t order() const { return size_t(std::sqrt(sampleCount)) - 1; }

        Rows filters; ///< for each channel a row of sampleCount × stride floats
        Rows delays;  ///< [channel][sample] in samples of audio; only where the domain has delays
        ArrayList<Direction> directions; ///< of any length; only in sampled sets
        size_t sampleCount = 0;
        size_t stride = 0;   ///< floats from one filter to the next
        float radius = 0.0f; ///< metres
        DirectionHull hull;  ///< of `directions`
    };

    /// Scratch for one thread at a time.
    struct ThreadLocalData {
        ThreadLocalData() = default;
        /// Scratch isn't worth copying: a copy starts empty.
        ThreadLocalData(const ThreadLocalData&) {}
        ThreadLocalData& operator=(const ThreadLocalData&) { return *this; }

        Rows interpolationBuffer; ///< one filter for each channel
        Rows transformBuffer;     ///< one row
        math::FFTRealBase<float>::Setup realFFT;
    };

    /// How a sampled set is fitted to spherical harmonics.
    struct SHConversion {
        enum class Method : uint32_t {
            LeastSquares,
            MonteCarlo,  ///< stops at the order that no longer improves the fit; up to order 9,
                         ///< and fails where the measured directions leave gaps
            TimeAligned, ///< least squares after the delays above a band are taken out
        };

        Method method = Method::TimeAligned;
        Interpolation interpolation = Interpolation::Blend; ///< for MonteCarlo
        size_t order = 9;
        float lowFrequency = 1000.0f; ///< Hz; the band in which TimeAligned crosses over
        float highFrequency = 6000.0f;
    };

    struct Comparison {
        enum class Metric : uint32_t { Linear, Decibels };

        Metric metric = Metric::Linear;
        Interpolation interpolation = Interpolation::Blend;
        size_t firstChannel = 0; ///< both ends are compared
        size_t lastChannel = SIZE_MAX;
        float lowFrequency = 0.0f; ///< Hz
        float highFrequency = 20000.0f;
        Direction direction = {}; ///< with its distance; 0 for all measured directions
    };

    struct ComparisonResult {
        float minimum; ///< of this set over the other one; squared with its sign when linear
        float maximum;
        float average; ///< root mean square when linear, else the mean of the distances
    };

    // --- The set itself ---

    /// Empty, at 44100 Hz.
    HRTF() { renewSerialNumber(); }
    HRTF(size_t channelCount, size_t length, float sampleRate, Representation, Domain);
    HRTF(const HRTF&);
    HRTF& operator=(const HRTF&);
    /// Takes the shells over and leaves the other set without any.
    HRTF& operator=(HRTF&&);
    ~HRTF();

    size_t channelCount() const { return channelCount_; }
    size_t length() const { return length_; } ///< in taps
    size_t fftSize() const { return fftSize_; }
    size_t stride() const { return stride_; }
    float sampleRate() const { return sampleRate_; }
    Representation representation() const { return representation_; }
    Domain domain() const { return domain_; }

    /// What a filter holds at the start of its stride.
    size_t valuesPerFilter() const { return valuesPerFilter(domain_); }
    /// The same, if the set were in another domain.
    size_t valuesPerFilter(Domain) const;
    static bool hasDelays(Domain domain) {
        return domain == Domain::Magnitude || domain == Domain::LogMagnitude;
    }
    bool hasDelays() const { return hasDelays(domain_); }

    /// Another number after each change, and never one that any other set had: caches tell by it
    /// whether they still know this set.
    uint64_t serialNumber() const { return serialNumber_; }

    /// Each deletes all shells.
    void reset(size_t channelCount, size_t length, float sampleRate, Representation, Domain);
    void setChannelCount(size_t);
    void setLength(size_t);
    void setRepresentation(Representation);
    void setDomain(Domain);
    void clearShells();
    /// Keeps the shells as they are.
    void setSampleRate(float);

    /// Sorted by radius; of equal ones the older comes first.
    size_t shellCount() const { return shells_.size(); }
    const Shell& shell(size_t index) const { return *shells_[index]; }
    /// To write filters, delays or directions. Valid until the shell is deleted; ask again before
    /// writing into a set that has been used in between.
    Shell& editShell(size_t index);

    /// Returns the shell's index, which may push others up. What it holds is not initialised.
    size_t addShell(float radius, size_t sampleCount);
    /// Returns the shell's new index.
    size_t setShellRadius(size_t index, float radius);
    /// Keeps the samples that exist before and after.
    void setShellSampleCount(size_t index, size_t sampleCount);

    // --- Files: HRTFFile.cpp and HeaderlessHRTFFile.cpp ---

    /// A refused file leaves the set as it was. `path` may be null, which fails.
    static bool readInternalHRTF(const char* path, HRTF&);
    static bool readInternalHRTF(const qevAudioSerializer&, HRTF&);
    static bool readInternalHRTF(const unsigned char* data, size_t size, HRTF&);

    static bool writeInternalHRTF(const char* path, const HRTF&);
    static bool writeInternalHRTF(const qevAudioSerializer&, const HRTF&);
    /// A size of 0 measures: it becomes the size that the file needs.
    static bool writeInternalHRTF(unsigned char* buffer, size_t& size, const HRTF&);

    /// Reads the older files without a header of their own, and converts them as asked.
    static bool readHeaderlessHRTF(const char* path, HRTF&, Representation, Domain);
    static bool readHeaderlessHRTF(const qevAudioSerializer&, HRTF&, Representation, Domain);

    // --- Hearing a direction ---

    /// The floats that interpolation writes for each filter in a domain; 0 for none of these.
    size_t getOutputLength(Domain) const;

    /// The filters for a direction, whose length is the distance: one output for each channel, with
    /// room for `getOutputLength` floats, which is also the result. 0 for failure.
    ///
    /// `delays` has one float for each channel or is null; it is written only when `hasDelays()`.
    /// Without scratch the set's own is used.
    size_t interpolate(Domain, Phase, Interpolation, const Direction&, float* const* outputs,
                       float* delays, ThreadLocalData* scratch) const;
    /// The same for any weights of the harmonics of orders 0 to `order`; only for sets in spherical
    /// harmonics. Needs `delays` when either domain has them.
    size_t interpolateSH(Domain, Phase, float distance, size_t order, const float* coefficients,
                         float* const* outputs, float* delays, ThreadLocalData* scratch) const;

    /// One shell's filters for a unit direction, in the set's own domain. A weight of 0 writes them
    /// to the rows, any other adds them times the weight.
    bool interpolateShell(const Shell&, float weight, Interpolation, const Direction&, Rows& rows,
                          float* delays, ThreadLocalData& scratch) const;
    void interpolateShellSH(const Shell&, float weight, size_t order, const float* coefficients,
                            Rows& rows, float* delays) const;

    // --- Conversions into another set ---

    /// Everything at once. On failure the output may be left empty or half filled.
    bool convertFormat(HRTF& output, size_t length, float sampleRate, Representation, Domain, Phase,
                       const SHConversion&, ThreadLocalData* scratch) const;

    bool convertDomainInternal(HRTF& output, Domain, Phase, ThreadLocalData& scratch) const;
    bool convertSampleRate(HRTF& output, size_t length, float sampleRate,
                           ThreadLocalData& scratch) const;
    /// Only from and to time taps. Filters start `lead` of their old taps later; short ones, less.
    bool convertSampleRateTimeDomain(HRTF& output, size_t length, float sampleRate,
                                     size_t lead = 0) const;

    bool convertToSH(HRTF& output, const SHConversion&, ThreadLocalData& scratch) const;
    /// The methods of `convertToSH`. The output has its format already, and no shells.
    bool convertToSHNaiveLeastSquares(HRTF& output, const SHConversion&) const;
    bool convertToSHNaiveMonteCarlo(HRTF& output, const SHConversion&,
                                    ThreadLocalData& scratch) const;
    bool convertToSHTimeAligned(HRTF& output, const SHConversion&, ThreadLocalData& scratch) const;
    /// Samples a set in spherical harmonics at evenly spread directions: as many as harmonics of a
    /// shell's own order need, or of `minimumOrder` if that is higher.
    bool convertToSampled(HRTF& output, ThreadLocalData& scratch, size_t minimumOrder = 0) const;

    /// Turns the set with a head whose axes are the matrix's rows. False without shells, and for
    /// harmonics above order 19.
    bool rotate(HRTF& output, const math::MatrixN<float, 3, 3>& axes) const;

    // --- One filter ---

    /// From any domain to any other; delays are the caller's. `out` has room for `fftSize()`
    /// floats, or for the values alone if both are time taps or both magnitudes. It may be `in`.
    void convertFilter(Domain from, Domain to, Phase, const float* in, float* out,
                       ThreadLocalData& scratch) const;

    /// By whole samples only; what moves beyond the end is lost.
    static void delayTaps(float* taps, size_t length, float delay);

    void timeToFrequencyComplex(const float* time, float* spectrum, ThreadLocalData& scratch) const;
    /// Writes `fftSize()` taps.
    void frequencyComplexToTime(const float* spectrum, float* time, ThreadLocalData& scratch) const;
    /// From n / 2 + 1 magnitudes, or their logarithms, to a spectrum of n floats.
    template <bool Logarithms>
    void frequencyMagnitudeToComplex(const float* magnitudes, float* spectrum, size_t n, Phase,
                                     ThreadLocalData& scratch) const;
    /// `length()` taps to as many values; may work in place.
    void hilbertEnvelope(const float* time, float* envelope, ThreadLocalData& scratch) const;

    // --- Judging sets ---

    /// False without shells, and when the mean is asked of a set that has no filter between its
    /// directions.
    bool equalize(HRTF& output, Equalization) const;
    /// Multiplies bins 0 to H of every filter. False for time taps.
    bool applyEQCurve(const float* curve);

    /// False unless both sets have shells and agree in channels, length and sample rate. An
    /// unknown metric compares nothing, and leaves the average as it is.
    bool compareTo(const HRTF& other, const Comparison&, ComparisonResult&) const;

private:
    /// Takes the shell over and returns its index.
    size_t addShellInternal(Shell*);
    /// Adds a shell of the same samples; its filters and delays are not initialised.
    Shell& addShellLike(const Shell&);
    void renewSerialNumber();
    /// Whether conversions need a bearable amount of memory, or a bearable multiple of the set's.
    bool isAffordable() const;
    /// Whether a set from a file is affordable, and a sound survives all its numbers.
    bool isUsable() const;

    /// All of `convertFormat` that leaves the representation.
    bool convertSignals(HRTF& output, size_t length, float sampleRate, Domain, Phase,
                        ThreadLocalData& scratch) const;
    /// Cuts filters, or adds silence.
    void convertLength(HRTF& output, size_t length, ThreadLocalData& scratch) const;

    ArrayList<Shell*> shells_;
    size_t channelCount_ = 0;
    size_t length_ = 0;
    size_t stride_ = 0;
    size_t fftSize_ = 0;
    float sampleRate_ = 44100.0f;
    Representation representation_ = Representation::Sampled;
    Domain domain_ = Domain::Time;
    uint64_t serialNumber_;
    /// For callers that bring none.
    mutable ThreadLocalData threadLocalData_;
};

} // namespace qeva
