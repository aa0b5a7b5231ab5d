/*
 * Runs a caller's function on a POSIX thread, through an allocated record that both threads share.
 * start() fills the record and launches the thread, which stores its system id before it enters
 * the function; join() waits for the end and lets the object start again. The started flag gates
 * join, priority and affinity. It is a plain bool, so start() and join() must not overlap with
 * each other or with calls that read it.
 */
#include "platform/Thread.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <thread>

#include "platform/Allocator.h"
#include "platform/Atomic.h"

namespace qeva {

struct Thread::Wrapper {
    pthread_t handle = 0;
    // Atomic because the new thread writes it while others may call getID(). Just after start()
    // returns it can still be unknownID.
    Atomic<uint64_t> id = unknownID;
    void (*entry)(void*) = nullptr;
    void* argument = nullptr;
    bool started = false;

    static void* entryPoint(void* pointer) {
        Wrapper& thread = *static_cast<Wrapper*>(pointer);
        thread.id = getCurrentID();
        thread.entry(thread.argument);
        return nullptr;
    }
};

Thread::Thread() : wrapper_(Allocator::create<Wrapper>()) {}

Thread::~Thread() {
    join();
    Allocator::destroy(wrapper_);
}

int Thread::start(void (*entry)(void*), void* argument) {
    // A thread that has ended but wasn't joined still counts as started, and is refused too.
    if (wrapper_->started) return EBUSY;
    // Both must be set before pthread_create, as the new thread may read them at once.
    wrapper_->entry = entry;
    wrapper_->argument = argument;
    const int error = pthread_create(&wrapper_->handle, nullptr, Wrapper::entryPoint, wrapper_);
    wrapper_->started = error == 0;
    return error;
}

void Thread::join() {
    if (!wrapper_->started) return;
    pthread_join(wrapper_->handle, nullptr);
    wrapper_->started = false;
}

// After join() this is still the ended thread's id, until a next one stores its own.
uint64_t Thread::getID() const { return wrapper_->id; }

int Thread::setPriority(ThreadPriority priority) {
    if (!wrapper_->started) return ESRCH;
    // One of low priority doesn't interrupt others when it wakes up, such as a game's mixer.
    int policy = priority == ThreadPriority::low ? SCHED_BATCH : SCHED_OTHER;
    // The policies that aren't real-time accept no priority but 0.
    sched_param parameters{};
    if (priority == ThreadPriority::medium || priority == ThreadPriority::high) {
        policy = SCHED_RR;
        parameters.sched_priority = sched_get_priority_max(policy);
        // Halfway through the policy's range: on Linux, 1 to 99 gives (1 + 99) / 2 = 50.
        if (priority == ThreadPriority::medium)
            parameters.sched_priority =
                (sched_get_priority_min(policy) + parameters.sched_priority) / 2;
    } else if (priority == ThreadPriority::highest) {
        policy = SCHED_FIFO;
        parameters.sched_priority = sched_get_priority_max(policy);
    }
    return pthread_setschedparam(wrapper_->handle, policy, &parameters);
}

bool Thread::setAffinity(uint64_t mask) {
    if (!wrapper_->started) return false;
    cpu_set_t processors;
    CPU_ZERO(&processors);
    // Mask 5 picks processors 0 and 2. The set has more places than the mask has bits, and a shift
    // by 64 or more is undefined, hence the test of i; all bits set picks the processors beyond 63
    // too.
    for (unsigned i = 0; i < CPU_SETSIZE; ++i)
        if (mask == ~uint64_t(0) || (i < 64 && (mask >> i & 1))) CPU_SET(i, &processors);
    return pthread_setaffinity_np(wrapper_->handle, sizeof(processors), &processors) == 0;
}

uint64_t Thread::getCurrentID() { return uint64_t(gettid()); }

void Thread::setName(const char* name) {
    char kept[16]; // pthread_setname_np refuses a longer one
    std::snprintf(kept, sizeof(kept), "%s", name);
    pthread_setname_np(pthread_self(), kept);
}

void Thread::sleep(Time duration) {
    std::this_thread::sleep_for(std::chrono::nanoseconds(duration.nanoseconds));
}

void Thread::yield() { sched_yield(); }

} // namespace qeva
