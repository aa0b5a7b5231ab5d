#include "tracing/DirectPathTracer.h"

#include "dsp/BandsAndOrder.h"
#include "math/Exponential.h"
#include "scene/Directivity.h"
#include "scene/Tuning.h"
#include "tracing/DirectRays.h"

namespace qeva {

namespace {

constexpr uint64_t seed = 42;
constexpr uint32_t binCount = uint32_t(tuning::directIRLength / tuning::directBinWidth + 0.5f);
static_assert(binCount >= 1 && binCount <= DirectIR::maxBinCount);

/// A ray is blocked by this many surfaces, or when the fractions left in its bands add up to less
/// than this.
constexpr int blockingSurfaceCount = 20;
constexpr float blockingThroughput = 1e-6f;

/// The slower of two speeds if they go the same way, and else 0.
float sharedSpeed(float a, float b) {
    if (!(a * b > 0.0f)) return 0.0f;
    return std::abs(a) < std::abs(b) ? a : b;
}

/// Over the rays of one member, or of all.
struct RaySums {
    void add(const RaySums& member) {
        nearestSpeed = minLength < FLT_MAX ? sharedSpeed(nearestSpeed, member.nearestSpeed)
                                           : member.nearestSpeed;
        minLength = std::min(minLength, member.minLength);
        energy += member.energy;
        energyTimesSpeed += member.energyTimesSpeed;
        pathFlags |= member.pathFlags;
    }

    void writeTo(DirectPathSummary& summary, float unitScale, float inverseSpeed) const {
        summary.minDistance = minLength < FLT_MAX ? minLength * unitScale : 0.0f;
        summary.minDelay = summary.minDistance * inverseSpeed;
        // A game that divides by a frame time of 0 hands in velocities that aren't finite.
        const float speed = energy > silentEnergy ? energyTimesSpeed / energy : nearestSpeed;
        const float ratio = speed * unitScale * inverseSpeed;
        summary.dopplerRatio = std::isfinite(ratio) ? ratio : 0.0f;
        summary.delayOffset = summary.dopplerOffset = 0.0f;
        summary.pathFlags = pathFlags;
    }

    float minLength = FLT_MAX;
    /// At which the ends of the shortest ray part. Of all members, what they share: what stands
    /// still beside a car must not sound as if it drove off.
    float nearestSpeed = 0.0f;
    float energy = 0.0f;
    float energyTimesSpeed = 0.0f; ///< at which the two part, in scene units per second
    uint32_t pathFlags = 0;        ///< 0 until a ray arrives
};

/// Multiplies the energy by what the surfaces along the ray let through. Returns the ray's path
/// flag, or 0 when it is blocked. It sees no surface within `offset` of its start or of the last
/// one, or within twice that of its end.
template <size_t B>
uint32_t transmit(const PropagationScene& scene, const DirectRay& ray, float offset,
                  BandValues<B>& energy) {
    math::GeometryRay cast;
    cast.origin = ray.start;
    cast.direction = ray.direction;
    cast.tMin = offset;
    const float end = ray.length - 2.0f * offset;
    BandValues<B> throughput = 1.0f;
    for (int crossed = 0; crossed < blockingSurfaceCount; ++crossed) {
        cast.tMax = end;
        if (!(cast.tMin < end) || !scene.traceFirstHit(cast)) {
            energy *= throughput;
            return crossed ? DirectIR::transmitted : DirectIR::unobstructed;
        }
        throughput *= scene.getSurface<B>(cast).transmission();
        if (sum(throughput) < blockingThroughput) break;

        // The ray keeps its origin: a new one on the surface could be rounded to the near side, and
        // the surface would count again. The step stays above the rounding of the distance.
        cast.tMin = cast.tMax + std::max(offset, cast.tMax * 1e-6f);
    }
    return 0;
}

template <size_t B, size_t L>
class PairTracer {
public:
    PairTracer(const PropagationScene& scene, const PropagationListener& listener,
               uint32_t rayCount)
        : scene_(scene),
          listener_(listener),
          rayCount_(rayCount),
          medium_(scene.medium<B>()),
          rayOffset_(scene.rayOffset()) {}

    void trace(const DirectRequest& request) const {
        DirectIR& pair = request.pair.directIR;
        DirectIR* const wanted =
            request.cluster.flags & qevAudioSourceFlag_DirectPaths ? &pair : nullptr;
        if (wanted) prepare(pair);

        RaySums sums;
        PairSource* member = request.pair.sources.data();
        for (const uint32_t place : scene_.members(request.cluster)) {
            const PropagationSource& source = scene_.sources[place];
            const RaySums own = source.flags & qevAudioSourceFlag_SourceDirectIR
                                    ? traceWithOwnRecord(source, wanted, request.ownRecords)
                                    : traceMember(source, wanted);
            (member++)->directEnergy = own.energy;
            sums.add(own);
        }

        if (wanted && sums.pathFlags) {
            pair.normalize<B, L>();
            shareAmongMembers(pair, request.cluster.memberCount);
        } else {
            pair.reset();
            sums = {.minLength = sums.minLength, .nearestSpeed = sums.nearestSpeed};
        }
        sums.writeTo(pair, scene_.unitScale, medium_.inverseSpeed);
    }

    float traceEnergy(const PropagationSource& source) const {
        return traceMember(source, nullptr).energy;
    }

