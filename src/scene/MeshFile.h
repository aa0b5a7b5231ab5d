#pragma once

#include "dsp/AudioMaterial.h"
#include "geometry/SimpleTriangleMesh.h"
#include "qevAudio.h"

/// The file of a prepared mesh. Little-endian, without gaps:
///
///     header      "QEVAMESH", u8 flag, u8 0, u16 version 1, u32 0
///     counts      u32 vertices, triangles, materials
///     vertex      f32 x, y, z
///     triangle    u32 three vertices, material
///     material    absorption, scattering, transmission, f32 speed of sound, f32 density, damping
///     spectrum    u32 count, and for each point f32 frequency, value
namespace qeva {

/// Stops at the first short write.
bool writeMeshFile(const qevAudioSerializer& to, const math::SimpleTriangleMesh& mesh,
                   const ArrayList<AudioMaterial, uint32_t>& materials);

/// Fills the two, which are empty, and reads nothing beyond the file's last byte. Takes memory only
/// as data arrives. False for a file that is short, of another version or beyond the limits of a
/// mesh, or whose materials aren't finite. The indices are still to be checked.
bool readMeshFile(const qevAudioSerializer& from, math::SimpleTriangleMesh& mesh,
                  ArrayList<AudioMaterial, uint32_t>& materials);

} // namespace qeva
