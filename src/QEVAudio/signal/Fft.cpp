/*
 * Runs PFFFT through an object that owns the plan and its work area. The constructor sets both up
 * only for a length that takesLength accepts; otherwise the object stays empty, and the transforms
 * need a plan. Each transform overwrites the shared work area, whereas multiplyAdd and the two
 * reorderings do without it.
 */
#include "QEVAudio/signal/Fft.h"

#include <pffft.h>

namespace QevHQ {

bool Fft::takesLength(Kind kind, int length) {
    if (length <= 0 || length % (kind == Real ? 32 : 16) != 0) return false;
    // Only lengths made of these primes end at 1: 96 = 2⁵ × 3 does, but 224 = 2⁵ × 7 stops at 7.
    for (const int factor : {2, 3, 5}) {
        while (length % factor == 0) length /= factor;
    }
    return length == 1;
}

Fft::Fft(Kind kind, int length) {
    if (!takesLength(kind, length)) return;
    work_.resize(kind == Real ? length : 2 * size_t(length));
    // The library takes a block of this size, too, and crashes when it doesn't get it.
    Samples(work_.size()).swap(work_);
    // Setup may fail even so; length_ then stays 0, in step with the empty plan.
    plan_.reset(pffft_new_setup(length, kind == Real ? PFFFT_REAL : PFFFT_COMPLEX));
    if (plan_) length_ = length;
}

void Fft::forward(const float* signal, float* spectrum) {
    pffft_transform(plan_.get(), signal, spectrum, work_.data(), PFFFT_FORWARD);
}

void Fft::inverse(const float* spectrum, float* signal) {
    pffft_transform(plan_.get(), spectrum, signal, work_.data(), PFFFT_BACKWARD);
}

void Fft::multiplyAdd(const float* a, const float* b, float* sum, float scale) const {
    pffft_zconvolve_accumulate(plan_.get(), a, b, sum, scale);
}

void Fft::forwardOrdered(const float* signal, float* spectrum) {
    pffft_transform_ordered(plan_.get(), signal, spectrum, work_.data(), PFFFT_FORWARD);
}

void Fft::inverseOrdered(const float* spectrum, float* signal) {
    pffft_transform_ordered(plan_.get(), spectrum, signal, work_.data(), PFFFT_BACKWARD);
}

void Fft::order(const float* spectrum, float* ordered) const {
    // Forward means from the library's order to rising frequency here, backward the reverse; no
    // transform takes place.
    pffft_zreorder(plan_.get(), spectrum, ordered, PFFFT_FORWARD);
}

void Fft::unorder(const float* ordered, float* spectrum) const {
    pffft_zreorder(plan_.get(), ordered, spectrum, PFFFT_BACKWARD);
}

void Fft::Destroy::operator()(PFFFT_Setup* plan) const { pffft_destroy_setup(plan); }

} // namespace QevHQ
