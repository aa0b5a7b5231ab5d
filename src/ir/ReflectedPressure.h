#pragma once

#include "ir/PressureIR.h"

namespace qeva {

/// Adds a pair's diffuse energy and early reflections to the thread's `irBuffer`, which is at least
/// as long as the partitions. What would ring beyond their length is dropped.
void addReflectedPressure(const PressureIRRequest& request, IRThreadData& thread);

} // namespace qeva
