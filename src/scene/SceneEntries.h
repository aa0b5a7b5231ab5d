#pragma once

#include <algorithm>
#include <cmath>

#include "geometry/Range.h"
#include "platform/HashMap.h"
#include "scene/Tuning.h"
#include "scene/pairs/RoomBox.h"

namespace qeva {

struct PropagationPair;

/// What a scene remembers of a source or a listener from one update to the next. Entries belong to
/// the thread that calls the updates: the background half never touches one.
struct SceneTransducerData {
    uint32_t id = 0;
    /// Of the last update that converted the transducer: its number, the place of the record in
    /// the caller's copy, and the box around the transducer's sphere or shape in the scene.
    uint32_t stamp = 0;
    uint32_t recordIndex = 0;
    math::Range<math::Vector4> worldBox;

    RoomBox room;

    /// Its centre in the last full update, and how far it moved in each second before that,
    /// whatever velocity the application reports.
    math::Vector4 place = NAN, observedVelocity;
    /// That was much like the way before it. So it may be a flight, and not two jumps in a row.
    bool isUnderWay = false;
    /// Since then it has moved farther than anything travels: by a respawn or a camera cut.
    bool hasJumped = false;

    /// The share of their possible segments that its paths really have.
    float efficiency = 1;
};

/// A pair that a source is a member of.
struct SceneSourcePair {
    PropagationPair* pair;
    uint32_t listenerId;
    uint32_t memberIndex; ///< the source's place in the pair's `sources`
};

struct SceneSourceData : SceneTransducerData {
    /// In each update.
    void listen(uint32_t newSoundCount) {
        quietUpdates_ =
            soundCount_ == newSoundCount ? std::min(quietUpdates_ + 1, tuning::quietUpdates) : 0;
        soundCount_ = newSoundCount;
    }
    /// Whether it hasn't sounded for a while.
    bool isQuiet() const { return quietUpdates_ == tuning::quietUpdates; }

    /// At most one for each listener.
    ArrayList<SceneSourcePair, uint32_t> pairs;

private:
    uint32_t soundCount_ = 0;
    uint32_t quietUpdates_ = tuning::quietUpdates; ///< in a row, and no more than that
};

struct SceneListenerData : SceneTransducerData {};

/// A scene's entries of one kind, by id. An entry never moves. It is current when the latest update
/// has converted its transducer; otherwise it is stale, and the next full update frees it.
template <typename Entry>
class SceneEntries {
public:
    ~SceneEntries() {
        for (auto [id, entry] : entries_) destroy(entry);
    }

    /// Makes all entries stale.
    void beginUpdate() {
        ++stamp_;
        current_.clear();
    }

    /// Makes an entry current as that of the next record. It is created if need be.
    Entry& add(uint32_t id) {
        Entry* entry = find(id);
        if (!entry) entry = *entries_.add(hashKey(id), id, create());
        entry->id = id;
        entry->stamp = stamp_;
        entry->recordIndex = current_.size();
        current_.addNew(entry);
        return *entry;
    }

    void removeStale() {
        if (entries_.size() == current_.size()) return;
        for (auto each = entries_.begin(); each != entries_.end(); ++each) {
            if (isCurrent(*each.value())) continue;
            destroy(each.value());
            entries_.remove(each);
        }
    }

    /// Current or stale; null when there is none.
    Entry* find(uint32_t id) const {
        Entry* const* entry = entries_.find(hashKey(id), id);
        return entry ? *entry : nullptr;
    }
    Entry* findCurrent(uint32_t id) const {
        Entry* entry = find(id);
        return entry && isCurrent(*entry) ? entry : nullptr;
    }
    bool isCurrent(const Entry& entry) const { return entry.stamp == stamp_; }

    /// Entry i belongs to record i of the caller's copy.
    const ArrayList<Entry*, uint32_t>& current() const { return current_; }
    /// With the stale ones.
    uint32_t size() const { return entries_.size(); }

private:
    using EntryAllocator = AlignedAllocator<16>;

    static Entry* create() { return new (EntryAllocator::allocate(sizeof(Entry))) Entry; }
    static void destroy(Entry* entry) {
        entry->~Entry();
        EntryAllocator::deallocate(entry);
    }

    HashMap<uint32_t, Entry*, uint32_t, uint32_t> entries_;
    ArrayList<Entry*, uint32_t> current_;
    uint32_t stamp_ = 0;
};

} // namespace qeva
