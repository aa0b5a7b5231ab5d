/*
 * Tests the semaphore, both mutexes and the thread class with real threads, and reads their state
 * back from the system through /proc and the scheduler calls. Where order matters, a test waits
 * for a thread to be asleep or for a semaphore before it goes on. Several tests rely on the
 * destructor of Thread or of a std::async future to wait for the thread's end, so the order in
 * which locals and members are declared matters. What needs real-time rights accepts a refusal.
 */
#include <gtest/gtest.h>
#include <sched.h>

#include <cerrno>
#include <fstream>
#include <future>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "CountingAllocator.h"
#include "platform/Atomic.h"
#include "platform/Mutex.h"
#include "platform/RecursiveMutex.h"
#include "platform/Semaphore.h"
#include "platform/Thread.h"

namespace {

using qeva::Atomic;
using qeva::Mutex;
using qeva::RecursiveMutex;
using qeva::Semaphore;
using qeva::Thread;
using qeva::ThreadPriority;
using qeva::Time;

/// A thread that waits for a semaphore and then writes its number down.
struct Waiter {
    Waiter(Semaphore& semaphore, int number, std::vector<int>& passed, Mutex& lock)
        : semaphore(semaphore), number(number), passed(passed), lock(lock) {
        EXPECT_EQ(thread.start(run, this), 0);
    }

    static void run(void* pointer) {
        Waiter& self = *static_cast<Waiter*>(pointer);
        self.semaphore.down();
        std::lock_guard lock(self.lock);
        self.passed.push_back(self.number);
    }

    /// Returns once the system has shown the thread asleep several times in a row.
    void waitUntilAsleep() const {
        // One sleeping state proves little, since the thread may be held up briefly before it
        // reaches the semaphore; any other state starts the count again.
        for (int inARow = 0; inARow < 5; Thread::sleep(Time{1'000'000})) {
            std::ifstream stat("/proc/self/task/" + std::to_string(thread.getID()) + "/stat");
            std::string line;
            std::getline(stat, line);
            // The thread's name stands in parentheses and may itself contain one, so the last is
            // searched for. The state letter follows after a space, and S means asleep.
            const size_t name = line.rfind(')');
            inARow = name != line.npos && line[name + 2] == 'S' ? inARow + 1 : 0;
        }
    }

