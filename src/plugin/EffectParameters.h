#pragma once

#include <array>
#include <atomic>

#include "plugin/HostInterface.h"

/// The parameters of one instance of an effect. The host sets them on one thread while a block is
/// rendered on another.
template <size_t count>
class EffectParameters {
public:
    explicit EffectParameters(const HostParameterDefinition (&definitions)[count]) {
        for (size_t i = 0; i < count; ++i) set(int(i), definitions[i].defaultValue);
    }

    float operator[](int index) const { return values_[index].load(std::memory_order_relaxed); }
    void set(int index, float value) { values_[index].store(value, std::memory_order_relaxed); }

    /// These two answer the host, whose index may be wrong. Parameters have no text.
    int write(int index, float value) {
        if (!has(index)) return 1;
        set(index, value);
        return 0;
    }
    int read(int index, float* value, char* text) const {
        if (!has(index)) return 1;
        if (value) *value = (*this)[index];
        if (text) *text = '\0';
        return 0;
    }

private:
    static bool has(int index) { return index >= 0 && size_t(index) < count; }

    std::array<std::atomic<float>, count> values_;
};
