#pragma once

namespace qeva {

struct PropagationPair;

/// Fills a pair's partitions from its energy histogram, so that a pair that is promoted to
/// convolution starts with the reverberation that it has gathered. Each bin's energy is spread
/// evenly over its samples.
void copyBinnedIRToPartitionedIR(PropagationPair& pair);

} // namespace qeva
