// The least that it takes to hear a scene: somebody knocks in a room, and the engine traces how
// that sounds at your ears. Listen to it with headphones.
//
//     scene output.wav
//
// Distances are in metres: +x to the right, +y up, -z ahead.

#include <cstdio>

#include "SynthesisedSounds.h"
#include "WavFile.h"
#include "qevAudio.h"

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "usage: %s output.wav\n", argv[0]);
        return 2;
    }
    constexpr size_t sampleRate = 48000, blockLength = 2048, blockCount = 50;

    // A context owns all that follows. Every call returns 0 or an error; only this one is checked,
    // to keep the page short.
    qevAudioContextConfiguration configuration;
    qevAudio_InitializeContextConfiguration(&configuration);
    configuration.sampleRate = sampleRate;
    qevAudioPropagationContext context;
    if (qevAudio_CreateContext2(&context, &configuration) != qevAudioSuccess) return 1;

    // A scene lists what is heard together.
    qevAudioScene scene;
    qevAudio_CreateScene(context, &scene, nullptr);

    // A material says what a surface does to sound. This one swallows more of the highs.
    qevAudioMaterial material;
    qevAudio_CreateMaterial(context, &material);
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000, 0.2f);
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 8000, 0.4f);

    // A geometry holds a mesh: here a box of 8 × 3 × 10 m, whose floor is 1.6 m below your ears.
    // It doesn't matter which way the faces look.
    const float corners[8][3] = {{-4, -1.6f, -5}, {4, -1.6f, -5}, {4, -1.6f, 5}, {-4, -1.6f, 5},
                                 {-4, 1.4f, -5},  {4, 1.4f, -5},  {4, 1.4f, 5},  {-4, 1.4f, 5}};
    const uint16_t quads[6][4] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4},
                                  {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
    const qevAudioMeshGroup faces{0, 6, qevAudioFaceType_Quads, material};
    qevAudioMesh mesh{};
    mesh.vertexData = corners;
    mesh.vertexCount = 8;
    mesh.vertexType = qevAudioScalarType_Float32;
    mesh.indexData = quads;
    mesh.indexType = qevAudioScalarType_UInt16;
    mesh.groups = &faces;
    mesh.groupCount = 1;
    qevAudioGeometry box;
    qevAudio_CreateGeometry(context, qevAudioGeometryType_Mesh, &box);
    qevAudio_GeometryUploadMesh(box, &mesh, nullptr);

    // An object carries the geometry into the scene, and could move it about.
    qevAudioObject room;
    qevAudio_CreateObject(context, &room, nullptr);
    qevAudio_ObjectSetGeometry(room, box);
    qevAudio_SceneAddObject(scene, room);

    // A listener is binaural unless you say otherwise, and stands at the origin, looking ahead.
    qevAudioListener listener;
    qevAudio_CreateListener(context, &listener, nullptr);
    qevAudio_SceneAddListener(scene, listener);

    // A source is a point that plays mono sound. A transform is three axes and a position: this one
    // is 2 m to the right and 1 m ahead.
    const float transform[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {2, 0, -1, 1}};
    qevAudioSource source;
    qevAudio_CreateSource(context, &source, nullptr);
    qevAudio_SourceSetTransform(source, transform[0]);
    qevAudio_SceneAddSource(scene, source);

    std::vector<float> input = threeKnocks();
    input.resize(blockCount * blockLength); // silence after them, while the room rings
    std::vector<float> output;
    for (size_t block = 0; block < blockCount; ++block) {
        // 1. Update: trace the scene as it is now. A game calls qevAudio_SceneUpdateAsync instead,
        //    once for each picture, and leaves the three other steps to its audio thread.
        qevAudio_SceneUpdate(scene, float(blockLength) / sampleRate);
        // 2. Write each source's next block.
        qevAudio_SourceWriteInterleaved(source, 1, blockLength, &input[block * blockLength]);
        // 3. Clear the output, since a read adds to it.
        float stereo[2 * blockLength] = {};
        // 4. Read what the listener hears.
        qevAudio_ListenerReadInterleaved(listener, 2, blockLength, stereo);
        output.insert(output.end(), stereo, stereo + 2 * blockLength);
    }

    // All that the context has created goes with it.
    qevAudio_DestroyContext2(context);
    return writeStereoWavFile(argv[1], output) ? 0 : 1;
}
