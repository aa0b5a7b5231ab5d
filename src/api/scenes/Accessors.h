/*
 * Reads and writes the fields of engine objects for the exported functions, through templates that
 * need only the members they name, such as `flags`, `geometry` and `transform`. Numbers and
 * vectors are found by id in the tables of `Properties<Object>`, whose rows name the field and,
 * for numbers, a conversion between the application's value and the stored one. A whole pose goes
 * through the same vector calls, under an id of its own. No lock is taken here.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <iterator>

#include "api/scenes/Properties.h"
#include "scene/AudioGeometry.h"

/// What the exported functions do alike for several kinds of objects. They check all that they are
/// given, and change nothing when they refuse it.
namespace qeva::api {

/// For fields that the engine keeps as they come.
template <typename Object, typename Base, typename Field, typename Value>
qevAudioResult setField(Object* object, Field Base::*field, Value value) {
    // `Base` is deduced apart from `Object`, since a pointer to an inherited field carries the
    // class that declares it. The value isn't checked, so a null pointer can be stored to clear a
    // field.
    if (!object) return qevAudioError_InvalidParam;
    object->*field = value;
    return qevAudioSuccess;
}

template <typename Object, typename Base, typename Field, typename Value>
qevAudioResult getField(const Object* object, Field Base::*field, Value* value) {
    if (!object || !value) return qevAudioError_InvalidParam;
    *value = object->*field;
    return qevAudioSuccess;
}

// Other bits stay as they are: flags 5 with flag 4 become 1 when it is disabled, and 5 again when
// it is enabled.
inline uint32_t withFlag(uint32_t flags, uint32_t flag, bool enable) {
    return enable ? flags | flag : flags & ~flag;
}

template <typename Object>
qevAudioResult setFlag(Object* object, uint32_t flag, bool enable) {
    if (!object) return qevAudioError_InvalidParam;
    object->flags = withFlag(object->flags, flag, enable);
    return qevAudioSuccess;
}

template <typename Object>
qevAudioResult setGeometry(Object* object, AudioGeometry* geometry) {
    if (!object) return qevAudioError_InvalidParam;
    // Null takes the geometry off and has no context to compare.
    if (geometry && geometry->context != object->context) return qevAudioError_NotAttached;
    object->geometry = geometry;
    return qevAudioSuccess;
}

/// Gives the application what its context has created.
template <typename Object>
qevAudioResult deliver(Object* created, Object** handle) {
    // The handle keeps its old value when nothing was created. It isn't tested here, so callers
    // must refuse a null one first.
    if (!created) return qevAudioError_AllocationFailed;
    *handle = created;
    return qevAudioSuccess;
}

// Numbers, by `Properties`

/// Null when there is no such property.
template <typename Table>
auto findProperty(const Table& table, uint32_t id) {
    // If two rows share an id, the first counts.
    const auto* row =
        std::find_if(std::begin(table), std::end(table), [&](auto& row) { return row.id == id; });
    return row == std::end(table) ? nullptr : row;
}

template <typename Object>
qevAudioResult setNumber(Object* object, uint32_t id, float value) {
    const auto* property = findProperty(Properties<Object>::numbers, id);
    // NaN has to be stopped here: it compares false with both limits, so std::clamp would let it
    // through.
    if (!object || !property || std::isnan(value)) return qevAudioError_InvalidParam;
    // The limits apply after the conversion, so a result of infinity is stored as FLT_MAX.
    object->*property->field = std::clamp(property->conversion.toField(value), -FLT_MAX, FLT_MAX);
    return qevAudioSuccess;
}

template <typename Object>
qevAudioResult getNumber(const Object* object, uint32_t id, float* value) {
    const auto* property = findProperty(Properties<Object>::numbers, id);
    if (!object || !property || !value) return qevAudioError_InvalidParam;
    *value = property->conversion.toApplication(object->*property->field);
    return qevAudioSuccess;
}

// Poses and vectors

constexpr size_t rowLength = 4; ///< the last number of a row means nothing

// Looks at three numbers, so the fourth of a row may even be NaN.
inline bool isFinite(const float* vector) {
    return std::isfinite(vector[0]) && std::isfinite(vector[1]) && std::isfinite(vector[2]);
}

inline math::Vector4 toVector(const float* xyz) { return {xyz[0], xyz[1], xyz[2]}; }

template <typename Object>
qevAudioResult setTransform(Object* object, const float* rows) {
    if (!object || !rows) return qevAudioError_InvalidParam;
    // All rows are tested before the pose is stored, so a bad translation can't leave new axes
    // behind. Rows 0 to 2 are the axes; the translation is row 3 and starts at 3 * 4 = 12.
    for (size_t row = 0; row < 4; ++row)
        if (!isFinite(rows + row * rowLength)) return qevAudioError_InvalidParam;
    object->transform = {{toVector(rows), toVector(rows + 4), toVector(rows + 8)},
                         toVector(rows + 12)};
    return qevAudioSuccess;
}

template <typename Object>
qevAudioResult getTransform(const Object* object, float* rows) {
    if (!object || !rows) return qevAudioError_InvalidParam;
    const auto& [basis, translation] = object->transform;
    for (const math::Vector4& row : {basis.x, basis.y, basis.z, translation}) {
        // The application's array need not be aligned as a vector is.
        row.storeUnaligned(rows);
        rows += rowLength;
    }
    return qevAudioSuccess;
}

template <typename Object>
qevAudioResult setVector(Object* object, uint32_t id, const float* values) {
    // This id stands for sixteen numbers instead of three, so it must branch off before the table
    // is searched.
    if (id == qevAudioVectorProperty_Transform) return setTransform(object, values);
    const auto* property = findProperty(Properties<Object>::vectors, id);
    if (!object || !property || !values || !isFinite(values)) return qevAudioError_InvalidParam;
    object->*property->field = toVector(values);
    return qevAudioSuccess;
}

template <typename Object>
qevAudioResult getVector(const Object* object, uint32_t id, float* values) {
    if (id == qevAudioVectorProperty_Transform) return getTransform(object, values);
    const auto* property = findProperty(Properties<Object>::vectors, id);
    if (!object || !property || !values) return qevAudioError_InvalidParam;
    // Writes three numbers, so an array of three is enough for ids other than the transform's.
    for (size_t axis = 0; axis < 3; ++axis) values[axis] = (object->*property->field)[axis];
    return qevAudioSuccess;
}

} // namespace qeva::api
