/*
 * Gives the process one recursive mutex, made on first use and left alive so that static
 * destructors can still lock it.
 */
#include "QEVAudio/QEVAudio_ProcessMutex.h"

namespace QevHQ {

std::recursive_mutex& gProcessMutex() {
    static std::recursive_mutex& mutex = *new std::recursive_mutex; // never destroyed
    return mutex;
}

} // namespace QevHQ
