#pragma once

#include <pthread.h>

namespace qeva {

/// Initialises a mutex with priority inheritance, where the system has it. The audio thread shares
/// locks with threads of low priority. They hold them for microseconds, but on a busy machine one
/// that is preempted meanwhile would keep the audio thread waiting for whole blocks.
inline void initializeInheritingMutex(pthread_mutex_t& mutex) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    if (pthread_mutex_init(&mutex, &attributes) != 0) pthread_mutex_init(&mutex, nullptr);
    pthread_mutexattr_destroy(&attributes);
}

} // namespace qeva
