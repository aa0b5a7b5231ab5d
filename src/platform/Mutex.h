#pragma once

namespace qeva {

/// A lock for one thread at a time, not recursive. Hold it with `std::lock_guard`. Its holder runs
/// with the priority of the real-time threads that wait for it.
class Mutex {
public:
    Mutex();
    ~Mutex();
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    /// Both return 0 or the system's error.
    int lock();
    int unlock();
    /// True when it took the mutex; never waits.
    bool tryLock();

private:
    struct Record;
    Record* const record_;
};

} // namespace qeva
