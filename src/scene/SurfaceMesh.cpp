/*
 * Chooses for each record between the application's material and the mesh's own copy, and falls
 * back to the copy once the material goes away.
 */
#include "scene/SurfaceMesh.h"

namespace qeva {

AudioMaterial* SurfaceMesh::getUserMaterial(uint32_t triangle) const {
    // One read serves both the test and the result, since `keepCopyOf` may null the slot in
    // between.
    AudioMaterial* named = userMaterials[triangleMesh.materials[triangle]];
    return named ? named : const_cast<GeometricAudioMaterial*>(&getMaterial(triangle));
}

void SurfaceMesh::refreshMaterials(const FrequencyBands& bands, bool transmissionOn) {
    for (uint32_t index = 0; index < materialRecords.size(); ++index) {
        GeometricAudioMaterial& record = materialRecords[index];
        const AudioMaterial* named = userMaterials[index];
        record.refresh(named ? *named : record, bands, transmissionOn);
    }
}

void SurfaceMesh::keepCopyOf(const AudioMaterial& material) {
    for (uint32_t index = 0; index < materialRecords.size(); ++index) {
        if (userMaterials[index] != &material) continue;
        // The copy precedes the nulling, because from then on the record stands for itself.
        materialRecords[index].copyCoefficients(material);
        userMaterials[index] = nullptr;
    }
}

} // namespace qeva
