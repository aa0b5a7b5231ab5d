#pragma once

#include <chrono>

/// The time since some fixed moment.
inline double seconds() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration<double>(now).count();
}
