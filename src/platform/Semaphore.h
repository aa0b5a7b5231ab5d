#pragma once

#include <cstdint>

#include "platform/Signal.h"

namespace qeva {

/// A count that threads wait for and take from, in the order of their arrival.
class Semaphore {
public:
    explicit Semaphore(uint32_t count = 0) : granted_(count) {}
    /// Releases the threads that still wait, and returns once they have left.
    ~Semaphore();

    void up();
    /// Waits until the count is positive, then lowers it.
    void down();

private:
    // Each down() draws a ticket, and up() grants the next one. Only its holder may pass, so every
    // waiter is woken to look.
    Signal signal_;
    uint64_t granted_;
    uint64_t tickets_ = 0;
    uint32_t waiting_ = 0;
    bool closing_ = false;
};

} // namespace qeva
