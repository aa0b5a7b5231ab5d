/*
 * Sets up the threads and records for one background half, before any work is split.
 */
#include "engine/Workers.h"

#include <algorithm>

#include "scene/Tuning.h"

namespace qeva {

void Workers::prepare(const UpdateSettings& settings) {
    count_ = settings.threadCount;
    if (count_ >= 2) {
        if (pool_.getThreadCount() != count_) pool_.setThreadCount(count_);
        count_ = pool_.getThreadCount(); // the system may have fewer to give
    }
    count_ = std::max<size_t>(count_, 1);

    // Records are only added, and seeded only when new. Record 2 starts 2 * generatorCount past
    // the first seed, which keeps the generators' seeds apart.
    while (records_.size() < count_) {
        const uint32_t index = records_.addNew();
        if (settings.has(qevAudioContextFlag_FixedRandomSeed))
            records_[index].seed(tuning::firstWorkerSeed +
                                 index * WorkerThreadData::generatorCount);
    }
}

} // namespace qeva
