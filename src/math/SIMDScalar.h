#pragma once

#include <emmintrin.h>

#include <cmath>
#include <cstddef>

namespace qeva::math {

template <typename T, size_t Lanes>
class SIMDScalar;

/// Four floats in one SSE register: four lanes of a signal or spectrum, or a point or direction
/// (x, y, z, 0). Arithmetic is lane-wise IEEE single precision.
template <>
class SIMDScalar<float, 4> {
public:
    /// All lanes 0.
    SIMDScalar() : lanes(_mm_setzero_ps()) {}
    SIMDScalar(float all) : lanes(_mm_set1_ps(all)) {}
    SIMDScalar(__m128 lanes) : lanes(lanes) {}
    constexpr SIMDScalar(float x, float y, float z, float w = 0.0f) : lanes{x, y, z, w} {}

    /// From and to four floats at a 16-byte boundary.
    static SIMDScalar load(const float* aligned) { return _mm_load_ps(aligned); }
    void store(float* aligned) const { _mm_store_ps(aligned, lanes); }
    static SIMDScalar loadUnaligned(const float* source) { return _mm_loadu_ps(source); }
    void storeUnaligned(float* target) const { _mm_storeu_ps(target, lanes); }

    float& operator[](size_t lane) { return reinterpret_cast<Float*>(this)[lane]; }
    float operator[](size_t lane) const { return reinterpret_cast<const Float*>(this)[lane]; }
    float x() const { return _mm_cvtss_f32(lanes); }
    float y() const { return (*this)[1]; }
    float z() const { return (*this)[2]; }
    float w() const { return (*this)[3]; }

    SIMDScalar& operator+=(SIMDScalar b) { return *this = *this + b; }
    SIMDScalar& operator-=(SIMDScalar b) { return *this = *this - b; }
    SIMDScalar& operator*=(SIMDScalar b) { return *this = *this * b; }
    SIMDScalar& operator/=(SIMDScalar b) { return *this = *this / b; }

    friend SIMDScalar operator+(SIMDScalar a, SIMDScalar b) { return _mm_add_ps(a.lanes, b.lanes); }
    friend SIMDScalar operator-(SIMDScalar a, SIMDScalar b) { return _mm_sub_ps(a.lanes, b.lanes); }
    friend SIMDScalar operator*(SIMDScalar a, SIMDScalar b) { return _mm_mul_ps(a.lanes, b.lanes); }
    friend SIMDScalar operator/(SIMDScalar a, SIMDScalar b) { return _mm_div_ps(a.lanes, b.lanes); }
    friend SIMDScalar operator-(SIMDScalar a) { return _mm_xor_ps(a.lanes, _mm_set1_ps(-0.0f)); }

    /// Where either lane is NaN the result is b's: with the running bound as b, a bad value can't
    /// poison it.
    friend SIMDScalar min(SIMDScalar a, SIMDScalar b) { return _mm_min_ps(a.lanes, b.lanes); }
    friend SIMDScalar max(SIMDScalar a, SIMDScalar b) { return _mm_max_ps(a.lanes, b.lanes); }
    friend SIMDScalar abs(SIMDScalar a) { return _mm_andnot_ps(_mm_set1_ps(-0.0f), a.lanes); }
    friend SIMDScalar sqrt(SIMDScalar a) { return _mm_sqrt_ps(a.lanes); }

