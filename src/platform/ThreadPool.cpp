#include "platform/ThreadPool.h"

#include <cstdio>
#include <mutex>

#include "platform/DenormalGuard.h"

namespace qeva {

namespace {

/// A few times what it takes to fall asleep and be woken.
constexpr Time longestPoll{50'000};

} // namespace

class ThreadPool::Worker {
public:
    Worker(ThreadPool& pool, size_t index) : pool(pool), index(index) {}

    static void entry(void* worker) { static_cast<Worker*>(worker)->run(); }

    static thread_local const Worker* current;

    ThreadPool& pool;
    const size_t index;
    bool quit = false;
    Thread thread; // the last member: it joins before the others go

private:
    void run() {
        const DenormalGuard denormalsAreZero;
        current = this;
        char name[32];
        std::snprintf(name, sizeof(name), "%s #%d", pool.name_, int(index));
        Thread::setName(name);

        SortableJob next;
        while (pool.takeJob(*this, next)) {
            next.job->execute();
            pool.finish(next);
        }
    }
};

thread_local const ThreadPool::Worker* ThreadPool::Worker::current = nullptr;

void ThreadPool::Deadline::wait() {
    // Takes the lock even when the count is 0 already: the last finishOne() may still hold it.
    std::lock_guard lock(signal_);
    while (count_ > 0) signal_.wait();
}

void ThreadPool::Deadline::finishOne() {
    std::lock_guard lock(signal_);
    if (--count_ == 0) signal_.signal();
}

ThreadPool::ThreadPool(const char* name, size_t threadCount) : name_(name) {
    setThreadCount(threadCount);
}

ThreadPool::~ThreadPool() {
    setThreadCount(0);
    clearJobs();
}

void ThreadPool::setThreadCount(size_t count) {
    std::lock_guard lock(workersLock_);
    while (workers_.size() < count && addWorker()) {
    }
    if (workers_.size() > count) {
        {
            std::lock_guard queueLock(wake_);
            for (size_t i = count; i < workers_.size(); ++i) workers_[i]->quit = true;
            wake_.signal();
        }
        while (workers_.size() > count) Allocator::destroy(workers_.removeLast());
    }
    threadCount_ = workers_.size();
}

bool ThreadPool::addWorker() {
    Worker* worker = Allocator::create<Worker>(*this, workers_.size());
    threadCount_ = workers_.size() + 1; // a job that waits for the thread may ask for it
    if (worker->thread.start(Worker::entry, worker) != 0) {
        Allocator::destroy(worker);
        return false;
    }
    // Also when they are the defaults: a thread inherits both from the one that starts it, which
    // may be a real-time thread or bound to one processor.
    worker->thread.setPriority(priority_);
    worker->thread.setAffinity(affinity_);
    workers_.addNew(worker);
    return true;
}

size_t ThreadPool::getCurrentThreadIndex() const {
    const Worker* worker = Worker::current;
    return worker && &worker->pool == this ? worker->index : notAWorker;
}

void ThreadPool::setPriority(ThreadPriority priority) {
    std::lock_guard lock(workersLock_);
    priority_ = priority;
    for (Worker* worker : workers_) worker->thread.setPriority(priority);
}

bool ThreadPool::setAffinity(uint64_t mask) {
    std::lock_guard lock(workersLock_);
    affinity_ = mask;
    bool accepted = true;
    for (Worker* worker : workers_) accepted &= worker->thread.setAffinity(mask);
    return accepted;
}

void ThreadPool::addJob(Job* job) {
    {
        std::lock_guard lock(wake_);
        queue_.push({job, job->deadline, job->priority, sequence_++});
        ++queued_;
        ++pending_.count_;
        if (job->deadline) ++job->deadline->count_;
    }
    wake_.signalOne();
}

void ThreadPool::finishJobs() { pending_.wait(); }

void ThreadPool::clearJobs() {
    std::lock_guard lock(wake_);
    for (; !queue_.empty(); queue_.pop()) {
        --queued_;
        finish(queue_.top());
    }
}

bool ThreadPool::takeJob(const Worker& worker, SortableJob& next) {
    pollQueue();
    std::lock_guard lock(wake_);
    while (queue_.empty() && !worker.quit) wake_.wait();
    if (worker.quit) return false;
    next = queue_.top();
    queue_.pop();
    --queued_;
    return true;
}

/// While other jobs run, more of the same burst is often on its way, and looking for it costs less
/// time than falling asleep and being woken. Not for long, though: the game wants its processors.
void ThreadPool::pollQueue() const {
    const Time start = Time::getCurrent();
    while (queued_ == 0 && pending_.count_ > 0 && Time::getCurrent() - start < longestPoll)
        Thread::yield();
}

void ThreadPool::finish(const SortableJob& done) {
    if (done.deadline) done.deadline->finishOne();
    pending_.finishOne();
}

} // namespace qeva
