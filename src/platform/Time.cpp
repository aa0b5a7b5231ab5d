/*
 * Reads the monotonic clock as nanoseconds: 2 s and 5 ns give 2,000,000,005.
 */
#include "platform/Time.h"

#include <ctime>

namespace qeva {

Time Time::getCurrent() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return {int64_t(now.tv_sec) * 1'000'000'000 + now.tv_nsec};
}

} // namespace qeva