    /// Comparisons yield masks: all bits set in the lanes where they hold.
    friend SIMDScalar operator<(SIMDScalar a, SIMDScalar b) {
        return _mm_cmplt_ps(a.lanes, b.lanes);
    }
    friend SIMDScalar operator<=(SIMDScalar a, SIMDScalar b) {
        return _mm_cmple_ps(a.lanes, b.lanes);
    }
    friend SIMDScalar operator>(SIMDScalar a, SIMDScalar b) {
        return _mm_cmpgt_ps(a.lanes, b.lanes);
    }
    friend SIMDScalar operator>=(SIMDScalar a, SIMDScalar b) {
        return _mm_cmpge_ps(a.lanes, b.lanes);
    }
    friend SIMDScalar operator==(SIMDScalar a, SIMDScalar b) {
        return _mm_cmpeq_ps(a.lanes, b.lanes);
    }
    friend SIMDScalar operator&(SIMDScalar a, SIMDScalar b) { return _mm_and_ps(a.lanes, b.lanes); }
    friend SIMDScalar operator|(SIMDScalar a, SIMDScalar b) { return _mm_or_ps(a.lanes, b.lanes); }
    /// a where the mask is set, b elsewhere.
    friend SIMDScalar select(SIMDScalar mask, SIMDScalar a, SIMDScalar b) {
        return _mm_or_ps(_mm_and_ps(mask.lanes, a.lanes), _mm_andnot_ps(mask.lanes, b.lanes));
    }
    /// One bit for each lane of a mask, lane 0 lowest.
    friend int maskBits(SIMDScalar mask) { return _mm_movemask_ps(mask.lanes); }

    /// The processor's estimate after one Newton step: about 22 good bits. NaN for 0.
    friend SIMDScalar reciprocal(SIMDScalar a) {
        const SIMDScalar r = _mm_rcp_ps(a.lanes);
        return SIMDScalar(2.0f) * r - a * (r * r);
    }
    friend SIMDScalar reciprocalSqrt(SIMDScalar a) {
        const SIMDScalar r = _mm_rsqrt_ps(a.lanes);
        return SIMDScalar(0.5f) * r * (SIMDScalar(3.0f) - a * (r * r));
    }

    __m128 lanes;

private:
    using Float [[gnu::may_alias]] = float;
};

using Vector4 = SIMDScalar<float, 4>;

/// Of x, y and z.
inline float dot3(Vector4 a, Vector4 b) {
    const __m128 p = _mm_mul_ps(a.lanes, b.lanes);
    const __m128 y = _mm_shuffle_ps(p, p, _MM_SHUFFLE(1, 1, 1, 1));
    return _mm_cvtss_f32(_mm_add_ss(_mm_add_ss(p, y), _mm_movehl_ps(p, p)));
}

/// The sum of each argument's lanes, in one lane each.
inline Vector4 sumsOfLanes(Vector4 a, Vector4 b, Vector4 c, Vector4 d) {
    const auto sumsOfPairs = [](Vector4 x, Vector4 y) -> Vector4 {
        return _mm_add_ps(_mm_shuffle_ps(x.lanes, y.lanes, _MM_SHUFFLE(2, 0, 2, 0)),
                          _mm_shuffle_ps(x.lanes, y.lanes, _MM_SHUFFLE(3, 1, 3, 1)));
    };
    return sumsOfPairs(sumsOfPairs(a, b), sumsOfPairs(c, d));
}

/// In all four lanes.
inline bool isFinite(Vector4 v) { return maskBits(abs(v) < INFINITY) == 15; }

/// The direction with a length of 1, or 0 for 0.
inline Vector4 normalize(Vector4 direction) {
    const Vector4 squared = dot3(direction, direction);
    return squared.x() > 0.0f ? direction / sqrt(squared) : Vector4();
}

inline float length(Vector4 v) { return sqrt(Vector4(dot3(v, v))).x(); }

/// Between two points.
inline float distance(Vector4 a, Vector4 b) { return length(b - a); }

inline Vector4 cross(Vector4 a, Vector4 b) {
    const auto yzx = [](__m128 v) { return _mm_shuffle_ps(v, v, _MM_SHUFFLE(3, 0, 2, 1)); };
    const __m128 zxy =
        _mm_sub_ps(_mm_mul_ps(a.lanes, yzx(b.lanes)), _mm_mul_ps(yzx(a.lanes), b.lanes));
    return yzx(zxy);
}

/// Between two directions of any length, in radians. Unlike the arc cosine, exact where they are
/// nearly the same or opposite.
inline float angleBetween(Vector4 a, Vector4 b) {
    return std::atan2(length(cross(a, b)), dot3(a, b));
}

} // namespace qeva::math