    Semaphore& semaphore;
    const int number;
    std::vector<int>& passed;
    Mutex& lock;
    // Declared last, so it is destroyed first, while the members that run uses still exist.
    Thread thread;
};

TEST(Semaphore, AdmitsInOrderOfArrivalAndReleasesTheRestAtItsEnd) {
    CountingAllocator counting;
    Mutex lock;
    std::vector<int> passed;
    auto semaphore = std::make_unique<Semaphore>(1);
    // Takes the one free place, so all the waiters have to sleep.
    semaphore->down();

    std::vector<std::unique_ptr<Waiter>> waiters;
    for (int i = 0; i < 4; ++i) {
        waiters.push_back(std::make_unique<Waiter>(*semaphore, i, passed, lock));
        // The next waiter starts once this one sleeps, which fixes the order of arrival as 0, 1,
        // 2, 3.
        waiters.back()->waitUntilAsleep();
    }
    for (int i = 0; i < 2; ++i) {
        semaphore->up();
        // One up admits one waiter, and the join makes sure that its number is written before the
        // check.
        waiters[i]->thread.join();
        std::lock_guard guard(lock);
        EXPECT_EQ(passed.size(), size_t(i + 1));
        EXPECT_EQ(passed.back(), i);
    }
    // Waiters 2 and 3 still sleep here. The semaphore's end has to let them through, or clearing
    // the list would wait forever.
    semaphore.reset();
    waiters.clear();
    EXPECT_EQ(passed.size(), 4u);
}

TEST(Mutex, AdmitsOneThread) {
    CountingAllocator counting;
    struct Shared {
        Mutex mutex;
        int sum = 0;
    } shared;
    const auto add = [](void* pointer) {
        Shared& shared = *static_cast<Shared*>(pointer);
        for (int i = 0; i < 10000; ++i) {
            std::lock_guard lock(shared.mutex);
            // Refused even to the thread that holds it: this mutex is not recursive.
            EXPECT_FALSE(shared.mutex.tryLock());
            ++shared.sum;
        }
    };
    {
        // The end of this scope waits for both threads, so the sum is read when neither adds any
        // more.
        Thread threads[2];
        for (Thread& thread : threads) EXPECT_EQ(thread.start(add, &shared), 0);
    }
    EXPECT_EQ(shared.sum, 20000);
}

TEST(RecursiveMutex, AdmitsOthersOnceItIsReleasedAsOftenAsTaken) {
    RecursiveMutex mutex;
    // Asks from another thread, since the owner itself could take the mutex again at any time.
    const auto isFree = [&] {
        return std::async(std::launch::async,
                          [&] {
                              const bool taken = mutex.tryLock();
                              if (taken) mutex.unlock();
                              return taken;
                          })
            .get();
    };
    mutex.lock();
    mutex.lock();
    EXPECT_FALSE(isFree());
    mutex.unlock();
    EXPECT_FALSE(isFree());
    mutex.unlock();
    EXPECT_TRUE(isFree());
}

TEST(Mutex, AdmitsAWaiterBesideAThreadThatTakesItAgainAtOnce) {
    Mutex mutex;
    Atomic<bool> isAdmitted = false;
    mutex.lock();
    auto waiter = std::async(std::launch::async, [&] {
        std::lock_guard lock(mutex);
        isAdmitted = true;
    });
    // Far more often than it takes, since a busy machine may let the waiter run late.
    for (int i = 0; i < 400 && !isAdmitted; ++i) {
        Thread::sleep(Time{50'000'000});
        // A mutex that let the running thread win here would keep the waiter out for all 400
        // rounds, about 20 seconds.
        mutex.unlock();
        mutex.lock();
    }
    EXPECT_TRUE(isAdmitted);
    // Has to come before the future's destructor, which waits for a thread that may still want the
    // lock.
    mutex.unlock();
}

/// The calling thread's, as the system shows it: negative while it runs in real time.
int priorityNow() {
    std::ifstream stat("/proc/thread-self/stat");
    std::string line, field;
    std::getline(stat, line);
    std::istringstream fields(line.substr(line.rfind(')') + 1));
    // The first word after the name is field 3, the state; field 18 is the priority.
    for (int number = 3; number <= 18; ++number) fields >> field;
    return std::stoi(field);
}

TEST(Mutex, LendsItsHolderThePriorityOfARealTimeThread) {
    // The second policy carries a flag beside its value, so comparing it with SCHED_RR alone would
    // not recognise real time.
    for (int policy : {SCHED_FIFO, SCHED_RR | SCHED_RESET_ON_FORK}) {
        Mutex mutex;
        Atomic<bool> isRefused = false;
        std::future<void> waiter; // ends after the lock
        std::lock_guard lock(mutex);
        waiter = std::async(std::launch::async, [&] {
            const sched_param lowest{1};
            isRefused = sched_setscheduler(0, policy, &lowest) != 0;
            std::lock_guard lock(mutex);
        });
        const Time start = Time::getCurrent();
        // The loan comes once the waiter is blocked on the mutex, at a moment this thread cannot
        // know, so it polls for up to 20 seconds.
        while (priorityNow() >= 0 && !isRefused && (Time::getCurrent() - start).seconds() < 20)
            Thread::sleep(Time{1'000'000});
        if (isRefused) GTEST_SKIP() << "the system allows no real-time threads";
        EXPECT_LT(priorityNow(), 0);
    }
}

/// A thread that lives until the end of the test.
class RunningThread : public testing::Test {
protected:
    RunningThread() {
        EXPECT_EQ(thread.start(run, this), 0);
        // Returns after the thread has written ownID, so the tests may read it without a lock.
        running.down();
        id = pid_t(thread.getID());
    }
    // Lets the thread run to its end before the members, the thread first, are destroyed.
    ~RunningThread() override { finish.up(); }

