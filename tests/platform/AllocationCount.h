#pragma once

#include <cstddef>
#include <functional>

/// Counts the blocks that this thread takes from the heap while it lives: with `new`, through the
/// engine's allocation hooks or straight from malloc, in this program and in the loaded module.
class AllocationCount {
public:
    size_t sinceStart() const { return total() - start_; }

private:
    static size_t total();

    const size_t start_ = total();
};

/// While it lives, this thread's `new` succeeds so many times and then throws.
class MemoryShortage {
public:
    explicit MemoryShortage(size_t blocksLeft);
    ~MemoryShortage();
};

/// While it lives, this thread's next `new` first makes a call: in the middle of a step that
/// allocates.
class CallBeforeNew {
public:
    explicit CallBeforeNew(std::function<void()> call);
    ~CallBeforeNew();

private:
    const std::function<void()> call_;
};
