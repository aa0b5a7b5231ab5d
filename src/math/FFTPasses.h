#pragma once

#include <algorithm>
#include <cstddef>

#include "math/FFTButterflies.h"

namespace qeva::math {

/// Runs the radix passes of a Fourier transform of n elements, in Stockham's arrangement: no pass
/// permutes, as each writes another array than it reads. The work arrays take turns. The input may
/// be one of them; otherwise it is kept. Returns the array that was written last.
///
/// A pass takes l1 steps of radix × ido elements each. It is called for as many steps, from k on,
/// as the first-level cache holds, and may go over them column by column to load each twiddle once.
template <bool lastFactorFirst, typename Element, typename Pass>
Element* runPasses(size_t n, const Element* input, Element* work1, Element* work2,
                   const int* factors, Pass pass) {
    Element* output = input == work2 ? work1 : work2;
    const int count = factors[1];
    size_t l1 = lastFactorFirst ? n : 1;
    for (int i = 0; i < count; ++i) {
        const auto run = [&]<int radix> {
            if (lastFactorFirst) l1 /= radix;
            const size_t ido = n / (l1 * radix);
            const size_t tile = std::max<size_t>(1, 8192 / (radix * ido * sizeof(Element)));
            for (size_t k = 0; k < l1; k += tile)
                pass.template operator()<radix>(ido, l1, k, std::min(tile, l1 - k), input, output);
            if (!lastFactorFirst) l1 *= radix;
        };
        switch (factors[2 + (lastFactorFirst ? count - 1 - i : i)]) {
            case 2:
                run.template operator()<2>();
                break;
            case 3:
                run.template operator()<3>();
                break;
            case 4:
                run.template operator()<4>();
                break;
            case 5:
                run.template operator()<5>();
                break;
        }
        input = output;
        output = output == work1 ? work2 : work1;
    }
    return output == work1 ? work2 : work1;
}

inline ComplexVector broadcast(const float* twiddle) { return {twiddle[0], twiddle[1]}; }

/// For complex signals, one in each lane.
template <bool inverse>
class FFTComplexPasses {
public:
    static ComplexVector* cfftf1_ps(size_t n, const ComplexVector* input, ComplexVector* work1,
                                    ComplexVector* work2, const float* twiddles,
                                    const int* factors) {
        const auto pass = [&]<int radix>(size_t ido, size_t l1, size_t k, size_t steps,
                                         const ComplexVector* in, ComplexVector* out) {
            passf_ps<radix>(ido, l1 * ido, steps, in + k * radix * ido, out + k * ido,
                            twiddles + 2 * (n - radix * ido));
        };
        return runPasses<false>(n, input, work1, work2, factors, pass);
    }

private:
    /// A step splits radix × ido values into `radix` sequences, `apart` from each other, whose
    /// spectra hold every radix-th bin.
    template <int radix>
    static void passf_ps(size_t ido, size_t apart, size_t steps, const ComplexVector* input,
                         ComplexVector* output, const float* twiddles) {
        for (size_t i = 0; i < ido; ++i) {
            ComplexVector w[radix];
            for (size_t j = 1; j < radix; ++j) w[j] = broadcast(twiddles + 2 * ((j - 1) * ido + i));
            const ComplexVector* in = input + i;
            ComplexVector* out = output + i;
            for (size_t k = 0; k < steps; ++k, in += radix * ido, out += ido) {
                ComplexVector z[radix];
                for (size_t j = 0; j < radix; ++j) z[j] = in[j * ido];
                Butterfly<radix>::template transform<inverse>(z);
                out[0] = z[0];
                for (size_t j = 1; j < radix; ++j)
                    out[j * apart] = i == 0 ? z[j] : multiply<!inverse>(z[j], w[j]);
            }
        }
    }
};

/// For real signals. An element holds one value of each of them, in one or more vectors. The
/// spectrum of n values is Re 0, Re 1, Im 1, Re 2, …, and for even n Re n/2 at the end.
template <typename Element>
class FFTRealPasses {
public:
    /// From n samples to their spectrum.
    static Element* rfftf1_ps(size_t n, const Element* input, Element* work1, Element* work2,
                              const float* twiddles, const int* factors) {
        const auto pass = [&]<int radix>(size_t ido, size_t l1, size_t k, size_t steps,
                                         const Element* in, Element* out) {
            radf_ps<radix>(ido, l1 * ido, steps, in + k * ido, out + k * radix * ido,
                           twiddles + n - radix * ido);
        };
        return runPasses<true>(n, input, work1, work2, factors, pass);
    }

