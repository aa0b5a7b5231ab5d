#pragma once

namespace qeva {

/// The HRTF of listeners who bring none: a file in memory, for `HRTF::readInternalHRTF`. It holds
/// two ears in spherical harmonics of order 3. tools/DefaultHRTF writes it when the module is
/// built.
extern "C" const unsigned char defaultHRTFData[32824];

} // namespace qeva
