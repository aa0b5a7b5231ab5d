/* The public header must compile as C99, and its functions link to C. */
#include "qevAudio.h"

float randomNumberInC(uint32_t seed);

float randomNumberInC(uint32_t seed) {
    QXS_RNGContext context;
    qevAudioShared_RandSeed(&context, seed);
    return qevAudioShared_Randf(&context);
}
