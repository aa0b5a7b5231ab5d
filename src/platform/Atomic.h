#pragma once

#include <atomic>

namespace qeva {

/// A number that threads share without a lock; every operation is sequentially consistent.
///
/// Unlike the standard one it can be copied, so that records which hold one can live in a list. A
/// copy reads once and writes once.
template <typename T>
class Atomic {
public:
    Atomic(T value = T()) : value_(value) {}
    Atomic(const Atomic& other) : value_(T(other)) {}

    Atomic& operator=(T value) {
        value_ = value;
        return *this;
    }
    Atomic& operator=(const Atomic& other) { return *this = T(other); }

    operator T() const { return value_; }

    T operator++() { return ++value_; }
    T operator--() { return --value_; }
    T operator++(int) { return value_++; }
    T operator--(int) { return value_--; }

private:
    std::atomic<T> value_;
};

} // namespace qeva
