#include "platform/Mutex.h"

#include <pthread.h>

#include "platform/Allocator.h"
#include "platform/InheritingMutex.h"

namespace qeva {

struct Mutex::Record {
    pthread_mutex_t mutex;
};

Mutex::Mutex() : record_(Allocator::create<Record>()) { initializeInheritingMutex(record_->mutex); }

Mutex::~Mutex() {
    pthread_mutex_destroy(&record_->mutex);
    Allocator::destroy(record_);
}

int Mutex::lock() { return pthread_mutex_lock(&record_->mutex); }
int Mutex::unlock() { return pthread_mutex_unlock(&record_->mutex); }
bool Mutex::tryLock() { return pthread_mutex_trylock(&record_->mutex) == 0; }

} // namespace qeva
