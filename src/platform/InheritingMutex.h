#pragma once

#include <pthread.h>

namespace qeva {

/// What `Mutex` and `RecursiveMutex` are made of. Its holder runs with the priority of the
/// real-time threads that wait for it: otherwise one that is preempted on a busy machine would keep
/// the audio thread waiting for whole blocks.
class InheritingMutex {
public:
    explicit InheritingMutex(int type = PTHREAD_MUTEX_NORMAL);
    ~InheritingMutex() { pthread_mutex_destroy(&mutex_); }
    InheritingMutex(const InheritingMutex&) = delete;
    InheritingMutex& operator=(const InheritingMutex&) = delete;

    /// Both return 0 or the system's error.
    int lock();
    int unlock() { return pthread_mutex_unlock(&mutex_); }
    /// True when it took the mutex; never waits.
    bool tryLock() { return pthread_mutex_trylock(&mutex_) == 0; }

private:
    pthread_mutex_t mutex_;
};

} // namespace qeva
