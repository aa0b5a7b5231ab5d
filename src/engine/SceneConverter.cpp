/*
 * Copies the application's objects, listeners and sources into a scene's `syncCopy`, so that
 * tracing has records of its own to work on. A light conversion takes poses and fields but leaves
 * the bands of materials as they are; a full one also refreshes those and clears out stale
 * entries. The copy holds references to the meshes that it uses, so an upload meanwhile can't free
 * them. Listeners and sources take the same path through two templates, which ends in the overload
 * of `convertOwnFields` for their kind.
 */
#include "engine/SceneConverter.h"

#include <cmath>
#include <numbers>

#include "dsp/BandValues.h"
#include "engine/AudioListener.h"
#include "engine/AudioObject.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"

namespace qeva {

namespace {

// Sources and listeners have these flags in the same place.
constexpr uint32_t enabledFlag = qevAudioSourceFlag_Enabled;
constexpr uint32_t shapeFlag = qevAudioSourceFlag_Shape;
// The templates below test these flags on either kind, so a flag that moved in only one of them
// has to fail here.
static_assert(enabledFlag == qevAudioListenerFlag_Enabled &&
              shapeFlag == qevAudioListenerFlag_Shape);

/// No set has this serial number.
constexpr uint64_t builtInHRTF = ~uint64_t(0);

bool isUsable(const AudioGeometry* geometry, const AudioContext* context) {
    return geometry && geometry->context == context &&
           geometry->flags & qevAudioGeometryFlag_Enabled;
}

bool isTransmissionOn(const PropagationScene& copy) {
    return copy.settings.has(qevAudioContextFlag_Transmission);
}

/// Its own transform first, then those of its ancestors.
math::AffineTransform getWorldTransform(const AudioObject& object) {
    math::AffineTransform transform = object.transform;
    // Parents count whatever their flags say: a disabled one still moves its children. The chain
    // must end in null, or this loop wouldn't.
    for (const AudioObject* parent = object.parent; parent; parent = parent->parent)
        transform = parent->transform * transform;
    return transform;
}

/// From dB SPL to pascals. The louder a listener is played, the fainter the sound that it hears.
void convertThreshold(const AudioListener& listener, const FrequencyBands& bands,
                      float* pressures) {
    constexpr float referencePressure = 2e-5f;
    constexpr float maxExponent = 88.37626f; // of a float
    // A listener played 10 dB above the default level gets thresholds 10 dB lower.
    const float offset =
        AudioListener::defaultLevel - listener.level + tuning::hearingThresholdMargin;
    const auto levels = getBandAverages<maxBandCount>(listener.hearingThreshold, bands);
    for (size_t band = 0; band < bands.size(); ++band) {
        // The pressure is the reference times 10^(dB / 20), written as a power of e. 20 dB gives
        // an exponent of 2.303 and so 2e-4 Pa. The clamp keeps extreme levels from overflowing to
        // infinity.
        const float exponent = (levels[band] + offset) * (std::numbers::ln10_v<float> / 20);
        pressures[band] =
            referencePressure * std::exp(std::clamp(exponent, -maxExponent, maxExponent));
    }
}

} // namespace

void SceneConverter::convert(const GeometricAudioScene& scene, bool full) {
    Scene& internal = *scene.internal;
    PropagationScene& copy = internal.syncCopy;
    copy.beginConversion();
    copy.sampleRate = settings_.sampleRate;
    copy.setUnitScale(scene.unitScale);
    copy.setMedium(scene.medium);
    // Objects first: sources come and go more often, and would move the meshes' references.
    convertObjects(scene, full, copy);
    convertTransducers<GeometricAudioListener>(scene.context, scene.listeners,
                                               internal.listenerEntries, copy, copy.listeners);
    convertTransducers<GeometricAudioSource>(scene.context, scene.sources, internal.sourceEntries,
                                             copy, copy.sources);
    copy.endConversion();
    // A light update ends here. The entry of a transducer that is gone or disabled stays until the
    // next full one.
    if (!full) return;

    internal.sourceEntries.removeStale();
    internal.listenerEntries.removeStale();
    if (copy.hasRayFunctions()) {
        // They may return any material.
        refreshMaterial(defaultMaterial_, copy);
        // `forEach` has the pool lock for the whole visit, so this calls `refresh` directly:
        // `refreshMaterial` would take the lock again.
        materials_.forEach([&](GeometricAudioMaterial& material) {
            material.refresh(material, copy.bands, isTransmissionOn(copy));
        });
    }
}

void SceneConverter::release(GeometricAudioSource& source) {
    directivities_.release(source.directivitySlot);
}

void SceneConverter::release(GeometricAudioListener& listener) {
    directivities_.release(listener.directivitySlot);
    hrtfs_.release(listener.hrtfSlot);
}

template <typename Transducer, typename Handle, typename Entry, typename Record>
void SceneConverter::convertTransducers(const AudioContext* context,
                                        const ArrayList<Handle*>& handles,
                                        SceneEntries<Entry>& entries, PropagationScene& copy,
                                        PropagationScene::List<Record>& records) {
    entries.beginUpdate();
    for (Handle* handle : handles) {
        // The context check also covers the cast below: a handle of this context is of the
        // `Transducer` type.
        if (!handle || handle->context != context || !(handle->flags & enabledFlag)) continue;
        auto& transducer = static_cast<Transducer&>(*handle);
        if (entries.findCurrent(transducer.id)) continue; // listed twice

        Record& record = *records.addNew();
        const auto extent = convertTransducer(transducer, copy, record);
        // The record is filled in place, so a refused one is still the last and can simply be
        // taken off. The entry is added only after that, so a refused transducer gets none.
        if (!extent) {
            records.removeLast();
            continue;
        }
        // The record's shape has a bare pointer to the mesh. Without this reference, a new upload
        // could free the mesh while it is being traced.
        if (extent->mesh) copy.keepAlive(extent->mesh);

        Entry& entry = entries.add(transducer.id);
        entry.worldBox = extent->worldBox;
        // The box goes into the entry, but the efficiency comes out of it, as earlier updates left
        // it.
        record.efficiency = entry.efficiency;
    }
}

template <typename Transducer, typename Record>
std::optional<SceneConverter::Extent> SceneConverter::convertTransducer(
    Transducer& from, const PropagationScene& copy, Record& to) {
    to.transform = from.transform;
    to.inverseTransform = from.transform.inverse();
    to.localCenter = from.centre;
    to.radius = from.radius;
    // Sums of energy in proportion to it must stay finite.
    to.weightScale = std::min(from.gain * from.gain, 1e30f);
    Extent extent;
    // Has to come after `weightScale`, which a shape takes over, and before the box, which goes by
    // the shape if there is one.
    extent.mesh = convertShape(from, to);
    extent.worldBox = transformBox(
        to.transform,
        to.shape ? to.shape->bounds : PropagationSphere{to.localCenter, to.radius}.bounds());
    // A NaN or an infinity in the pose would spread into whatever is traced with it, so such a
    // transducer is refused, as is one whose transform has no finite inverse.
    if (!to.inverseTransform.isFinite() || !isFinite(extent.worldBox)) return std::nullopt;

    to.velocity = from.velocity;
    to.maxIRLength = from.maxIRLength;
    to.id = from.id;
    to.flags = from.flags;
    to.renderState = from.renderState;
    to.object = &from;
    convertOwnFields(from, copy, to);
    return extent;
}

// Converts one source without its scene: no entry is made and nothing is kept alive. The caller
// must hold on to the returned mesh for as long as it uses the record, whose shape points to it.
std::optional<SceneConverter::Extent> SceneConverter::convertAlone(GeometricAudioSource& source,
                                                                   const PropagationScene& copy,
                                                                   PropagationSource& record) {
    return convertTransducer(source, copy, record);
}

/// Returns the mesh that the shape points to, if it does.
Shared<SurfaceMesh> SceneConverter::convertShape(const AudioTransducer& from,
                                                 PropagationTransducer& to) const {
    // Each null return before the shape is set leaves `to.shape` empty, and the transducer is then
    // a sphere of its own centre and radius.
    if (!(from.flags & shapeFlag) || !isUsable(from.geometry, from.context)) return nullptr;

    GeometrySampler shape;
    Shared<SurfaceMesh> mesh;
    if (from.geometry->type == AudioGeometry::Type::Mesh) {
        mesh = meshes_.getContent(static_cast<const GeometricAudioMesh&>(*from.geometry));
        // Without any area there is nothing to sample. The negated comparison catches NaN as well.
        if (!mesh || !(mesh->sampler.totalArea > 0)) return nullptr;
        shape.mesh = mesh.get();
        shape.area = mesh->sampler.totalArea;
        shape.bounds = mesh->tree.getAABB(&mesh->tree);
    } else {
        const auto& sphere = static_cast<const GeometricAudioSphere&>(*from.geometry);
        shape.sphere = {sphere.centre, sphere.radius};
        shape.area = shape.sphere.area();
        shape.bounds = shape.sphere.bounds();
    }
    // The weight moves to the shape and isn't copied. At a gain of 0.5, the shape gets 0.25 and
    // the transducer is left with 1, so the gain is in one place only.
    shape.weightScale = std::exchange(to.weightScale, 1.0f);
    to.shape = shape;
    return mesh;
}

void SceneConverter::convertOwnFields(GeometricAudioSource& from, const PropagationScene&,
                                      PropagationSource& to) {
    // Without the flag, the slot is left as it is and not released; that happens for a null set or
    // when the source is destroyed.
    if (from.flags & qevAudioSourceFlag_Directivity)
        to.dtf = getDirectivity(from.directivity, from.directivitySlot);
    if (from.flags & qevAudioSourceFlag_IndirectPaths)
        to.indirectProbability = std::clamp(from.indirectProbability, 0.0f, 1.0f);
    to.soundPower = from.soundPower;
    to.soundCount = from.soundCount;
    to.rangeMin = from.rangeMin;
    to.rangeMax = from.rangeMax;
    to.maxBurialDepth = from.maxBurialDepth;
    to.attenuationMode = from.attenuationMode;
    to.attenuationCurve = from.attenuationCurve;
}

void SceneConverter::convertOwnFields(GeometricAudioListener& from, const PropagationScene& copy,
                                      PropagationListener& to) {
    if (from.flags & qevAudioListenerFlag_Directivity)
        to.dtf = getDirectivity(from.directivity, from.directivitySlot);
    to.layoutType = from.layout.type();
    if (to.layoutType == ChannelLayout::Type::Binaural) {
        const HRTF* set = from.hrtf;
        // The key names what the filters are built from: the set, or the built-in one for null,
        // and the sample rate. A serial number tells sets apart where an address couldn't, since a
        // new set may be allocated where an old one was.
        to.hrtf = hrtfs_.update(
            from.hrtfSlot, {set ? set->serialNumber() : builtInHRTF, copy.crossover.sampleRate()},
            [&](InternalHRTF& hrtf) { return hrtf.build(set, copy.crossover, copy.maxSHOrder); });
    }
    // The field that has a source's probability takes a listener's `rayFactor`, and here it isn't
    // clamped to 1.
    to.indirectProbability = from.rayFactor;
    to.outputGain = from.outputGain();
    to.isHeard = from.isHeard;
    convertThreshold(from, copy.bands, to.threshold);
}

Shared<const InternalDTF> SceneConverter::getDirectivity(const HRTF* set,
                                                         HRTFCache<InternalDTF>::Slot& slot) {
    if (!set) {
        directivities_.release(slot);
        return nullptr;
    }
    // The second half of the key, a sample rate for HRTFs, is 0 because `initialize` takes none. A
    // new sample rate therefore doesn't change the key.
    return directivities_.update(slot, {set->serialNumber(), 0}, [&](InternalDTF& dtf) {
        return dtf.initialize(set, settings_.bands, tuning::directivitySHOrder);
    });
}

void SceneConverter::convertObjects(const AudioScene& scene, bool full,
                                    PropagationScene& copy) const {
    // Copies of one geometry tend to follow each other, and then take the pool lock only once.
    const AudioGeometry* lastGeometry = nullptr;
    // These describe `lastGeometry` and carry over from object to object. A mesh with content sets
    // the first, a sphere the other two, and a mesh without content leaves both pointers null.
    Shared<SurfaceMesh> mesh;
    PropagationSphere sphere;
    GeometricAudioMaterial* sphereMaterial = nullptr;

    for (const AudioObject* object : scene.objects) {
        if (!object || object->context != scene.context ||
            !(object->flags & qevAudioObjectFlag_Enabled) ||
            !isUsable(object->geometry, scene.context))
            continue;

        AudioGeometry* geometry = object->geometry;
        // Compares with the previous geometry and stores this one in the same step. Objects with
        // the geometries A, A, B, A cause three lookups; a skipped object doesn't count, as it
        // never gets here.
        if (geometry != std::exchange(lastGeometry, geometry)) {
            if (geometry->type == AudioGeometry::Type::Mesh) {
                const auto& ours = static_cast<const GeometricAudioMesh&>(*geometry);
                mesh = full ? meshes_.getRefreshedContent(ours, isTransmissionOn(copy))
                            : meshes_.getContent(ours);
                // Otherwise, the material of an earlier sphere would let a mesh without content
                // pass the check below, and it would be added as that sphere.
                sphereMaterial = nullptr;
            } else {
                const auto& ours = static_cast<const GeometricAudioSphere&>(*geometry);
                mesh = nullptr;
                sphere = {ours.centre, ours.radius};
                sphereMaterial = ours.material;
                if (full) refreshMaterial(*sphereMaterial, copy);
            }
        }
        if (!mesh && !sphereMaterial) continue; // a mesh without content

        const PropagationObject record{mesh.get(), sphereMaterial, geometry,
                                       static_cast<const GeometricAudioObject*>(object)->poolIndex,
                                       bool(geometry->flags & qevAudioGeometryFlag_Thin)};
        // `addObject` stands first because spheres need it too. The reference is taken only for a
        // mesh that was accepted, and isn't moved from, since the next object may share the
        // geometry.
        if (copy.addObject(record, sphere, getWorldTransform(*object)) && mesh)
            copy.keepAlive(mesh);
    }
}

// The material is both source and target here: its bands are worked out anew from its own values,
// which the application may have edited. A mesh's record is refreshed from the material that it
// follows instead.
void SceneConverter::refreshMaterial(GeometricAudioMaterial& material,
                                     const PropagationScene& copy) const {
    std::lock_guard guard(poolLock_);
    material.refresh(material, copy.bands, isTransmissionOn(copy));
}

} // namespace qeva