    static void run(void* pointer) {
        auto& self = *static_cast<RunningThread*>(pointer);
        self.ownID = Thread::getCurrentID();
        self.running.up();
        self.finish.down();
    }

    Semaphore running, finish;
    uint64_t ownID = 0;
    pid_t id = 0;
    Thread thread;
};

TEST_F(RunningThread, TellsItsID) {
    EXPECT_EQ(thread.getID(), ownID);
    EXPECT_NE(ownID, Thread::getCurrentID());
    EXPECT_EQ(thread.start(run, this), EBUSY);
}

TEST_F(RunningThread, TakesAPriorityOrKeepsTheOneItHas) {
    const struct {
        ThreadPriority priority;
        int policy, value;
    } cases[] = {
        {ThreadPriority::medium, SCHED_RR, 50},    {ThreadPriority::high, SCHED_RR, 99},
        {ThreadPriority::highest, SCHED_FIFO, 99}, {ThreadPriority::low, SCHED_BATCH, 0},
        {ThreadPriority::normal, SCHED_OTHER, 0},
    };
    // The real-time priorities come first: if they are refused, the thread still has the
    // SCHED_OTHER it started with, as the checks expect.
    for (const auto& [priority, policy, value] : cases) {
        const int error = thread.setPriority(priority);
        sched_param parameters;
        sched_getparam(id, &parameters);
        EXPECT_EQ(sched_getscheduler(id), error ? SCHED_OTHER : policy);
        EXPECT_EQ(parameters.sched_priority, error ? 0 : value);
        // Only a real-time priority may be refused, and only for lack of permission.
        EXPECT_TRUE(error == 0 || (error == EPERM && value > 0));
    }
    // A thread that was never started has nothing to set.
    EXPECT_EQ(Thread().setPriority(ThreadPriority::low), ESRCH);
}

TEST_F(RunningThread, StaysOnTheProcessorsOfItsMask) {
    cpu_set_t all, now;
    sched_getaffinity(id, sizeof(all), &all);
    int processor = 0;
    while (!CPU_ISSET(processor, &all)) ++processor;
    // A mask has 64 bits, one for each of the processors 0 to 63.
    if (processor >= 64) GTEST_SKIP() << "no processor that a mask can name";

    EXPECT_TRUE(thread.setAffinity(uint64_t(1) << processor));
    // An empty mask is refused and must leave the one set before, as the count of 1 below shows.
    EXPECT_FALSE(thread.setAffinity(0));
    sched_getaffinity(id, sizeof(now), &now);
    EXPECT_EQ(CPU_COUNT(&now), 1);
    EXPECT_TRUE(CPU_ISSET(processor, &now));

    // Names processors that the machine may not have, which must not make the call fail.
    EXPECT_TRUE(thread.setAffinity(~uint64_t(0)));
    sched_getaffinity(id, sizeof(now), &now);
    EXPECT_GE(CPU_COUNT(&now), CPU_COUNT(&all));
    EXPECT_FALSE(Thread().setAffinity(1));
}

TEST(Thread, SleepsAtLeastAsLongAsAsked) {
    // A negative or zero time has to return rather than wait. 1500 is no whole number of
    // microseconds, so rounding it down could end the sleep too early.
    for (int64_t nanoseconds : {-1'000'000'000, 0, 1500, 3'000'000}) {
        const Time start = Time::getCurrent();
        Thread::sleep(Time{nanoseconds});
        EXPECT_GE((Time::getCurrent() - start).nanoseconds, nanoseconds);
    }
}

} // namespace
