#pragma once

#include "platform/PersistentPool.h"
#include "platform/ThreadPool.h"
#include "scene/UpdateSettings.h"
#include "scene/WorkerThreadData.h"

namespace qeva {

/// The threads among which a background half splits its work, and a record for each. All scenes of
/// a context share them: they belong to whoever holds the update lock.
class Workers {
public:
    Workers() { pool_.setPriority(ThreadPriority::low); }

    /// Follows the thread count of an update. Records and idle threads stay when it falls to 1.
    void prepare(const UpdateSettings& settings);

    /// How many this update uses: at least 1, and as many as the pool has threads unless it is 1.
    size_t count() const { return count_; }
    /// The half does the work itself with record 0, and queues no jobs.
    bool isInline() const { return count_ < 2; }

    /// A record never moves.
    WorkerThreadData& operator[](size_t index) { return records_[uint32_t(index)]; }
    /// For a job of the pool: the record of its thread.
    WorkerThreadData& current() { return (*this)[pool_.getCurrentThreadIndex()]; }

    ThreadPool& pool() { return pool_; }

private:
    PersistentPool<WorkerThreadData, 0, uint32_t, AlignedAllocator<64>> records_;
    size_t count_ = 0;
    ThreadPool pool_{"QEVA Worker"}; ///< last, so that its threads end before the records go
};

} // namespace qeva
