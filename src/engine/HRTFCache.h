#pragma once

#include <mutex>

#include "platform/ArrayList.h"
#include "platform/Mutex.h"
#include "platform/Shared.h"

namespace qeva {

/// Shares the records that are built from HRTFs, which is dear, among all that use the same set.
/// A record goes with its last reference. Any number of threads may call at once, none of them
/// under the pool lock.
template <typename Record>
class HRTFCache {
public:
    /// All that a record depends on.
    struct Key {
        uint64_t serialNumber;
        float sampleRate;

        bool operator==(const Key&) const = default;
    };

    /// A source's or listener's hold on a record, which keeps it between updates. Several scenes
    /// may update one slot at once.
    class Slot {
        friend HRTFCache;
        struct Item {
            Key key;
            Record record;
            bool isBuilt;
        };
        Shared<const Item> item_;
    };

    /// Lets the slot hold the record of this key, and returns it. A new record is filled by
    /// build(record); if that returns false, the result is null for as long as a slot has this key.
    template <typename Build>
    Shared<const Record> update(Slot& slot, Key key, Build build) {
        std::lock_guard guard(lock_);
        if (!slot.item_ || slot.item_->key != key) slot.item_ = findOrBuild(key, build);
        if (!slot.item_->isBuilt) return nullptr;
        return {slot.item_, &slot.item_->record};
    }

    void release(Slot& slot) {
        Shared<const Item> item; // freed outside the lock
        std::lock_guard guard(lock_);
        item.swap(slot.item_);
    }

private:
    using Item = typename Slot::Item;

    template <typename Build>
    Shared<const Item> findOrBuild(Key key, Build build) {
        for (size_t i = items_.size(); i-- > 0;) {
            const Shared<const Item> item = items_[i].lock();
            if (!item)
                items_.removeAt(i);
            else if (item->key == key)
                return item;
        }
        const Shared<Item> item = makeShared<Item>();
        item->key = key;
        item->isBuilt = build(item->record);
        items_.addNew(item);
        return item;
    }

    Mutex lock_; ///< also guards the slots
    ArrayList<Weak<const Item>> items_;
};

} // namespace qeva
