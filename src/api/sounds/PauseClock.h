#pragma once

#include <algorithm>
#include <cstdint>

/// Finds the sounds that come back after a pause. Its time is that of the sounds that are rendered,
/// in blocks, so that it is the same however fast the host renders them.
///
/// Some hosts render several blocks of each sound in a row. Those of all sounds belong together: a
/// turn begins when a sound comes again after others, and takes as long as its longest row.
class PauseClock {
public:
    /// Up to which a sound was rendered. Each sound keeps its own.
    using Time = uint64_t;

    /// Takes how many blocks of one sound a host may render in a row. While it renders more than
    /// that, the others pause.
    explicit PauseClock(int longestRow) : longestRow_(longestRow) {}

    /// Before a block of a sound. True if the sound has paused.
    bool startBlock(Time& sound) {
        const bool comesAgain = sound > turn_ && &sound != last_;
        if (comesAgain || now_ - turn_ > longestRow_) turn_ = now_;
        const bool paused = now_ > sound + longestRow_;
        sound = std::max(sound, turn_) + 1;
        now_ = std::max(now_, sound);
        last_ = &sound;
        return paused;
    }

    /// When the host has finished a block, even one in which no sound was rendered.
    void endTurn() { startBlock(mixIn_); }

private:
    const Time longestRow_;
    Time turn_ = 0; ///< When it began.
    Time now_ = 0;
    Time mixIn_ = 0;
    const Time* last_ = nullptr; ///< The sound of the last block.
};
