#pragma once

#include "engine/Workers.h"
#include "render/Renderer.h"

namespace qeva {

/// Shares the impulse responses of an update among the workers, a pair to each job. Like the
/// workers, it belongs to whoever holds the update lock.
class IRJobs {
public:
    IRJobs(Renderer& renderer, Crossover& crossover, Workers& workers)
        : renderer_(renderer), crossover_(crossover), workers_(workers) {}

    /// Builds all that the renderer waits for, and returns when it has them.
    void run();

private:
    struct IRJob : ThreadPool::Job {
        IRJob(IRJobs& owner, const Renderer::PairIR& ir) : owner(owner), ir(ir) {
            deadline = &owner.deadline_;
        }
        void execute() override { owner.renderer_.updatePairIR(ir, owner.workers_.current().ir); }

        IRJobs& owner;
        const Renderer::PairIR& ir;
    };

    Renderer& renderer_;
    Crossover& crossover_;
    Workers& workers_;
    ArrayList<IRJob> jobs_;
    ThreadPool::Deadline deadline_;
};

} // namespace qeva
