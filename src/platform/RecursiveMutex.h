#pragma once

#include "platform/InheritingMutex.h"

namespace qeva {

/// A `Mutex` that its holder may take again, as functions that call each other do. Others get it
/// once it has been released as often.
class RecursiveMutex : public InheritingMutex {
public:
    RecursiveMutex() : InheritingMutex(PTHREAD_MUTEX_RECURSIVE) {}
};

} // namespace qeva
