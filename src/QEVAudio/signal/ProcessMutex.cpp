#include "QEVAudio/signal/ProcessMutex.h"

#include <new>

namespace QevHQ {

std::recursive_mutex& gProcessMutex() {
    // Never destroyed, and not allocated: a block may be the first to take it.
    alignas(std::recursive_mutex) static char storage[sizeof(std::recursive_mutex)];
    static std::recursive_mutex& mutex = *new (storage) std::recursive_mutex;
    return mutex;
}

} // namespace QevHQ
