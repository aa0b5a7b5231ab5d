#pragma once

#include "engine/Workers.h"
#include "scene/PropagationScene.h"
#include "scene/SceneEntries.h"
#include "tracing/PathTracingRequest.h"

namespace qeva {

/// The path tracing of an update's reflected sound: how many paths leave each source and listener,
/// how the workers share them, and how what they find reaches the pairs. Like the workers, it
/// belongs to whoever holds the update lock.
class IndirectTracing {
public:
    explicit IndirectTracing(Workers& workers) : workers_(workers) {}

    /// Adds one update's paths to the pairs of the background's copy. Pairs that are to have no
    /// reflected sound lose what they had.
    void trace(PropagationScene& scene);

    /// Between two background halves: moves each listener's entry towards the ray efficiency that
    /// the last one has measured.
    static void takeOverEfficiencies(const PropagationScene& background,
                                     SceneEntries<SceneListenerData>& entries);

private:
    using Tracer = void (*)(const PathTracingRequest&, IndirectThreadData&);

    struct PathTracingJob : ThreadPool::Job {
        void execute() override;

        IndirectTracing* owner = nullptr;
        Tracer tracer = nullptr;
        PathTracingRequest request;
    };

    void traceSourcePaths(PropagationScene& scene);
    void estimateRayEfficiency(PropagationScene& scene);
    void traceListenerPaths(PropagationScene& scene, Tracer tracer);

    void addJobs(Tracer tracer, PathTracingRequest request);
    void runJobs(const PropagationScene& scene);
    void consumeWhileJobsRun(const PropagationScene& scene);

    void resetRayCounts(uint32_t listenerCount);
    float measuredEfficiency(uint32_t listener, uint32_t pathCount, uint32_t maxBounces);

    Workers& workers_;
    ArrayList<PathTracingJob> jobs_;
    ThreadPool::Deadline deadline_;
    /// Guards the count below and changes of the workers' `pending`.
    Signal signal_;
    size_t runningJobs_ = 0;
};

} // namespace qeva
