/* Noise crosses a room from left to right, and passes behind a wall: there only its reverberation
 * is heard. It plays through the program aplay. */
#include <stdio.h>
#include <stdlib.h>

#include "qevAudio.h"

/* A room of 12 x 3 x 10 m around your ears, and in it a wall of 2 m width, 2 m ahead. */
static const float corners[12][3] = {
    {-6, -1.6f, -5}, {6, -1.6f, -5}, {6, -1.6f, 5}, {-6, -1.6f, 5}, /* floor */
    {-6, 1.4f, -5},  {6, 1.4f, -5},  {6, 1.4f, 5},  {-6, 1.4f, 5},  /* ceiling */
    {-1, -1.6f, -2}, {1, -1.6f, -2}, {1, 1.4f, -2}, {-1, 1.4f, -2}};
static const uint16_t quads[7][4] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4},  {1, 2, 6, 5},
                                     {2, 3, 7, 6}, {3, 0, 4, 7}, {8, 9, 10, 11}};

int main(void) {
    qevAudioSpatializerContextConfiguration configuration = {
        sizeof configuration, .MaxNumSources = 1, .SampleRate = 48000, .BufferLength = 480};
    qevAudioContext_* context;
    FILE* player = popen("aplay -f FLOAT_LE -c 2 -r 48000", "w");
    if (!player || qevAudio_CreateContext(&context, &configuration, 0) != qevAudioSuccess) return 1;

    qevAudioMaterial material;
    qevAudio_CreateAudioMaterial(context, &material);
    qevAudio_AudioMaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000, 0.3f);
    const qevAudioMeshGroup faces = {0, 7, qevAudioFaceType_Quads, material};
    qevAudioAudioGeometry* walls;
    qevAudio_CreateAudioGeometry(context, &walls);
    qevAudio_AudioGeometryUploadMeshArrays(walls, corners, 0, 12, 0, qevAudioScalarType_Float32,
                                           quads, 0, 28, qevAudioScalarType_UInt16, &faces, 1);

    /* By default a box sounds while there are no walls, as between two levels, and far too wet. */
    qevAudio_SetReflectionModel(context, qevAudioReflectionModel_Propagation);
    qevAudio_Enable(context, qevAudioEnable_LateReverberation, 1);
    qevAudio_SetSharedReverbWetLevel(context, 4); /* as wet as a real room */
    qevAudio_SetAudioSourceAttenuationMode(context, 0, qevAudioSoundAttenuation_Distance, 1);
    for (int block = 0; block < 500; ++block) {
        qevAudio_SetAudioSourcePos(context, 0, block / 50.0f - 5, 0, -4);
        /* This runs ahead of the player, so it waits for the tracing. A game doesn't. */
        if (block % 5 == 0) qevAudio_UpdateRoomModelBlockingNonRealTime(context, 0.05f);

        float mono[480], stereo[2 * 480] = {0};
        for (int i = 0; i < 480; ++i) mono[i] = (rand() % 201 - 100) / 100.0f;
        qevAudio_SpatializeMonoSourceInterleaved(context, 0, NULL, stereo, mono);
        qevAudio_MixInSharedReverbInterleaved(context, NULL, stereo);
        fwrite(stereo, sizeof stereo, 1, player);
    }
    qevAudio_DestroyContext(context); /* with its geometry and material */
    pclose(player);                   /* waits until it has played all */
}
