#pragma once

#include <optional>

#include "engine/HRTFCache.h"
#include "engine/MeshPreprocessor.h"
#include "scene/Crossover.h"
#include "scene/Directivity.h"
#include "scene/InternalHRTF.h"
#include "scene/PropagationScene.h"
#include "scene/SceneEntries.h"

namespace qeva {

struct AudioTransducer;
struct GeometricAudioListener;
struct GeometricAudioScene;
struct GeometricAudioSource;

/// Turns what the application has set into the caller's copy of a scene. It is the only part of an
/// update that reads the application's objects. Different scenes may be converted at once.
class SceneConverter {
public:
    SceneConverter(const InternalSettings& settings, Mutex& poolLock,
                   const MeshPreprocessor& meshes, MeshPreprocessor::MaterialPool& materials,
                   GeometricAudioMaterial& defaultMaterial)
        : settings_(settings),
          poolLock_(poolLock),
          meshes_(meshes),
          materials_(materials),
          defaultMaterial_(defaultMaterial) {}

    /// Only a full conversion refreshes materials and frees stale entries. Once the scene's lists
    /// have grown, it allocates only for a new entry, HRTF or directivity.
    void convert(const GeometricAudioScene& scene, bool full);

    /// Where a source or listener lies. Its record is good for as long as the mesh lives.
    struct Extent {
        Shared<SurfaceMesh> mesh; ///< null unless its shape is one
        math::Range<math::Vector4> worldBox;
    };
    /// One source as it is now, for the copy that the last update left. Nothing unless its place is
    /// finite.
    std::optional<Extent> convertAlone(GeometricAudioSource& source, const PropagationScene& copy,
                                       PropagationSource& record);

    /// Before they are destroyed under the pool lock: gives up their HRTFs and directivities.
    void release(GeometricAudioSource& source);
    void release(GeometricAudioListener& listener);

private:
    template <typename Transducer, typename Handle, typename Entry, typename Record>
    void convertTransducers(const AudioContext* context, const ArrayList<Handle*>& handles,
                            SceneEntries<Entry>& entries, PropagationScene& copy,
                            PropagationScene::List<Record>& records);
    template <typename Transducer, typename Record>
    std::optional<Extent> convertTransducer(Transducer& from, const PropagationScene& copy,
                                            Record& to);
    Shared<SurfaceMesh> convertShape(const AudioTransducer& from, PropagationTransducer& to) const;
    void convertOwnFields(GeometricAudioSource& from, const PropagationScene& copy,
                          PropagationSource& to);
    void convertOwnFields(GeometricAudioListener& from, const PropagationScene& copy,
                          PropagationListener& to);
    Shared<const InternalDTF> getDirectivity(const HRTF* set, HRTFCache<InternalDTF>::Slot& slot);

    void convertObjects(const AudioScene& scene, bool full, PropagationScene& copy) const;
    void refreshMaterial(GeometricAudioMaterial& material, const PropagationScene& copy) const;

    const InternalSettings& settings_;
    Mutex& poolLock_;
    const MeshPreprocessor& meshes_;
    MeshPreprocessor::MaterialPool& materials_;
    GeometricAudioMaterial& defaultMaterial_;

    HRTFCache<InternalHRTF> hrtfs_;
    HRTFCache<InternalDTF> directivities_;
};

} // namespace qeva
