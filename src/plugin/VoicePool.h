#pragma once

#include <array>
#include <vector>

#include "plugin/XAQ_Global.h"

/// The voices that effects and scripts may hold. Their records never move and never go, so that a
/// holder's pointer is good whatever happens to the context.
class VoicePool {
public:
    static constexpr int kMost = 1024;

    VoicePool();

    /// Lends the first `count` voices from now on, for a new context, in which no tail rings. Held
    /// voices stay held; those from `count` on have no sound any more.
    void restart(int count, int blockLength);
    int count() const { return count_; }

    /// Null when all are held. Takes the voice of the oldest tail when nothing else is left.
    XAQSpatializerInstance* take();
    /// Whether it would take one.
    bool canTake() const;
    /// Also ends its tail. False for what isn't a voice.
    bool free(XAQSpatializerInstance* voice);
    /// Held or draining.
    int used() const { return used_; }

    /// Lets a held voice ring out.
    void drain(XAQSpatializerInstance& voice);
    void endTails();
    /// The oldest first.
    const std::vector<XAQSpatializerInstance*>& draining() const { return draining_; }

    /// The voice's place in the pool; -1 for other pointers.
    int indexOf(const XAQSpatializerInstance* voice) const;
    /// Whether it is a voice, and has a sound in the context.
    bool hasSound(const XAQSpatializerInstance* voice) const;

    auto begin() { return voices_.begin(); }
    auto end() { return voices_.end(); }

private:
    std::array<XAQSpatializerInstance, kMost> voices_;
    std::vector<XAQSpatializerInstance*> draining_;
    int count_ = 0;
    int blockLength_ = 0;
    int used_ = 0;
};
