#pragma once

#include <cstddef>
#include <cstdint>

/// The engine's fixed choices, gathered by what they shape. What an application may change is in
/// `UpdateSettings`.
namespace qeva::tuning {

// Threads
constexpr size_t updateThreadCount = 1;
constexpr size_t maxWorkerCount = 64;

// Generators under qevAudioContextFlag_FixedRandomSeed
constexpr size_t sceneSeed = 43;
constexpr size_t noiseSeed = 45;
constexpr size_t firstWorkerSeed = 100;

// Traced energy, in samples at the context's rate
constexpr size_t partitionLength = 512;
constexpr size_t partitionsPerBin = 2;
constexpr uint32_t maxSampleRate = 768000; ///< Hz; partitions take 32 bytes or more for each sample

// Tracing
constexpr size_t minRayCount = 10;       ///< of a source or a listener
constexpr float binnedPathFactor = 0.1f; ///< scales the paths joined to pairs without convolution
constexpr float directIRLength = 1.0f;   ///< metres; the last bin takes all that is farther
constexpr float directBinWidth = 0.1f;   ///< metres
constexpr float rayStartOffset = 1e-4f;  ///< metres off the surface that a ray leaves
/// A source that is lifted onto the ground becomes a sphere of so many metres,
constexpr float liftedRadius = 0.02f;
/// whose reflections make up for its lower half. Above `clusterJoinLevels` it would share no pairs.
constexpr float liftedEnergy = 1.75f;
/// Metres that are free above any ground. What has less above it is the ceiling over a lamp.
constexpr float leastHeadroom = 0.5f;
/// Full updates from one search for late sound to the next,
constexpr uint32_t searchPeriod = 16;
/// and the seconds for which it follows paths to sounds without any reflection, at least.
constexpr float searchIRLength = 1.0f;

// Limits of one update's paths, whatever the application asks for
constexpr uint32_t maxDirectRayCount = 1 << 20; ///< of the budget for a source and a listener
constexpr uint32_t maxPathCount = 1 << 24;      ///< of a listener
constexpr uint32_t maxPathSegments = 1 << 16;   ///< of a path
constexpr uint32_t maxCachedVertices = 1 << 22; ///< of all the paths of a pair's sources

// Quality: both factors stay between these
constexpr float minQuality = 0.01f;
constexpr float maxQuality = 2.0f;

// Pairs of a source and a listener
constexpr size_t convolvedPairsAtFullQuality = 5;
constexpr float minPromotionDelay = 3.0f;  ///< seconds for which the quality must allow more,
constexpr float maxPromotionDelay = 48.0f; ///< and after it has failed to bear them several times
constexpr size_t minEarlyReflections = 8;  ///< shared out by rank, at quality 0
constexpr size_t maxEarlyReflections = 32; ///< at quality 1
constexpr uint32_t maxEarlyReflectionsPerPair = 4;
/// Even when none are left to share out: in the open, nothing else is heard of a hidden sound.
constexpr uint32_t minEarlyReflectionsPerPair = 2;

/// A source that hasn't sounded for so many updates has no say in what is traced for its pair.
constexpr uint32_t quietUpdates = 20;

// Sources that share a pair: they join and part at different values, so that none goes to and fro
constexpr float clusterJoinOverlap = 0.5f;
constexpr float clusterSplitOverlap = 0.1f;
constexpr float clusterJoinAngle = 10.0f;  ///< degrees
constexpr float clusterSplitAngle = 12.0f; ///< degrees
constexpr float clusterAngleFactor = 4.0f; ///< where direct paths aren't heard
constexpr float clusterJoinDepth = 0.5f;   ///< half of it ÷ its distance: 1 m and 3 m may join,
constexpr float clusterSplitDepth = 0.7f;  ///< and 1 m and 5.7 m part
constexpr float clusterJoinLevels = 1.8f;  ///< of a source's energy to the mean, or the inverse
constexpr float clusterSplitLevels = 2.0f;
constexpr float clusterJoinSpeed = 7.0f;    ///< metres per second from the members' mean velocity
constexpr float clusterJoinSkip = 0.02f;    ///< seconds between the delays of a source's two pairs
constexpr float roomBoxResponseTime = 5.0f; ///< seconds after which 1 % of an old room box is left

// Impulse responses, in seconds
constexpr float minIRLength = 0.1f;
constexpr float maxIRLength = 10.0f;
constexpr float irLengthGrowthRate = 1.0f;  ///< for each second that passes
constexpr float irCacheResponseTime = 3.0f; ///< after which old energy is down to 0.0001
/// Of the first after a jump, at least: the last place may have been dry. It grows as fast as the
/// sound since then rings on.
constexpr float jumpIRLength = 1.0f;

// What moves farther than this between two full updates has jumped, unless it flies on as before.
// What was traced at its last place then no longer counts. Other rules for jumps keep the last
// place out of other things:
// - QevHQ::kJumpDistance: the tail and the occlusion of a voice that starts,
// - HRTFEffect::hasJumpedNear: the room's level of a voice that the host has turned up already,
// - RoomAnalyzer::isOutOfReach: the dynamic room,
// - ObservedSpeed::observe: the speed that bears out a Doppler shift,
// - minPreDelayJump: the travel time of sources that report no velocity,
// - RenderPair::setPreDelay: the same of those that report one, from 10 ms on,
// - SyncRenderUpdate.cpp: the speed of a pair whose members part faster than 100 m/s.
constexpr float leastJump = 3.0f;    ///< metres,
constexpr float fastestRide = 60.0f; ///< and so many more for each second between them

// HRTFs, directivities and hearing
constexpr size_t broadbandHRTFLength = 128; ///< samples; twice as many for each octave above 48 kHz
constexpr size_t directivitySHOrder = 9;
constexpr float hearingThresholdMargin = -20.0f; ///< dB added to a listener's hearing threshold

// Rendering, in seconds
constexpr size_t maxBlockFrames = 1024;
constexpr float sourceGainFallTime = 0.05f;
constexpr float sourceGainRiseTime = 0.05f;
constexpr float sourceGainCutTime = 0.005f;   ///< of one that is suddenly near
constexpr float sourceGainReturnTime = 0.15f; ///< of one that is suddenly far, by its new response
constexpr float loopDriftTime = 0.001f;       ///< of one that is running when its source is enabled
constexpr float pairGainRiseTime = 0.05f;
constexpr float pairGainFallTime = 0.2f;
constexpr float modeFadeTime = 1.0f;           ///< between convolution and the network
constexpr float firstResponseFadeTime = 0.05f; ///< of a new pair, from its direct path
constexpr float layoutRampTime = 0.02f;
constexpr float pathGainRampTime = 0.02f;
constexpr float reverbTransitionTime = 0.02f;
constexpr float irTransitionTime = 0.02f;
constexpr float maxPreDelay = 0.2f;
constexpr float minPreDelayJump = 0.05f; ///< towards the listener; what is shorter glides
constexpr float maxPathDelay = 0.2f;
constexpr float maxDelayRate = 0.005f; ///< seconds of delay for each second that passes

// Where more pairs than this ring out at once, those end that have less than this share of their
// energy: 30 dB less.
constexpr size_t maxUnmeteredTails = 16;
constexpr float maskedTailShare = 0.001f;

} // namespace qeva::tuning
