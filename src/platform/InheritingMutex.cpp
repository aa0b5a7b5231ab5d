#include "platform/InheritingMutex.h"

#include <emmintrin.h>
#include <sched.h>

#include "platform/Thread.h"

namespace qeva {

namespace {

#ifdef __SANITIZE_THREAD__
/// From mere tries, the thread sanitizer doesn't learn the order of locks, and finds no dead-locks.
constexpr int spins = 0;
constexpr Time longestNaps{0};
#else
/// These take about a microsecond. Most holders need no longer, and a nap takes 70.
constexpr int spins = 50;
/// By the clock, since on a busy machine a single nap may take milliseconds.
constexpr Time longestNaps{3'000'000};
#endif
constexpr Time nap{20'000};

bool isRealTimeThread() {
    // Audio threads that got their priority from a system service bear the flag, too.
    const int policy = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
    return policy == SCHED_FIFO || policy == SCHED_RR || policy == SCHED_DEADLINE;
}

} // namespace

InheritingMutex::InheritingMutex(int type) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, type);
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    if (pthread_mutex_init(&mutex_, &attributes) != 0) { // the system can't lend priorities
        pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_NONE);
        pthread_mutex_init(&mutex_, &attributes);
    }
    pthread_mutexattr_destroy(&attributes);
}

/// The system hands such a mutex to the first in its queue. Until an ordinary thread has then woken
/// up, which takes many blocks on a busy machine, all others wait, and the audio thread with them.
/// So ordinary threads queue only when they would starve, beside one that takes it again at once.
int InheritingMutex::lock() {
    for (int tries = 0; tries < spins; ++tries) {
        if (tryLock()) return 0;
        _mm_pause();
    }
    const Time start = Time::getCurrent();
    while (!isRealTimeThread() && Time::getCurrent() - start < longestNaps) {
        Thread::sleep(nap);
        if (tryLock()) return 0;
    }
    return pthread_mutex_lock(&mutex_);
}

} // namespace qeva
