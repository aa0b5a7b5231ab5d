#pragma once

#include <mutex>

#include "platform/Mutex.h"
#include "platform/PersistentPool.h"

namespace qeva {

/// The objects of one kind that a context has given to its application: 2^L in a block. Any number
/// of threads may create and destroy them.
///
/// An object's `poolIndex` is its index here.
template <typename T, size_t L>
class ObjectPool {
public:
    /// Several pools may share a lock.
    explicit ObjectPool(Mutex& lock) : lock_(lock) {}

    template <typename... Arguments>
    T* create(Arguments&&... arguments) {
        std::lock_guard guard(lock_);
        const uint32_t index = pool_.addNew(std::forward<Arguments>(arguments)...);
        pool_[index].poolIndex = index;
        return &pool_[index];
    }

    /// False unless the object is alive and from this pool.
    bool destroy(const T* object) {
        std::lock_guard guard(lock_);
        if (!holds(object)) return false;
        pool_.remove(object->poolIndex);
        return true;
    }

    bool contains(const T* object) const {
        std::lock_guard guard(lock_);
        return holds(object);
    }

    size_t size() const {
        std::lock_guard guard(lock_);
        return pool_.size();
    }

    /// The living objects in the order of their indices.
    ArrayList<T*> list() {
        std::lock_guard guard(lock_);
        ArrayList<T*> objects;
        for (T& object : pool_) objects.addNew(&object);
        return objects;
    }

    /// Visits the living objects in one hold of the lock.
    template <typename Visitor>
    void forEach(Visitor&& visit) {
        std::lock_guard guard(lock_);
        for (T& object : pool_) visit(object);
    }

    /// `contains` for a caller who has the lock.
    bool holds(const T* object) const {
        return object && pool_.contains(object->poolIndex, object);
    }

private:
    Mutex& lock_;
    PersistentPool<T, L, uint32_t, AlignedAllocator<16>> pool_;
};

} // namespace qeva
