/*
 * Runs small jobs on a thread pool while it grows, shrinks, drops jobs or is destroyed. Semaphores
 * hold the workers at known points, so that most outcomes don't hang on timing. What the jobs
 * write to plain variables is read only after finishJobs() or a deadline's wait() has returned,
 * which makes those calls the point of synchronisation.
 */
#include "platform/ThreadPool.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <chrono>
#include <ctime>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "CountingAllocator.h"
#include "platform/Semaphore.h"

namespace {

using qeva::Atomic;
using qeva::Semaphore;
using qeva::Thread;
using qeva::ThreadPool;
using qeva::Time;

// Wraps a function as a job. The pool is given its address, so it has to live until the pool has
// run or dropped it. One job may be queued several times.
struct Job : ThreadPool::Job {
    explicit Job(std::function<void()> work, ThreadPool::Deadline* deadline = nullptr)
        : work(std::move(work)) {
        this->deadline = deadline;
    }
    void execute() override { work(); }

    std::function<void()> work;
};

class ThreadPoolTest : public testing::Test {
    // A member of the fixture outlives the pool in each test's body, so the pool's destruction is
    // counted too.
    CountingAllocator counting_;
};

TEST_F(ThreadPoolTest, ShrinksWhileItsThreadsSleep) {
    ThreadPool pool("test");
    for (int i = 0; i < 200; ++i) {
        pool.setThreadCount(4);
        // Gives the new threads time to fall asleep. The many rounds vary the moment at which the
        // shrinking meets them.
        Thread::sleep(Time{2'000'000});
        const Time start = Time::getCurrent();
        pool.setThreadCount(1);
        // A sleeping thread that missed its wake-up would keep the pool waiting here.
        ASSERT_LT((Time::getCurrent() - start).seconds(), 1.0);
    }
    EXPECT_EQ(pool.getThreadCount(), 1u);

    Atomic<int> runs = 0;
    Job job([&] { ++runs; });
    for (int i = 0; i < 100; ++i) pool.addJob(&job);
    pool.finishJobs();
    EXPECT_EQ(runs, 100);
}

TEST_F(ThreadPoolTest, ShrinksWhileItsThreadsWork) {
    ThreadPool pool("test", 4);
    Semaphore started;
    Atomic<int> finished = 0, later = 0;
    Job slow([&] {
        started.up();
        Thread::sleep(Time{5'000'000});
        // Both must work while the pool waits for this very thread.
        EXPECT_LT(pool.getCurrentThreadIndex(), 4u);
        EXPECT_GE(pool.getThreadCount(), 1u);
        ++finished;
    });
    Job queued([&] {
        EXPECT_LT(pool.getCurrentThreadIndex(), pool.getThreadCount()) << "while others start";
        ++later;
    });
    for (int i = 0; i < 4; ++i) pool.addJob(&slow);
    // Once all four have started, each thread is inside the slow job, and the ten jobs added next
    // find none idle.
    for (int i = 0; i < 4; ++i) started.down();
    for (int i = 0; i < 10; ++i) pool.addJob(&queued);

    // Returns only after the running jobs have ended, so finished can be compared at once. Jobs
    // still queued must outlast the time without threads, and run after the pool has grown again.
    pool.setThreadCount(0);
    EXPECT_EQ(finished, 4);
    pool.setThreadCount(4);
    pool.finishJobs();
    EXPECT_EQ(later, 10);
}

TEST_F(ThreadPoolTest, RunsByPriorityThenInOrder) {
    ThreadPool pool("test", 1);
    Semaphore blocked, release;
    Job blocker([&] {
        blocked.up();
        release.down();
    });
    pool.addJob(&blocker);
    // The only thread is now held by the blocker, so nothing else runs until all five entries are
    // queued.
    blocked.down();

    std::vector<int> order;
    Job first([&] { order.push_back(1); }), second([&] { order.push_back(2); }),
        third([&] { order.push_back(3); }), fourth([&] { order.push_back(4); });
    const auto add = [&](Job& job, float priority) {
        job.priority = priority;
        pool.addJob(&job);
    };
    add(first, 1);
    add(second, 3);
    add(third, 3);
    add(fourth, 2);
    add(first, 4); // again, while it is queued
    release.up();
    pool.finishJobs();
    // Each entry keeps the priority it was added with. The second entry of first, at 4, runs
    // before the two at 3 and the one at 2, while its earlier entry stays last at 1.
    EXPECT_EQ(order, (std::vector{1, 2, 3, 4, 1}));
}

TEST_F(ThreadPoolTest, ADeadlineMayEndRightAfterItsWait) {
    ThreadPool pool("test", 2);
    // Beside busy threads, each round waits for the scheduler twice.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    int runs = 0, rounds = 0;
    // The time limit may end the loop early, so runs is compared with the rounds made, not with
    // 20000.
    for (; rounds < 20000 && std::chrono::steady_clock::now() < end; ++rounds) {
        ThreadPool::Deadline deadline;
        Job job([&] { ++runs; }, &deadline);
        pool.addJob(&job);
        // The job and the deadline are destroyed right after this returns, so the worker must be
        // done with both by then.
        deadline.wait();
    }
    EXPECT_EQ(runs, rounds);
}

TEST_F(ThreadPoolTest, JobsMayDestroyThemselves) {
    struct SelfDestroying : ThreadPool::Job {
        explicit SelfDestroying(Atomic<int>& destroyed) : destroyed(destroyed) {}
        ~SelfDestroying() override {
            deadline = nullptr;
            ++destroyed;
        }
        // The job is gone once this returns, so the pool has to take note of the deadline before
        // it runs the job.
        void execute() override { delete this; }
        Atomic<int>& destroyed;
    };
    Atomic<int> destroyed = 0;
    ThreadPool pool("test", 3);
    ThreadPool::Deadline deadline;
    for (int i = 0; i < 1000; ++i) {
        auto* job = new SelfDestroying(destroyed);
        // All thousand jobs share one deadline, whose wait() ends only when the last of them is
        // done.
        job->deadline = &deadline;
        pool.addJob(job);
    }
    deadline.wait();
    EXPECT_EQ(destroyed, 1000);
}

TEST_F(ThreadPoolTest, DroppedJobsCountAsFinished) {
    ThreadPool::Deadline deadline;
    Job job([] { FAIL() << "there is no thread to run it"; }, &deadline);
    {
        ThreadPool pool("test");
        pool.addJob(&job);
        pool.addJob(&job);
        pool.clearJobs();
        pool.finishJobs();
        deadline.wait();
        // This one is still queued when the pool is destroyed, which must count it as finished
        // too, or the last wait() would never end.
        pool.addJob(&job);
    }
    deadline.wait();
}

TEST_F(ThreadPoolTest, KnowsItsThreads) {
    const struct {
        const char* name;
        // Linux allows 15 characters. "QEVA Worker #0" has 14, but "QEVA MeshWorker" fills all 15
        // and leaves no room for a number, so both threads share one name and the set has one
        // entry.
        std::set<std::string> threads;
    } cases[] = {
        {"QEVA Worker", {"QEVA Worker #0", "QEVA Worker #1"}},
        {"QEVA MeshWorker", {"QEVA MeshWorker"}}, // the system's limit
    };
    for (const auto& expected : cases) {
        ThreadPool pool(expected.name, 2), other("other");
        std::string names[2];
        Semaphore started, release;
        Job job([&] {
            pthread_getname_np(pthread_self(), names[pool.getCurrentThreadIndex()].data(), 16);
            EXPECT_EQ(other.getCurrentThreadIndex(), ThreadPool::notAWorker);
            started.up();
            release.down();
        });
        // 15 characters and the terminator make up the 16 bytes that the call above may fill.
        for (std::string& name : names) name.resize(15);
        for (int i = 0; i < 2; ++i) pool.addJob(&job);
        // Neither job may end before both have started. Otherwise one thread could run both, and
        // the other's name would stay empty.
        for (int i = 0; i < 2; ++i) started.down();
        for (int i = 0; i < 2; ++i) release.up();
        pool.finishJobs();
        EXPECT_EQ((std::set<std::string>{names[0].c_str(), names[1].c_str()}), expected.threads);
        EXPECT_EQ(pool.getCurrentThreadIndex(), ThreadPool::notAWorker);
    }
}

TEST_F(ThreadPoolTest, JobsTreatDenormalsAsZero) {
    ThreadPool pool("test", 1);
    float product = 1;
    Job job([&] {
        // 2e-38 is still a normal float, but a tenth of it is denormal. The volatile operands make
        // the worker multiply at run time, under its own floating-point mode.
        volatile float small = 2e-38f, tenth = 0.1f;
        product = small * tenth;
    });
    pool.addJob(&job);
    pool.finishJobs();
    EXPECT_EQ(product, 0.0f);
}

TEST_F(ThreadPoolTest, IdleThreadsLeaveTheProcessorsAlone) {
    ThreadPool pool("test", 4);
    Job brief([] {}), lengthy([] { Thread::sleep(Time{200'000'000}); });
    pool.addJob(&lengthy);
    for (int i = 0; i < 8; ++i) pool.addJob(&brief);
    const std::clock_t before = std::clock(); // the processor time of all threads
    // While the lengthy job sleeps, the other threads and this one have to wait. Any that waited
    // by spinning would add its processor time to the count.
    pool.finishJobs();
    EXPECT_LT(double(std::clock() - before) / CLOCKS_PER_SEC, 0.1);
}

} // namespace
