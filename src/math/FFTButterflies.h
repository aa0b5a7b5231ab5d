/*
 * Gives each lane its own discrete Fourier transform of 2, 3, 4 or 5 points, by sums, differences
 * and a few constant factors. The passes gather the points in a local array, run a butterfly on it
 * and store the results; mergeLanes and splitLanes use the one of four points to join or part the
 * lanes. A forward transform turns by −i and an inverse by +i, a choice that turnAndAdd makes for
 * the odd bins. Nothing here keeps state, but each function overwrites its array, so inputs that
 * are still needed are copied first or the assignments follow a fixed order.
 */
#pragma once

#include "math/SIMDScalar.h"

namespace qeva::math {

/// Four complex values.
struct ComplexVector {
    // Unordered spectra are float arrays read as this type, so the order of the two members is
    // also their layout: four real parts, then four imaginary ones.
    Vector4 re;
    Vector4 im;

    friend ComplexVector operator+(ComplexVector a, ComplexVector b) {
        return {a.re + b.re, a.im + b.im};
    }
    friend ComplexVector operator-(ComplexVector a, ComplexVector b) {
        return {a.re - b.re, a.im - b.im};
    }
    friend ComplexVector operator*(Vector4 a, ComplexVector b) { return {a * b.re, a * b.im}; }
};

/// a × b, or a × the conjugate of b.
template <bool conjugated>
ComplexVector multiply(ComplexVector a, ComplexVector b) {
    // The radix passes multiply by the conjugate on the way forward and by the twiddle itself on
    // the way back, so one table serves both directions. With the twiddles between lanes it is the
    // other way round.
    if constexpr (conjugated)
        return {a.re * b.re + a.im * b.im, a.im * b.re - a.re * b.im};
    else
        return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
}

/// Fourier transforms of Radix points, in place and unscaled, with a transform in each lane.
///
/// `transform` takes complex values. `analyse` takes real ones and leaves half of their spectrum:
/// Re 0, Re 1, Im 1, Re 2, … or, with `between`, the same at the frequencies ½, 1½, … (needed for
/// even radices only). `synthesise` turns it back into Radix times the values.
template <int Radix>
struct Butterfly;

/// Sets x to a − ib and y to a + ib; the other way round in an inverse transform.
template <bool inverse>
void turnAndAdd(ComplexVector a, ComplexVector b, ComplexVector& x, ComplexVector& y) {
    (inverse ? y : x) = ComplexVector{a.re + b.im, a.im - b.re};
    (inverse ? x : y) = ComplexVector{a.re - b.im, a.im + b.re};
}

template <>
struct Butterfly<2> {
    template <bool inverse>
    static void transform(ComplexVector (&z)[2]) {
        // Held back until the difference has read z[0].
        const ComplexVector sum = z[0] + z[1];
        z[1] = z[0] - z[1];
        z[0] = sum;
    }

    template <bool between>
    static void analyse(Vector4 (&x)[2]) {
        const Vector4 x0 = x[0], x1 = x[1];
        // At frequency ½ the second value is turned by −90°, which makes the bin x0 − i × x1: its
        // two parts are the values themselves, with one sign changed. From 3 and 5 come 3 and −5
        // with `between`, and 8 and −2 without.
        x[0] = between ? x0 : x0 + x1;
        x[1] = between ? -x1 : x0 - x1;
    }
    template <bool between>
    static void synthesise(Vector4 (&x)[2]) {
        const Vector4 x0 = x[0], x1 = x[1];
        // Twice the values: 3 and −5 give 6 and 10 with `between`, as 8 and −2 do without.
        x[0] = between ? x0 + x0 : x0 + x1;
        x[1] = between ? Vector4(-2.0f) * x1 : x0 - x1;
    }
};

template <>
struct Butterfly<3> {
    static constexpr float sin120 = 0.8660254f;

    template <bool inverse>
    static void transform(ComplexVector (&z)[3]) {
        // Bins 1 and 2 have the same cosine, −½, and sines of opposite sign. So `rest` and
        // `difference` are worked out once, and the bins are their two combinations.
        const ComplexVector sum = z[1] + z[2];
        const ComplexVector difference = Vector4(sin120) * (z[1] - z[2]);
        const ComplexVector rest = z[0] - Vector4(0.5f) * sum;
        z[0] = z[0] + sum;
        turnAndAdd<inverse>(rest, difference, z[1], z[2]);
    }

    template <bool>
    static void analyse(Vector4 (&x)[3]) {
        const Vector4 sum = x[1] + x[2];
        // The factor −i of a forward transform is in the order of this difference. It reads x[1],
        // so it comes before x[1] is replaced.
        x[2] = Vector4(sin120) * (x[2] - x[1]);
        x[1] = x[0] - Vector4(0.5f) * sum;
        x[0] = x[0] + sum;
    }
    template <bool>
    static void synthesise(Vector4 (&x)[3]) {
        // Bin 2 is not stored, being the conjugate of bin 1. Together they add twice the real part
        // times −½, which is just −x[1].
        const Vector4 rest = x[0] - x[1];
        const Vector4 difference = Vector4(2 * sin120) * x[2];
        x[0] = x[0] + (x[1] + x[1]);
        x[1] = rest - difference;
        x[2] = rest + difference;
    }
};

template <>
struct Butterfly<4> {
    static constexpr float sqrt2 = 1.4142135f;

    template <bool inverse>
    static void transform(ComplexVector (&z)[4]) {
        const ComplexVector even = z[0] + z[2], odd = z[1] + z[3];
        // Four points turn by whole quarters, so swapping parts and changing signs replaces all
        // products.
        const ComplexVector evenDifference = z[0] - z[2], oddDifference = z[1] - z[3];
        z[0] = even + odd;
        z[2] = even - odd;
        turnAndAdd<inverse>(evenDifference, oddDifference, z[1], z[3]);
    }

