/*
 * Each call passes to an `InheritingMutex` in a record from `Allocator`, so users of the header
 * see no pthread types.
 */
#include "platform/Mutex.h"

#include "platform/Allocator.h"
#include "platform/InheritingMutex.h"

namespace qeva {

struct Mutex::Record : InheritingMutex {};

Mutex::Mutex() : record_(Allocator::create<Record>()) {}
Mutex::~Mutex() { Allocator::destroy(record_); }

int Mutex::lock() { return record_->lock(); }
int Mutex::unlock() { return record_->unlock(); }
bool Mutex::tryLock() { return record_->tryLock(); }

} // namespace qeva
