/*
 * Stores the shells of a filter set, keeps them in order and judges whether a set is fit for use.
 * `reset` fixes the format, from which `fftSize_` and `stride_` follow, and deletes the shells,
 * whose rows were laid out for the old one. The set owns its shells: `addShellInternal` sorts them
 * in by radius, `clearShells` destroys them. Changing the shells or the format renews the serial
 * number, by which caches notice it.
 */
#include "hrtf/HRTF.h"

#include <algorithm>
#include <atomic>
#include <bit>

namespace qeva {

HRTF::HRTF(size_t channelCount, size_t length, float sampleRate, Representation representation,
           Domain domain) {
    reset(channelCount, length, sampleRate, representation, domain);
}

HRTF::HRTF(const HRTF& other) { *this = other; }

HRTF& HRTF::operator=(const HRTF& other) {
    // Without this, `reset` would delete the very shells that are to be copied.
    if (this == &other) return *this;
    reset(other.channelCount_, other.length_, other.sampleRate_, other.representation_,
          other.domain_);
    shells_.resize(other.shellCount());
    // The other set is sorted by radius already, so its order can be taken over as it is.
    for (const Shell* shell : other.shells_) shells_.addNew(Allocator::create<Shell>(*shell));
    return *this;
}

HRTF& HRTF::operator=(HRTF&& other) {
    if (this == &other) return *this;
    reset(other.channelCount_, other.length_, other.sampleRate_, other.representation_,
          other.domain_);
    shells_ = std::move(other.shells_);
    // The other set keeps its format but has lost its shells, so caches must not take it for what
    // it was.
    other.renewSerialNumber();
    return *this;
}

HRTF::~HRTF() { clearShells(); }

size_t HRTF::valuesPerFilter(Domain domain) const {
    switch (domain) {
        case Domain::Time:
            return length_;
        case Domain::Spectrum:
        case Domain::Polar:
            return fftSize_;
        case Domain::Magnitude:
        case Domain::LogMagnitude:
            return fftSize_ / 2 + 1;
    }
    return 0;
}

size_t HRTF::getOutputLength(Domain domain) const {
    switch (domain) {
        case Domain::Time:
            return domain_ == Domain::Time ? length_ : fftSize_;
        case Domain::Spectrum:
        case Domain::Polar:
            return fftSize_;
        case Domain::Magnitude:
        case Domain::LogMagnitude:
            // From taps or spectra, `convertFilter` needs room for `fftSize_` floats, even if only
            // half of them and one are values.
            return hasDelays() ? fftSize_ / 2 + 1 : fftSize_;
    }
    return 0;
}

void HRTF::reset(size_t channelCount, size_t length, float sampleRate,
                 Representation representation, Domain domain) {
    clearShells();
    channelCount_ = channelCount;
    length_ = length;
    fftSize_ = std::bit_ceil(length);
    sampleRate_ = sampleRate;
    representation_ = representation;
    domain_ = domain;
    // Filters begin where vectors do. The length of a spectrum sees to that by itself.
    const bool spectra = domain == Domain::Spectrum || domain == Domain::Polar;
    // Rounded up to a multiple of 4 floats, which are 16 bytes. 200 taps make a transform of 256,
    // thus 129 magnitudes and a stride of 132. `valuesPerFilter()` reads the fields set above, so
    // this comes last.
    stride_ = spectra ? fftSize_ : (valuesPerFilter() + 3) & ~size_t(3);
}

void HRTF::setChannelCount(size_t channelCount) {
    reset(channelCount, length_, sampleRate_, representation_, domain_);
}

void HRTF::setLength(size_t length) {
    reset(channelCount_, length, sampleRate_, representation_, domain_);
}

void HRTF::setRepresentation(Representation representation) {
    reset(channelCount_, length_, sampleRate_, representation, domain_);
}

void HRTF::setDomain(Domain domain) {
    reset(channelCount_, length_, sampleRate_, representation_, domain);
}

void HRTF::setSampleRate(float sampleRate) {
    sampleRate_ = sampleRate;
    renewSerialNumber();
}

void HRTF::clearShells() {
    for (Shell* shell : shells_) Allocator::destroy(shell);
    shells_.clear();
    renewSerialNumber();
}

HRTF::Shell& HRTF::editShell(size_t index) {
    // The caller may write directions, and a hull built from the old ones would no longer fit.
    // Both steps happen before the writing, so whatever is cached between this call and the last
    // write goes stale unnoticed.
    shells_[index]->hull.discard();
    renewSerialNumber();
    return *shells_[index];
}

size_t HRTF::addShell(float radius, size_t sampleCount) {
    Shell* shell = Allocator::create<Shell>();
    shell->radius = radius;
    shell->stride = stride_;
    // The shell goes in first, because `setShellSampleCount` finds it by its index.
    const size_t index = addShellInternal(shell);
    setShellSampleCount(index, sampleCount);
    return index;
}

size_t HRTF::addShellInternal(Shell* shell) {
    shells_.addNew(shell);
    size_t index = shells_.size() - 1;
    // Larger shells move up by one until the place is found. With radii 0.5, 1 and 2, a new shell
    // of 1 moves only the 2 and gets index 2, behind the older 1.
    for (; index > 0 && shells_[index - 1]->radius > shell->radius; --index)
        shells_[index] = shells_[index - 1];
    shells_[index] = shell;
    renewSerialNumber();
    return index;
}

HRTF::Shell& HRTF::addShellLike(const Shell& other) {
    // The rows get this set's channels and stride, not those of the other shell, so a conversion
    // can use it on an output of another domain.
    Shell& shell = editShell(addShell(other.radius, other.sampleCount));
    shell.directions = other.directions;
    return shell;
}

size_t HRTF::setShellRadius(size_t index, float radius) {
    Shell* shell = shells_[index];
    shell->radius = radius;
    // Closes the gap and sorts the same object in again, so references to the shell stay valid.
    // Its hull stays too, since the directions don't change.
    for (; index + 1 < shells_.size(); ++index) shells_[index] = shells_[index + 1];
    shells_.removeLast();
    return addShellInternal(shell);
}

void HRTF::setShellSampleCount(size_t index, size_t sampleCount) {
    Shell& shell = editShell(index);
    shell.sampleCount = sampleCount;
    shell.filters.resize(channelCount_, sampleCount * stride_);
    if (hasDelays()) shell.delays.resize(channelCount_, sampleCount);
    if (representation_ != Representation::Sampled) return;
    shell.directions.resize(sampleCount);
    while (shell.directions.size() < sampleCount) shell.directions.addNew();
    while (shell.directions.size() > sampleCount) shell.directions.removeLast();
}

void HRTF::renewSerialNumber() {
    // One counter for all sets, atomic because threads may change different sets at once. The
    // first number given is 1, so no set has 0.
    static std::atomic<uint64_t> last = 0;
    serialNumber_ = ++last;
}

bool HRTF::isAffordable() const {
    // Conversions take all shells to 1024 taps, and to as many harmonics as the largest one has, or
    // to the 100 of a directivity.
    constexpr size_t minLength = 1024, minSampleCount = 100;
    constexpr double affordable = 1 << 25; // floats
    constexpr double growth = 256;         // of the shortest filters, which take 4 floats

    size_t harmonicCount = minSampleCount;
    if (representation_ == Representation::SphericalHarmonics)
        for (const Shell* shell : shells_)
            harmonicCount = std::max(harmonicCount, shell->sampleCount);
    // Doubles, because a product of large integer counts could wrap around and look small.
    double stored = 0, converted = 0;
    for (const Shell* shell : shells_) {
        stored += double(shell->filters.size());
        converted += double(channelCount_) * double(std::max(shell->sampleCount, harmonicCount)) *
                     double(std::max(length_, minLength));
    }
    // With two channels, up to 1024 taps and one sample in each shell, a shell counts as 2 × 100 ×
    // 1024 = 204800 floats. 163 such shells stay below the fixed limit, 164 exceed it and depend
    // on what is stored.
    return converted <= std::max(affordable, growth * stored);
}

bool HRTF::isUsable() const {
    if (!isAffordable()) return false;
    const auto isFinite = [](float x) { return std::isfinite(x); };
    // NaN fails this comparison and those of `isValue`, so it needs no test of its own.
    const auto isDelay = [this](float x) { return std::fabs(x) <= sampleRate_; }; // up to a second
    // Where a direction is silent, the logarithm is −∞. Those of harmonics are limited as a sum.
    const bool isLogarithm =
        domain_ == Domain::LogMagnitude && representation_ == Representation::Sampled;
    const auto isValue = [=](float x) {
        // Both limits are 120 dB. A logarithm has no lower one, which lets −∞ pass.
        return isLogarithm ? x <= maxLogarithm : std::fabs(x) <= 1e6f;
    };
    for (const Shell* shell : shells_) {
        if (!isFinite(shell->radius)) return false;
        for (const Direction& d : shell->directions)
            if (!isFinite(d[0] + d[1] + d[2])) return false;
        const float* const delays = shell->delays.data();
        if (!std::all_of(delays, delays + shell->delays.size(), isDelay)) return false;
        for (size_t channel = 0; channel < channelCount_; ++channel) {
            for (size_t s = 0; s < shell->sampleCount; ++s) {
                const float* const filter = shell->filter(channel, s);
                if (!std::all_of(filter, filter + valuesPerFilter(), isValue)) return false;
            }
        }
    }
    return true;
}

} // namespace qeva
