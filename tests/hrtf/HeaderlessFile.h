#pragma once

#include <algorithm>
#include <iterator>
#include <vector>

#include "hrtf/HRTF.h"
#include "platform/Serializer.h"

/// Writes a file of 4 taps, and so 3 bins, with one shell for each radius.
///
/// In direction s, bin k of ear e has the spectrum (100e + 10s + k, −that) and that magnitude. The
/// first direction reaches an ear after 10 samples and the other after 13, the second after 11
/// and 15.
class HeaderlessFile {
public:
    explicit HeaderlessFile(std::initializer_list<float> radii) {
        put<int32_t>({-1, int32_t(radii.size()), -1, 4, 3, 44100});
        for (const float radius : radii) {
            put<int32_t>({2});
            put<float>({0, 1, 0, 2, -radius, 3}); // (0, 0, −radius) and (1, 2, 3)
            put<int32_t>({1, -1, -1, -1});
            for (int ear = 0; ear < 2; ++ear) {
                putBins(ear, 1.0f);
                putBins(ear, -1.0f);
            }
            put<int32_t>({10, 11, -3, 4});
            putBins(0, 1.0f);
            putBins(1, 1.0f);
            putExpansion({5});
            putExpansion({5});
            for (float ear = 0; ear < 200; ear += 100) {
                putExpansion({ear + 1});
                putExpansion({ear + 2, ear + 3, ear + 4, ear + 5});
                putExpansion({ear + 6, ear + 7, ear + 8, ear + 9});
            }
            bytes.resize(bytes.size() + 24 * 3 * 2);
            for (int i = 0; i < 4 * 3; ++i) put<int32_t>({0, -1, -1});
        }
        put<int32_t>({2489});
    }

    bool read(qeva::HRTF& set, qeva::HRTF::Representation representation,
              qeva::HRTF::Domain domain) {
        qeva::MemoryStream stream{bytes.data(), bytes.size()};
        return qeva::HRTF::readHeaderlessHRTF(
            {qeva::memoryReadCallback, nullptr, qeva::memorySeekCallback, &stream}, set,
            representation, domain);
    }

    std::vector<uint8_t> bytes;

private:
    template <typename T>
    void put(std::initializer_list<T> values) {
        const uint8_t* first = reinterpret_cast<const uint8_t*>(values.begin());
        std::copy_n(first, values.size() * sizeof(T), std::back_inserter(bytes));
    }
    void putBins(int ear, float sign) {
        for (int k = 0; k < 3; ++k)
            for (int s = 0; s < 2; ++s) put<float>({sign * float(100 * ear + 10 * s + k)});
    }
    void putExpansion(std::initializer_list<float> coefficients) {
        put<int32_t>({coefficients.size() == 1 ? 0 : 1});
        put(coefficients);
    }
};
