#pragma once

/// The version of the interface.
inline constexpr int kVersionMajor = 1;
inline constexpr int kVersionMinor = 60;
inline constexpr int kVersionPatch = 0;
inline constexpr const char* kVersionText = "1.60.0";
