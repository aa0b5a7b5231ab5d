/*
 * Describes, in tables built at compile time, how property numbers map to the fields of scenes,
 * sources, listeners and objects. A row joins a number to a pointer to a member, and rows for
 * single numbers add a pair of functions that convert between the application's unit and the
 * stored one. Shared accessors can thus serve several types by looking up Properties of that type.
 */
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "engine/AudioListener.h"
#include "engine/AudioObject.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"

/// Which fields the application reaches under which property, and in what unit.
namespace qeva::api {

// Both directions are plain function pointers, which lets lambdas without captures fill them in a
// constant expression. The two should undo each other for values in range, or a value would not
// read back as it was set.
struct Conversion {
    float (*toField)(float value);
    float (*toApplication)(float field);
};

constexpr float same(float value) { return value; }
constexpr Conversion asGiven{same, same};
// Clamps only on the way in: -3 is stored as 0 and then reads back as 0.
constexpr Conversion notNegative{[](float value) { return std::max(value, 0.0f); }, same};
// A diameter of 3 is stored as the radius 1.5 and reads back as 3, while a negative one is stored
// as 0.
constexpr Conversion diameterOfRadius{[](float value) { return std::max(value / 2, 0.0f); },
                                      [](float radius) { return 2 * radius; }};
// Levels are relative to 1e-12 watts, so 120 dB is stored as 1 watt and 0 dB as 1e-12 watts, not
// as zero. A field of zero watts would read back as minus infinity.
constexpr Conversion decibelsOfPower{
    [](float level) { return 1e-12f * std::pow(10.0f, level / 10); },
    [](float watts) { return 10 * std::log10(watts / 1e-12f); }};

// A row that names no conversion gets notNegative, so a field that may hold negative numbers has
// to ask for asGiven.
template <typename Object>
struct NumberProperty {
    uint32_t id;
    float Object::*field;
    Conversion conversion = notNegative;
};

template <typename Object>
struct VectorProperty {
    uint32_t id;
    math::Vector4 Object::*field;
};

// Has no general definition, so using a type without a table of its own fails to compile.
template <typename Object>
struct Properties;

template <>
struct Properties<AudioScene> {
    static constexpr NumberProperty<AudioScene> numbers[] = {
        {qevAudioSceneProperty_UnitScale, &AudioScene::unitScale},
    };
};

template <>
struct Properties<AudioSource> {
    // Radius and diameter share one field, so setting a diameter of 4 makes the radius 2. A
    // conversion sees a single value and cannot keep rangeMin below rangeMax;
    // qevAudio_SourceSetPropertyf does that.
    static constexpr NumberProperty<AudioSource> numbers[] = {
        {qevAudioSourceProperty_Radius, &AudioSource::radius},
        {qevAudioSourceProperty_Diameter, &AudioSource::radius, diameterOfRadius},
        {5, &AudioSource::spare1},
        {qevAudioSourceProperty_SoundPower, &AudioSource::soundPower, decibelsOfPower},
        {qevAudioSourceProperty_RangeMin, &AudioSource::rangeMin},
        {qevAudioSourceProperty_RangeMax, &AudioSource::rangeMax},
        {9, &AudioSource::spare2, asGiven},
        {qevAudioSourceProperty_IndirectProbability, &AudioSource::indirectProbability, asGiven},
        {qevAudioSourceProperty_Gain, &AudioSource::gain},
        {qevAudioSourceProperty_MaxIRLength, &AudioSource::maxIRLength},
    };
    static constexpr VectorProperty<AudioSource> vectors[] = {
        {qevAudioVectorProperty_Center, &AudioSource::centre},
        {qevAudioVectorProperty_Velocity, &AudioSource::velocity},
    };
};

template <>
struct Properties<AudioListener> {
    // Unlike the sound power of a source, the level of a listener is stored without conversion.
    static constexpr NumberProperty<AudioListener> numbers[] = {
        {qevAudioListenerProperty_Radius, &AudioListener::radius},
        {qevAudioListenerProperty_Diameter, &AudioListener::radius, diameterOfRadius},
        {5, &AudioListener::spare1},
        {qevAudioListenerProperty_Level, &AudioListener::level, asGiven},
        {7, &AudioListener::spare2, asGiven},
        {qevAudioListenerProperty_RayFactor, &AudioListener::rayFactor, asGiven},
        {qevAudioListenerProperty_Gain, &AudioListener::gain},
        {qevAudioListenerProperty_MaxIRLength, &AudioListener::maxIRLength},
    };
    static constexpr VectorProperty<AudioListener> vectors[] = {
        {qevAudioVectorProperty_Center, &AudioListener::centre},
        {qevAudioVectorProperty_Velocity, &AudioListener::velocity},
    };
};

template <>
struct Properties<AudioObject> {
    static constexpr VectorProperty<AudioObject> vectors[] = {
        {qevAudioVectorProperty_Center, &AudioObject::centre},
    };
};

} // namespace qeva::api