    /// From a spectrum to n times its n samples.
    static Element* rfftb1_ps(size_t n, const Element* input, Element* work1, Element* work2,
                              const float* twiddles, const int* factors) {
        const auto pass = [&]<int radix>(size_t ido, size_t l1, size_t k, size_t steps,
                                         const Element* in, Element* out) {
            radb_ps<radix>(ido, l1 * ido, steps, in + k * radix * ido, out + k * ido,
                           twiddles + n - radix * ido);
        };
        return runPasses<false>(n, input, work1, work2, factors, pass);
    }

private:
    /// A step merges `radix` spectra of ido values, which stand `apart`, into one.
    template <int radix>
    static void radf_ps(size_t ido, size_t apart, size_t steps, const Element* input,
                        Element* output, const float* twiddles) {
        analyseColumn<radix, false>(ido, apart, steps, input, output);
        for (size_t i = 1; i + 1 < ido; i += 2) {
            ComplexVector w[radix];
            for (size_t j = 1; j < radix; ++j) w[j] = broadcast(twiddles + (j - 1) * ido + i - 1);
            const Element* in = input + i;
            MergedColumn<radix, Element> out(output, ido, i);
            for (size_t k = 0; k < steps; ++k, in += ido, out.nextStep()) {
                forEachGroup([&](size_t g) {
                    ComplexVector z[radix];
                    for (size_t j = 0; j < radix; ++j) {
                        z[j] = {at(in, j * apart, g), at(in, j * apart + 1, g)};
                        if (j > 0) z[j] = multiply<true>(z[j], w[j]);
                    }
                    Butterfly<radix>::template transform<false>(z);
                    for (size_t j = 0; j < radix; ++j) {
                        at(out[j], 0, g) = z[j].re;
                        at(out[j], 1, g) = out.isMirrored(j) ? -z[j].im : z[j].im;
                    }
                });
            }
        }
        if constexpr (radix % 2 == 0)
            if (ido % 2 == 0) analyseColumn<radix, true>(ido, apart, steps, input, output);
    }

    /// The inverse, times radix.
    template <int radix>
    static void radb_ps(size_t ido, size_t apart, size_t steps, const Element* input,
                        Element* output, const float* twiddles) {
        synthesiseColumn<radix, false>(ido, apart, steps, input, output);
        for (size_t i = 1; i + 1 < ido; i += 2) {
            ComplexVector w[radix];
            for (size_t j = 1; j < radix; ++j) w[j] = broadcast(twiddles + (j - 1) * ido + i - 1);
            MergedColumn<radix, const Element> in(input, ido, i);
            Element* out = output + i;
            for (size_t k = 0; k < steps; ++k, in.nextStep(), out += ido) {
                forEachGroup([&](size_t g) {
                    ComplexVector z[radix];
                    for (size_t j = 0; j < radix; ++j) {
                        z[j] = {at(in[j], 0, g), at(in[j], 1, g)};
                        if (in.isMirrored(j)) z[j].im = -z[j].im;
                    }
                    Butterfly<radix>::template transform<true>(z);
                    for (size_t j = 0; j < radix; ++j) {
                        if (j > 0) z[j] = multiply<false>(z[j], w[j]);
                        at(out, j * apart, g) = z[j].re;
                        at(out, j * apart + 1, g) = z[j].im;
                    }
                });
            }
        }
        if constexpr (radix % 2 == 0)
            if (ido % 2 == 0) synthesiseColumn<radix, true>(ido, apart, steps, input, output);
    }

    /// The bins of a merged spectrum that come from one column of the parts. Those of its upper
    /// half stand mirrored in the lower, as conjugates.
    template <int radix, typename E>
    class MergedColumn {
    public:
        MergedColumn(E* spectrum, size_t ido, size_t i)
            : rising_(spectrum + i), falling_(spectrum + 2 * ido - i - 2), ido_(ido) {}

        static constexpr bool isMirrored(size_t j) { return 2 * j >= radix; }
        E* operator[](size_t j) const {
            return isMirrored(j) ? falling_ + 2 * (radix - 1 - j) * ido_ : rising_ + 2 * j * ido_;
        }
        void nextStep() {
            rising_ += radix * ido_;
            falling_ += radix * ido_;
        }

    private:
        E* rising_;
        E* falling_;
        size_t ido_;
    };

    /// The columns of real values: the first one and, when ido is even, the last, which is half way
    /// between two bins of the merged spectrum.
    template <int radix, bool last>
    static void analyseColumn(size_t ido, size_t apart, size_t steps, const Element* input,
                              Element* output) {
        for (size_t k = 0; k < steps; ++k) {
            const Element* in = input + k * ido + (last ? ido - 1 : 0);
            Element* out = output + k * radix * ido;
            forEachGroup([&](size_t g) {
                Vector4 x[radix];
                for (size_t j = 0; j < radix; ++j) x[j] = at(in, j * apart, g);
                Butterfly<radix>::template analyse<last>(x);
                for (size_t j = 0; j < radix; ++j) at(out, realOffset<last>(j, ido), g) = x[j];
            });
        }
    }
    template <int radix, bool last>
    static void synthesiseColumn(size_t ido, size_t apart, size_t steps, const Element* input,
                                 Element* output) {
        for (size_t k = 0; k < steps; ++k) {
            const Element* in = input + k * radix * ido;
            Element* out = output + k * ido + (last ? ido - 1 : 0);
            forEachGroup([&](size_t g) {
                Vector4 x[radix];
                for (size_t j = 0; j < radix; ++j) x[j] = at(in, realOffset<last>(j, ido), g);
                Butterfly<radix>::template synthesise<last>(x);
                for (size_t j = 0; j < radix; ++j) at(out, j * apart, g) = x[j];
            });
        }
    }
    template <bool last>
    static size_t realOffset(size_t j, size_t ido) {
        return j * ido + ((j % 2 != 0) != last ? ido - 1 : 0);
    }

    static constexpr size_t groups = sizeof(Element) / sizeof(Vector4);

    template <typename Run>
    static void forEachGroup(Run run) {
        for (size_t g = 0; g < groups; ++g) run(g);
    }
    static Vector4& at(Element* elements, size_t i, size_t g) {
        return reinterpret_cast<Vector4*>(elements)[i * groups + g];
    }
    static Vector4 at(const Element* elements, size_t i, size_t g) {
        return reinterpret_cast<const Vector4*>(elements)[i * groups + g];
    }
};

} // namespace qeva::math
