#pragma once

#include <cstddef>
#include <cstdint>

#include "math/SIMDScalar.h"

namespace qeva::math {

/// The factors and twiddles of one transform length, in a block of memory that the record owns.
/// Transforms only read it: any number of threads may share it, as long as none builds or releases
/// it meanwhile.
class FFTPlan {
public:
    FFTPlan() = default;
    FFTPlan(const FFTPlan&) = delete;
    FFTPlan& operator=(const FFTPlan&) = delete;
    ~FFTPlan() { release(); }

    /// Back to the unbuilt state.
    void release();

    /// The transform's length; 0 while unbuilt.
    int32_t N = 0;
    /// Complex vectors in a spectrum; 0 while unbuilt and for plain sums.
    int32_t Ncvec = 0;
    /// The length that the radix passes see, the number of its factors, its factors.
    int32_t ifac[15] = {};
    /// The block with both tables.
    Vector4* data = nullptr;
    /// The twiddles that merge the spectra of four lanes: for each four bins three times a vector
    /// of cosines and one of sines.
    float* e = nullptr;
    /// The twiddles of the radix passes, or the points of the unit circle for a plain sum: each a
    /// cosine and a sine.
    float* twiddle = nullptr;

protected:
    /// For plain sums. False unless the length is a power of two up to the limit.
    bool buildShort(int length, int limit);

    /// Splits n into the radices, tried in this order; a 2 goes to the front. False if other primes
    /// remain or the factors are too many.
    bool factorise(int n, const int (&radices)[4]);
    /// Makes room for both tables; from here on the record is built.
    void allocate(int length, size_t mergingFloats, size_t passFloats);
    void fillMergingTwiddles();
    /// The twiddles of real passes, which need none for their first column.
    void rffti1_ps();
    /// The twiddles of complex passes.
    void cffti1_ps();

private:
    void fillPassTwiddles(int firstColumn, int floatsPerColumn);
};

} // namespace qeva::math
