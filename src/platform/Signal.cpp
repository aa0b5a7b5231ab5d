#include "platform/Signal.h"

#include <pthread.h>

#include "platform/Allocator.h"
#include "platform/InheritingMutex.h"

namespace qeva {

struct Signal::Record {
    pthread_cond_t condition = PTHREAD_COND_INITIALIZER;
    pthread_mutex_t mutex;
};

Signal::Signal() : record_(Allocator::create<Record>()) {
    initializeInheritingMutex(record_->mutex);
}

Signal::~Signal() {
    pthread_cond_destroy(&record_->condition);
    pthread_mutex_destroy(&record_->mutex);
    Allocator::destroy(record_);
}

void Signal::lock() { pthread_mutex_lock(&record_->mutex); }
void Signal::unlock() { pthread_mutex_unlock(&record_->mutex); }
void Signal::wait() { pthread_cond_wait(&record_->condition, &record_->mutex); }
void Signal::signal() { pthread_cond_broadcast(&record_->condition); }
void Signal::signalOne() { pthread_cond_signal(&record_->condition); }

} // namespace qeva
