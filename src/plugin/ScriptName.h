#pragma once

#include "qevAudio.h"

/// Exports a function of the same source file to scripts, under the name that they know.
#define SCRIPT_NAME(name, function) \
    extern "C" QEV_AUDIO_API decltype(function) name __attribute__((alias(#function)))