    RaySums traceWithOwnRecord(const PropagationSource& source, DirectIR* pair,
                               OwnDirectIRSink& ownRecords) const {
        DirectIR& own = ownRecords.scratch;
        prepare(own);
        const RaySums sums = traceMember(source, &own);
        if (pair) pair->merge(own);
        own.normalize<B, L>();
        sums.writeTo(own, scene_.unitScale, medium_.inverseSpeed);
        ownRecords.store(source, listener_, own);
        return sums;
    }

private:
    using Bin = FatIRSample<B, L, true>;

    /// One source while its rays are traced.
    struct Member {
        const PropagationSource& source;
        DirectIR* record; ///< null when nobody wants the bins
        bool mayBeOccluded = true;
        float directionality = 1.0f;
        RaySums sums = {};
    };

    static void prepare(DirectIR& record) {
        record.prepare(B, L, binCount, tuning::directBinWidth);
        record.directionValid = false;
    }

    /// The renderer sends the sum of the members' signals through the pair's record.
    static void shareAmongMembers(DirectIR& pair, uint32_t count) {
        if (count == 1) return;
        pair.directionValid = false;
        pair.forEachReachedBin([&](uint32_t i) { Bin::at(pair.bin(i), 0).energy /= float(count); });
    }

    /// Its rays don't depend on who else is in the pair.
    RaySums traceMember(const PropagationSource& source, DirectIR* record) const {
        Member member{source, record};
        math::RandomFloats random(seed);
        if (listener_.shape || source.shape) {
            const RaysToShape rays(listener_, source, rayCount_);
            for (uint32_t i = 0; i < rays.count; ++i) follow(rays.draw(random), member);
        } else if (source.radius != 0.0f) {
            const RaysToSphere rays(listener_, source, rayCount_, rayOffset_);
            if (rays.looksSmall) {
                for (const DirectRay& ray : raysToSmallSphere(listener_, source))
                    follow(ray, member);
                return member.sums;
            }
            member.mayBeOccluded = !rays.overlaps;
            member.directionality = rays.directionality;
            bool allMiss = rays.count > 0;
            for (uint32_t i = 0; i < rays.count; ++i) {
                const DirectRay ray = rays.draw(random);
                if (ray.carriesSound()) allMiss = false;
                follow(ray, member);
            }
            // A stretched sphere fills only a part of its cone. A few rays may all miss it, and
            // they are the same in every update.
            if (allMiss) follow(rayToPoint(listener_, source), member);
        } else {
            const DirectRay ray = rayToPoint(listener_, source);
            follow(ray, member);
            if (record && member.sums.pathFlags) {
                record->direction = ray.direction;
                record->directionValid = true;
            }
        }
        return member.sums;
    }

    void follow(const DirectRay& ray, Member& member) const {
        RaySums& sums = member.sums;
        const float speed = dot3(member.source.velocity - listener_.velocity, ray.direction);
        if (ray.length < sums.minLength) {
            sums.minLength = ray.length;
            sums.nearestSpeed = speed;
        }
        if (!ray.carriesSound()) return;

        // The inverse-square law, without its pole.
        const float metres = ray.length * scene_.unitScale;
        BandValues<B> energy = exponential(medium_.attenuation * metres) *
                               (medium_.impedance * ray.weight / (1.0f + metres * metres));
        const uint32_t pathFlag = member.mayBeOccluded
                                      ? transmit<B>(scene_, ray, rayOffset_, energy)
                                      : DirectIR::unobstructed;
        if (!pathFlag) return;
        if (member.source.dtf) energy *= directivityGain<B>(member.source, -ray.direction);
        if (listener_.dtf) energy *= directivityGain<B>(listener_, ray.direction);

        const float allBands = sum(energy);
        sums.pathFlags |= pathFlag;
        sums.energy += allBands;
        sums.energyTimesSpeed += allBands * speed;

        if (!member.record) return;
        DirectionHarmonics<L> harmonics(ray.direction);
        if (member.directionality < 1.0f)
            for (size_t k = 1; k < harmonics.channelCount; ++k)
                harmonics.values[k] *= member.directionality;
        member.record->template add<B, L>(metres, energy, harmonics);
    }

    const PropagationScene& scene_;
    const PropagationListener& listener_;
    const uint32_t rayCount_;
    const PropagationMedium<B>& medium_;
    const float rayOffset_; ///< scene units
};

} // namespace

void DirectPathTracer::traceDirectPaths(const DirectRequest& request) {
    dispatchBandsAndOrder(
        request.scene.bandCount(), request.scene.directSHOrder, [&]<size_t B, size_t L>() {
            PairTracer<B, L>(request.scene, request.listener, request.rayCount).trace(request);
        });
}

void DirectPathTracer::traceSource(const PropagationScene& scene,
                                   const PropagationListener& listener,
                                   const PropagationSource& source, uint32_t rayCount,
                                   OwnDirectIRSink& ownRecords) {
    dispatchBandsAndOrder(scene.bandCount(), scene.directSHOrder, [&]<size_t B, size_t L>() {
        PairTracer<B, L>(scene, listener, rayCount).traceWithOwnRecord(source, nullptr, ownRecords);
    });
}

float DirectPathTracer::traceEnergy(const PropagationScene& scene,
                                    const PropagationListener& listener,
                                    const PropagationSource& source, uint32_t rayCount) {
    return dispatchBandsAndOrder(scene.bandCount(), scene.directSHOrder, [&]<size_t B, size_t L>() {
        return PairTracer<B, L>(scene, listener, rayCount).traceEnergy(source);
    });
}

} // namespace qeva
