/*
 * Builds the records of both effects on the first call and hands the host a table of pointers to
 * them.
 */
#include "plugin/HalvetSpatializer.h"
#include "plugin/HalvetSpatializerReflection.h"

namespace {

UnityAudioEffectDefinition define(int (*registerEffect)(UnityAudioEffectDefinition&)) {
    UnityAudioEffectDefinition definition{};
    definition.size = sizeof definition;
    definition.parameterSize = sizeof(HostParameterDefinition);
    definition.hostInterfaceVersion = kHostInterfaceVersion;
    definition.pluginVersion = 0x010000;
    definition.getFloatBuffer = [](UnityAudioEffectState*, const char*, float*, int) { return 0; };
    // The effect adds its name, callbacks and parameters; what neither side sets, such as reset,
    // stays null from the empty braces above.
    definition.parameterCount = registerEffect(definition);
    return definition;
}

} // namespace

int UnityGetAudioEffectDefinitions(UnityAudioEffectDefinition*** definitions) {
    // Static, so the records outlive the call and later calls return the same ones.
    static UnityAudioEffectDefinition effects[] = {
        define(HalvetSpatializer::InternalRegisterEffectDefinition),
        define(HalvetSpatializerReflection::InternalRegisterEffectDefinition),
    };
    static UnityAudioEffectDefinition* pointers[] = {&effects[0], &effects[1]};
    *definitions = pointers;
    return 2;
}
