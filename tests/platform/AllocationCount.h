#pragma once

#include <cstddef>

/// Counts what this thread allocates with `new` while it lives.
class AllocationCount {
public:
    size_t sinceStart() const { return total - start_; }

    static thread_local size_t total;

private:
    const size_t start_ = total;
};
