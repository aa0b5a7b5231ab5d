#pragma once

#include <complex>
#include <cstddef>
#include <new>
#include <vector>

namespace QevHQ {

/// Starts every block on a cache line, as the transforms and the SIMD loops want it.
template <typename T>
struct CacheLineAllocator {
    using value_type = T;
    static constexpr std::align_val_t kAlignment{64};

    CacheLineAllocator() = default;
    template <typename U>
    CacheLineAllocator(const CacheLineAllocator<U>&) {}

    T* allocate(size_t count) {
        return static_cast<T*>(::operator new(count * sizeof(T), kAlignment));
    }
    void deallocate(T* block, size_t) { ::operator delete(block, kAlignment); }

    bool operator==(const CacheLineAllocator&) const { return true; }
};

using complex = std::complex<float>;

/// A signal or a spectrum.
using Samples = std::vector<float, CacheLineAllocator<float>>;
using ComplexSamples = std::vector<complex, CacheLineAllocator<complex>>;

} // namespace QevHQ
