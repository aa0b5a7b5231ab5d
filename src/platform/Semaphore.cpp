/*
 * Admits threads by ticket: from a count of 1, ticket 0 passes at once and ticket 1 waits until
 * up() raises `granted_` to 2.
 */
#include "platform/Semaphore.h"

#include <mutex>

namespace qeva {

Semaphore::~Semaphore() {
    std::lock_guard lock(signal_);
    closing_ = true;
    signal_.signal();
    while (waiting_ > 0) signal_.wait();
}

void Semaphore::up() {
    std::lock_guard lock(signal_);
    ++granted_;
    signal_.signal();
}

void Semaphore::down() {
    std::lock_guard lock(signal_);
    const uint64_t ticket = tickets_++;
    ++waiting_;
    while (ticket >= granted_ && !closing_) signal_.wait();
    --waiting_;
    // Wakes the destructor to see the lowered `waiting_`.
    if (closing_) signal_.signal();
}

} // namespace qeva
