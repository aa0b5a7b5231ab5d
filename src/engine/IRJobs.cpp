#include "engine/IRJobs.h"

#include "scene/Crossover.h"

namespace qeva {

void IRJobs::run() {
    const std::span<const Renderer::PairIR> irs = renderer_.pendingIRs();
    // The noise may move as it grows, so it does before any build reads it.
    for (const Renderer::PairIR& ir : irs) growNoiseFor(ir.request.pair, crossover_);

    if (workers_.isInline()) {
        for (const Renderer::PairIR& ir : irs) renderer_.updatePairIR(ir, workers_[0].ir);
        return;
    }
    jobs_.clear();
    for (const Renderer::PairIR& ir : irs) jobs_.addNew(*this, ir);
    for (IRJob& job : jobs_) workers_.pool().addJob(&job);
    deadline_.wait();
}

} // namespace qeva
