#pragma once

#include <mutex>

namespace QevHQ {

/// Serialises the rendering of voices with changes to what they share: HRTFs, directivity, the
/// reflection ring.
///
/// It is the last lock to take: who holds it waits for no other. A holder may call what takes it
/// again. It outlives every static object, so that voices may still end while the process does.
std::recursive_mutex& gProcessMutex();

} // namespace QevHQ
