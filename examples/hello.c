/* Plays a second of noise on your right, through the program aplay. */
#include <stdio.h>
#include <stdlib.h>

#include "qevAudio.h"

int main(void) {
    qevAudioSpatializerContextConfiguration configuration = {
        sizeof configuration, .MaxNumSources = 1, .SampleRate = 48000, .BufferLength = 480};
    qevAudioContext_* context;
    FILE* player = popen("aplay -f FLOAT_LE -c 2 -r 48000", "w");
    if (!player || qevAudio_CreateContext(&context, &configuration, 0) != qevAudioSuccess) return 1;

    qevAudio_SetAudioSourcePos(context, 0, 2, 0, -1); /* sound 0: 2 m right, 1 m ahead */
    for (int block = 0; block < 100; ++block) {
        float mono[480], stereo[2 * 480] = {0};
        for (int i = 0; i < 480; ++i) mono[i] = (rand() % 201 - 100) / 1000.0f;
        qevAudio_SpatializeMonoSourceInterleaved(context, 0, NULL, stereo, mono);
        fwrite(stereo, sizeof stereo, 1, player);
    }
    qevAudio_DestroyContext(context);
    pclose(player); /* waits until it has played all */
}
