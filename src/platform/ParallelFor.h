#pragma once

#include "platform/ThreadPool.h"

namespace qeva {

/// Calls work(0) to work(count − 1), each on some thread of the pool, and waits for all of them.
/// Without a pool, or with one that has no threads, the calling thread does them in order.
template <typename Work>
void parallelFor(ThreadPool* pool, size_t count, const Work& work) {
    if (!pool || pool->getThreadCount() == 0) {
        for (size_t i = 0; i < count; ++i) work(i);
        return;
    }
    struct Job : ThreadPool::Job {
        Job(const Work& work, size_t index) : work(work), index(index) {}
        void execute() override { work(index); }

        const Work& work;
        const size_t index;
    };
    ThreadPool::Deadline deadline;
    ArrayList<Job> jobs;
    jobs.resize(count);
    for (size_t i = 0; i < count; ++i) {
        Job* job = jobs.addNew(work, i);
        job->deadline = &deadline;
        pool->addJob(job);
    }
    deadline.wait();
}

} // namespace qeva
