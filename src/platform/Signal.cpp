#include "platform/Signal.h"

#include <atomic>

#include "platform/Allocator.h"
#include "platform/InheritingMutex.h"

namespace qeva {

struct Signal::Record {
    InheritingMutex mutex;
    std::atomic<int> signals = 0; ///< How many there were.
};

Signal::Signal() : record_(Allocator::create<Record>()) {}
Signal::~Signal() { Allocator::destroy(record_); }

void Signal::lock() { record_->mutex.lock(); }
void Signal::unlock() { record_->mutex.unlock(); }

/// A condition variable of the system would queue for the mutex, which `lock()` avoids.
void Signal::wait() {
    const int seen = record_->signals;
    unlock();
    record_->signals.wait(seen);
    lock();
}

void Signal::signal() {
    ++record_->signals;
    record_->signals.notify_all();
}

void Signal::signalOne() {
    ++record_->signals;
    record_->signals.notify_one();
}

} // namespace qeva
