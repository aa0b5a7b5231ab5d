#pragma once

#include <cstdint>

#include "platform/Time.h"

namespace qeva {

/// How a thread competes for the processor. `medium` to `highest` are real-time priorities, which
/// most systems refuse to ordinary users. `low` is for background work: when it wakes up, it waits
/// for those that run, such as the host's audio thread.
enum class ThreadPriority : uint32_t { normal, low, medium, high, highest };

/// One thread of the operating system.
class Thread {
public:
    static constexpr uint64_t unknownID = ~uint64_t(0);

    Thread();
    /// Joins.
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Runs entry(argument) on a new thread. Returns 0 or the system's error.
    int start(void (*entry)(void*), void* argument);
    /// Waits for the thread to end, if one was started.
    void join();

    /// The system's id of the thread; `unknownID` until it runs.
    uint64_t getID() const;

    /// Returns 0 or the system's error; after an error the thread keeps the priority it had.
    int setPriority(ThreadPriority priority);
    /// Restricts the thread to the processors whose bits are set; all bits lift every restriction.
    /// False when the system refuses.
    bool setAffinity(uint64_t mask);

    /// These concern the calling thread.
    static uint64_t getCurrentID();
    /// The system keeps the first 15 characters.
    static void setName(const char* name);
    static void sleep(Time duration);
    static void yield();

private:
    struct Wrapper;
    Wrapper* const wrapper_;
};

} // namespace qeva