    template <bool between>
    static void analyse(Vector4 (&x)[4]) {
        const Vector4 x0 = x[0], x2 = x[2];
        const Vector4 sum = x[1] + x[3];
        if constexpr (between) {
            // Half-way frequencies turn x[1] by 45° or 135° and x[3] by 135° or 405°, hence √2 ÷ 2
            // in both parts; x[2] turns by 90° or 270° and only enters the imaginary ones.
            const Vector4 re = Vector4(sqrt2 / 2) * (x[1] - x[3]);
            const Vector4 im = Vector4(-sqrt2 / 2) * sum;
            x[0] = x0 + re;
            x[1] = im - x2;
            x[2] = x0 - re;
            x[3] = im + x2;
        } else {
            // First, as it needs x[1] and x[3] before they are replaced. The values 1, 2, 3, 4
            // become 10, −2, 2, −2: Re 0, Re 1, Im 1 and Re 2.
            x[2] = x[3] - x[1];
            x[0] = (x0 + x2) + sum;
            x[1] = x0 - x2;
            x[3] = (x0 + x2) - sum;
        }
    }
    template <bool between>
    static void synthesise(Vector4 (&x)[4]) {
        if constexpr (between) {
            // Sum and difference of the two bins part x[0] and x[2] from x[1] and x[3] again. Each
            // comes out doubled, or times √2 for the odd ones, and the factors below bring all to
            // four times the value.
            const Vector4 re = x[0] - x[2], im = x[1] + x[3];
            const Vector4 x0 = x[0] + x[2], x2 = x[3] - x[1];
            x[0] = x0 + x0;
            x[1] = Vector4(sqrt2) * (re - im);
            x[2] = x2 + x2;
            x[3] = Vector4(-sqrt2) * (re + im);
        } else {
            // Bins 0 and 2 are real and count once; bin 1 counts twice, for its conjugate. So 10,
            // −2, 2, −2 gives 4, 8, 12, 16.
            const Vector4 sum = x[0] + x[3], difference = x[0] - x[3];
            const Vector4 re = x[1] + x[1], im = x[2] + x[2];
            x[0] = sum + re;
            x[1] = difference - im;
            x[2] = sum - re;
            x[3] = difference + im;
        }
    }
};

template <>
struct Butterfly<5> {
    // These two angles are enough: 216° and 288° have the same cosines as 144° and 72°, and the
    // negative sines. That is where the minus sign in the second sine sums comes from, since twice
    // 144° is 288°.
    static constexpr float cos72 = 0.30901699f;
    static constexpr float cos144 = -0.80901699f;
    static constexpr float sin72 = 0.95105652f;
    static constexpr float sin144 = 0.58778525f;

    template <bool inverse>
    static void transform(ComplexVector (&z)[5]) {
        const ComplexVector sum1 = z[1] + z[4], sum2 = z[2] + z[3];
        const ComplexVector difference1 = z[1] - z[4], difference2 = z[2] - z[3];
        const ComplexVector rest1 = z[0] + Vector4(cos72) * sum1 + Vector4(cos144) * sum2;
        const ComplexVector rest2 = z[0] + Vector4(cos144) * sum1 + Vector4(cos72) * sum2;
        // Only now, because both rests start from the old z[0].
        z[0] = z[0] + sum1 + sum2;
        turnAndAdd<inverse>(rest1, Vector4(sin72) * difference1 + Vector4(sin144) * difference2,
                            z[1], z[4]);
        turnAndAdd<inverse>(rest2, Vector4(sin144) * difference1 - Vector4(sin72) * difference2,
                            z[2], z[3]);
    }

    template <bool>
    static void analyse(Vector4 (&x)[5]) {
        const Vector4 sum1 = x[1] + x[4], sum2 = x[2] + x[3];
        // Last minus first, so that the sine sums are imaginary parts of a forward transform
        // without another change of sign.
        const Vector4 difference1 = x[4] - x[1], difference2 = x[3] - x[2];
        x[1] = x[0] + Vector4(cos72) * sum1 + Vector4(cos144) * sum2;
        x[2] = Vector4(sin72) * difference1 + Vector4(sin144) * difference2;
        x[3] = x[0] + Vector4(cos144) * sum1 + Vector4(cos72) * sum2;
        x[4] = Vector4(sin144) * difference1 - Vector4(sin72) * difference2;
        x[0] = x[0] + sum1 + sum2;
    }
    template <bool>
    static void synthesise(Vector4 (&x)[5]) {
        // Doubled to stand for bins 4 and 3 too, the conjugates of bins 1 and 2, which a real
        // signal's half spectrum leaves out.
        const Vector4 re1 = x[1] + x[1], im1 = x[2] + x[2];
        const Vector4 re2 = x[3] + x[3], im2 = x[4] + x[4];
        const Vector4 rest1 = x[0] + Vector4(cos72) * re1 + Vector4(cos144) * re2;
        const Vector4 rest2 = x[0] + Vector4(cos144) * re1 + Vector4(cos72) * re2;
        const Vector4 turned1 = Vector4(sin72) * im1 + Vector4(sin144) * im2;
        const Vector4 turned2 = Vector4(sin144) * im1 - Vector4(sin72) * im2;
        x[0] = x[0] + re1 + re2;
        x[1] = rest1 - turned1;
        x[2] = rest2 - turned2;
        x[3] = rest2 + turned2;
        x[4] = rest1 + turned1;
    }
};

} // namespace qeva::math
