#pragma once

#include <cstddef>
#include <cstdint>
#include <queue>

#include "platform/ArrayList.h"
#include "platform/Atomic.h"
#include "platform/Mutex.h"
#include "platform/Signal.h"
#include "platform/Thread.h"

namespace qeva {

/// Background threads that run queued jobs: the highest priority first, equal ones in the order in
/// which they were added. Jobs run with denormal numbers treated as zero.
///
/// A job may add jobs to its own pool and ask for its thread's index and the thread count. It must
/// neither wait for other jobs of that pool nor change the pool's threads.
class ThreadPool {
public:
    /// Lets a thread wait for a group of jobs. It may be destroyed as soon as `wait` has returned.
    class Deadline {
    public:
        /// Returns when every job added with this deadline has finished or was dropped.
        void wait();

    private:
        friend class ThreadPool;
        void finishOne();

        Atomic<int> count_;
        Signal signal_;
    };

    /// A piece of work. The pool neither owns nor copies it, and doesn't touch it once `execute`
    /// runs: a job may destroy itself, or add itself again.
    class Job {
    public:
        virtual ~Job() = default;
        virtual void execute() = 0;

        /// Both are read when the job is added.
        Deadline* deadline = nullptr;
        float priority = 1.0f;
    };

    static constexpr size_t notAWorker = ~size_t(0);

    /// The name must outlive the pool.
    explicit ThreadPool(const char* name, size_t threadCount = 0);
    /// Lets running jobs finish and drops the queued ones.
    ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    /// Starts threads, or stops some after the jobs they are running. The count stays lower when
    /// the system has no more threads to give. Without threads, jobs stay queued.
    void setThreadCount(size_t count);
    size_t getThreadCount() const { return threadCount_; }
    /// The calling thread's place among this pool's threads, or `notAWorker`.
    size_t getCurrentThreadIndex() const;

    /// These apply to the present threads and to later ones.
    void setPriority(ThreadPriority priority);
    /// False when the system refuses it for a present thread.
    bool setAffinity(uint64_t mask);

    /// A job added n times runs n times, perhaps at the same time.
    void addJob(Job* job);
    /// Waits until nothing is queued or running.
    void finishJobs();
    /// Drops the queued jobs; their deadlines count them as finished.
    void clearJobs();

private:
    class Worker;

    struct SortableJob {
        Job* job;
        Deadline* deadline;
        float priority;
        uint64_t sequence;

        bool operator<(const SortableJob& other) const {
            return priority != other.priority ? priority < other.priority
                                              : sequence > other.sequence;
        }
    };

    bool addWorker();
    bool takeJob(const Worker& worker, SortableJob& next);
    void pollQueue() const;
    void finish(const SortableJob& done);

    const char* const name_;

    Mutex workersLock_; // guards the workers and what is applied to new ones
    ArrayList<Worker*> workers_;
    ThreadPriority priority_ = ThreadPriority::normal;
    uint64_t affinity_ = ~uint64_t(0);
    Atomic<size_t> threadCount_;

    Signal wake_; // guards the queue and the workers' quit flags
    std::priority_queue<SortableJob> queue_;
    uint64_t sequence_ = 0;
    Atomic<size_t> queued_;

    Deadline pending_; // every job that is queued or running
};

} // namespace qeva
