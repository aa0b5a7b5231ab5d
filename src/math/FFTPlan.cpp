/*
 * Builds the cosine and sine tables that the transforms read. A length is split into radices
 * first, unless it is short enough for plain sums; then one block is allocated and its parts are
 * filled. Each step relies on what the earlier ones left in N, ifac and the table pointers. N also
 * marks ownership: release frees the block only while N is nonzero.
 */
#include "math/FFTPlan.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <numbers>

#include "platform/Allocator.h"

namespace qeva::math {

namespace {

/// Writes cosine and sine of a part of a turn. Single-precision angles would cost long transforms
/// several bits.
void writeTwiddle(int64_t numerator, int64_t denominator, float* cosine, float* sine) {
    // Whole turns drop out in integers, before anything is rounded: 70 / 32 becomes 6 / 32.
    const double part = double(numerator % denominator) / double(denominator);
    *cosine = float(std::cos(2 * std::numbers::pi * part));
    *sine = float(std::sin(2 * std::numbers::pi * part));
}

} // namespace

void FFTPlan::release() {
    if (N != 0) AlignedAllocator<16>::deallocate(data);
    N = 0;
    Ncvec = 0;
}

bool FFTPlan::buildShort(int length, int limit) {
    if (length <= 0 || length > limit || !std::has_single_bit(unsigned(length))) return false;
    allocate(length, 0, 2 * length);
    for (int i = 0; i < N; ++i) writeTwiddle(i, N, &twiddle[2 * i], &twiddle[2 * i + 1]);
    return true;
}

bool FFTPlan::factorise(int n, const int (&radices)[4]) {
    int* const first = ifac + 2;
    int* end = first;
    ifac[0] = n;
    for (int radix : radices) {
        for (; n % radix == 0; n /= radix) {
            if (end == std::end(ifac)) return false;
            *end++ = radix;
            // As 4 is tried before 2, at most one 2 is left over: 8 is stored as 2, 4.
            if (radix == 2) std::rotate(first, end - 1, end);
        }
    }
    ifac[1] = int(end - first);
    return n == 1;
}

void FFTPlan::allocate(int length, size_t mergingFloats, size_t passFloats) {
    const size_t bytes = (mergingFloats + passFloats) * sizeof(float);
    data = static_cast<Vector4*>(AlignedAllocator<16>::allocate(bytes));
    e = reinterpret_cast<float*>(data);
    twiddle = e + mergingFloats;
    N = length;
}

void FFTPlan::fillMergingTwiddles() {
    for (int k = 0; k < Ncvec; ++k) {
        // Needs Ncvec set. For bin 5, lane 2 has its cosine at e[33] and its sine at e[37].
        float* cosine = e + 24 * size_t(k / 4) + k % 4;
        for (int lane = 1; lane < 4; ++lane, cosine += 8)
            writeTwiddle(-int64_t(lane) * k, N, cosine, cosine + 4);
    }
}

void FFTPlan::rffti1_ps() { fillPassTwiddles(1, 1); }

void FFTPlan::cffti1_ps() { fillPassTwiddles(0, 2); }

void FFTPlan::fillPassTwiddles(int firstColumn, int floatsPerColumn) {
    const int n = ifac[0];
    float* row = twiddle;
    int l1 = 1;
    for (int factor = 0; factor < ifac[1]; ++factor) {
        const int radix = ifac[2 + factor];
        const int rowFloats = n / (l1 * radix) * floatsPerColumn;
        // All rows together take n − 1 columns, so room for n is enough: 8 = 2 × 4 takes 1 × 4 + 3
        // × 1 = 7.
        for (int j = 1; j < radix; ++j, row += rowFloats)
            for (int i = 0; i < rowFloats / 2; ++i)
                writeTwiddle(int64_t(j) * l1 * (firstColumn + i), n, &row[2 * i], &row[2 * i + 1]);
        l1 *= radix;
    }
}

} // namespace qeva::math
