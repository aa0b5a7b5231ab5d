#pragma once

#include <cstdint>

namespace qeva {

/// What the sources of one pair are together, as one update saw them. Whoever samples a cluster
/// draws one member evenly and treats that record as if it were alone.
struct Cluster {
    /// The qevAudioSourceFlag_* that any member has.
    uint32_t flags = 0;
    /// That a reflected path is joined to it: the members' mean, and less for a binned pair.
    float indirectProbability = 0;
    /// Makes up for the paths that aren't joined. The drawn member's own comes on top.
    float weightScale = 1;
    float soundPower = 0;  ///< W, of all members
    float maxIRLength = 0; ///< seconds
    /// For single reflections, in seconds: longer in a search for late echoes.
    float maxEchoTime = 0;

    /// Since the last full update, as `PairUpdate` tells it.
    bool hasJumped = false;

    /// Its run in the scene's `clusterMembers`. Only a light refresh can leave it empty.
    uint32_t firstMember = 0;
    uint32_t memberCount = 0;
    /// The run of those whose reflections are traced: all, or without the quiet ones if any sounds.
    /// Those have no say, or a closed door would lend its reflections to the hall behind it.
    uint32_t firstReflected = 0;
    uint32_t reflectedCount = 0;
};

} // namespace qeva
