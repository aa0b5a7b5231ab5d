#pragma once

namespace qeva {

/// Lets threads sleep until a condition holds. It brings the lock that guards the condition:
///
///     std::lock_guard lock(signal);               std::lock_guard lock(signal);
///     while (!ready) signal.wait();               ready = true;
///                                                 signal.signal();
class Signal {
public:
    Signal();
    ~Signal();
    Signal(const Signal&) = delete;
    Signal& operator=(const Signal&) = delete;

    void lock();
    void unlock();

    /// Releases the lock, sleeps, and takes the lock again. It may also return without a signal.
    void wait();
    /// Wakes every waiter.
    void signal();
    void signalOne();

private:
    struct Record;
    Record* const record_;
};

} // namespace qeva
