#pragma once

#include "geometry/Range.h"
#include "platform/Atomic.h"
#include "scene/pairs/BinnedIR.h"
#include "scene/pairs/DirectIR.h"
#include "scene/pairs/EarlyIR.h"
#include "scene/pairs/PartitionedFatIR.h"

namespace qeva {

struct SceneSourceData;
struct TransducerPairResult;

/// A member of a pair.
struct PairSource {
    uint32_t sourceId;
    /// Its scene entry, as the latest update has found it by the id; null when it is gone.
    SceneSourceData* data;
    /// The place in that entry's `pairs` that names this pair.
    uint32_t sourcePairIndex;
    /// Of the direct sound, over all bands, as it was last traced.
    float directEnergy = 0.0f;
};

/// One listener, and the sources that stand close together in one room. All that is traced and
/// rendered belongs to a pair, so a crowd costs as much as one voice. A pair never moves, and dies
/// only in a full update.
///
/// Each field but the render index has one owner, as its group below says. The background half
/// takes a pair's members, their power and its listener from its own `PropagationScene`.
struct PropagationPair {
    enum class Mode : uint32_t {
        partitioned = 1, ///< heard by convolution; it keeps partitions besides the other records
        binned = 2,      ///< heard through paths and a reverberation network
    };

    /// The pool must outlive the pair.
    PropagationPair(AlignedPoolAllocator& irPool, const FatIRFormat& format)
        : format(format),
          partitionedIR(irPool, format),
          binnedIR(irPool, format),
          earlyIR(format) {}

    /// The time from which partitions, histogram and early reflections count, in seconds.
    float baseDelay() const { return asyncDirectIR.minDelay; }

    /// For an update that doesn't trace the direct sound.
    void resetDirectIR();

    /// Stored energy follows (1 − weight) × old + weight × new from one update to the next.
    void setSmoothingWeight(float weight);

    /// Empties the three records of reflected sound.
    void resetIndirectIR();

    // Fixed when the pair is made.

    const FatIRFormat format;
    uint32_t poolIndex = 0;
    uint32_t listenerId = 0;
    /// Its source has an output of its own: it stays alone, and is always partitioned.
    bool isForcedPartitioned = false;

    // The caller's thread owns these, and changes them in light refreshes too.

    ArrayList<PairSource, uint32_t> sources;
    /// Around all members.
    math::Range<math::Vector4> bounds;
    /// The mean of the members' room boxes.
    math::Range<math::Vector4> roomBox;
    /// The mean of how the members sound, as `SourceClusters` compares them.
    math::Vector4 levels;
    math::Vector4 velocity; ///< the members' mean, in scene units per second
    DirectIR directIR;
    /// It died in a light refresh and waits for the next full update.
    bool isPendingRemoval = false;
    /// Until its cluster has been built once.
    bool isFirstUpdate = true;

    /// Of its render pair among its listener's, if it has one. The render lock guards it.
    uint32_t renderIndex = ~uint32_t(0);

    // These change only between two background halves; both threads may read them.

    Mode mode = Mode::binned;
    /// Seconds; paths are followed no longer.
    float irLength = 0.0f;
    /// The full updates since it was made or has last jumped, the running one included.
    uint32_t updateCount = 0;
    /// `directIR` as the last full update left it.
    DirectIR asyncDirectIR;

    // The background half owns these while it runs. Only the allowance and the share from motion,
    // `earlyIR.maxSelectedCount` and `earlyIR.motionShare`, belong to the group above.

    PartitionedFatIR partitionedIR;
    BinnedIR binnedIR;
    EarlyIR earlyIR;
    /// Seconds; as long as the sound is audible. `irLength` follows it.
    float targetIRLength = 0.0f;
    /// Of all reflections in all bands. Light refreshes read it meanwhile.
    Atomic<float> reflectedEnergy = 0.0f;
    /// Its members' entries in the result that this update writes, if that lists pairs.
    ArrayList<TransducerPairResult*, uint32_t> results;
};

} // namespace qeva
