#pragma once

#include "scene/PropagationScene.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

/// Takes the direct sound of the sources that keep a record of their own.
class OwnDirectIRSink {
public:
    /// The record is finished, and lent only for this call.
    virtual void store(const PropagationSource& source, const PropagationListener& listener,
                       const DirectIR& record) = 0;

    /// Where the tracer builds each of these records.
    DirectIR& scratch;

protected:
    explicit OwnDirectIRSink(DirectIR& scratch) : scratch(scratch) {}
    ~OwnDirectIRSink() = default;
};

/// The direct sound of one pair, to be traced.
struct DirectRequest {
    const PropagationScene& scene;
    const PropagationListener& listener;
    const Cluster& cluster;
    /// Gets its record, which is left without bins unless a member has the flag DirectPaths, and
    /// its members' energies.
    PropagationPair& pair;
    /// For each member. A point takes one ray, a sphere a share of these by its apparent size, and
    /// shapes two or four times as many.
    uint32_t rayCount;
    OwnDirectIRSink& ownRecords;
};

/// Finds the sound that goes straight from a pair's sources to its listener: how much of it arrives
/// in each band through the walls between them (occlusion), from where, how late and with what
/// Doppler shift.
class DirectPathTracer {
public:
    /// The same request in the same scene gives the same records, so a still scene sounds still.
    /// It allocates only for a record that has never had bins.
    static void traceDirectPaths(const DirectRequest& request);

    /// One source alone, for its own record.
    static void traceSource(const PropagationScene& scene, const PropagationListener& listener,
                            const PropagationSource& source, uint32_t rayCount,
                            OwnDirectIRSink& ownRecords);

    /// The energy that these would find of one source, over all bands.
    static float traceEnergy(const PropagationScene& scene, const PropagationListener& listener,
                             const PropagationSource& source, uint32_t rayCount);
};

} // namespace qeva
