/*
 * Carries box room settings between the application's records and the shared Room, and stores how
 * reflections are to be made. Setters check everything before they write, so a refused call leaves
 * the settings as they were. The box setters write shared.room and mark it dirty, whereas the
 * getters read activeRoom(), so what comes back need not be what was just set. Simple records hold
 * one reflectance per wall, advanced ones one per wall and band; both find their walls through
 * tables of member pointers.
 */
#include "api/sounds/SoundCall.h"

#include <algorithm>
#include <cmath>

using QevHQ::Room;

// Static box rooms, with their early reflections and reverberation. The application's records list
// walls in their own order.

namespace {

/// By the walls of a Room.
constexpr float qevAudioBoxRoomParameters::*simpleWalls[Room::kWalls] = {
    &qevAudioBoxRoomParameters::reflectRight, &qevAudioBoxRoomParameters::reflectLeft,
    &qevAudioBoxRoomParameters::reflectUp,    &qevAudioBoxRoomParameters::reflectDown,
    &qevAudioBoxRoomParameters::reflectFront, &qevAudioBoxRoomParameters::reflectBehind,
};
// Each entry points to a whole array of bands. The order has to match the wall index of
// reflectance and bandReflectance, and the flat array of the Unity call is read in it as well.
constexpr float (qevAudioAdvancedBoxRoomParameters::*advancedWalls[Room::kWalls])[Room::kBands] = {
    &qevAudioAdvancedBoxRoomParameters::reflectRight,
    &qevAudioAdvancedBoxRoomParameters::reflectLeft,
    &qevAudioAdvancedBoxRoomParameters::reflectUp,
    &qevAudioAdvancedBoxRoomParameters::reflectDown,
    &qevAudioAdvancedBoxRoomParameters::reflectFront,
    &qevAudioAdvancedBoxRoomParameters::reflectBehind,
};

/// False for NaN, too.
template <typename Parameters>
bool hasSize(const Parameters& room) {
    return room.width >= 0.0f && room.height >= 0.0f && room.depth >= 0.0f;
}

} // namespace

// Boxes

qevAudioResult qevAudio_SetSimpleBoxRoomParameters(qevAudioContext_* context,
                                                   const qevAudioBoxRoomParameters* parameters) {
    // Both pointers are tested before the call object exists, since the size check and hasSize
    // read through parameters.
    if (!context || !parameters) return REFUSE("Invalid parameter");
    if (parameters->size != sizeof *parameters)
        return REFUSE("Param size invalid -- mismatched versions?");
    const ContextCall call(context, hasSize(*parameters));
    if (call.refusal()) return call.refusal();
    const bool isStatic = context->reflectionModel == qevAudioReflectionModel_StaticBox ||
                          context->reflectionModel == qevAudioReflectionModel_Automatic;
    if (!isStatic || context->isTracing()) return qevAudioError_InvalidParam;
    // A room with a position of its own isn't overwritten by a simple one. The call still
    // succeeds, and the reflection values aren't even checked.
    if (context->shared.activeRoom().hasPosition) return qevAudioSuccess;
    // Written as a negated range so that NaN is refused too. All walls pass before the first
    // write, so no room is left half changed.
    for (const auto wall : simpleWalls)
        if (!(parameters->*wall >= 0.0f && parameters->*wall <= 1.0f))
            return call.refuse("Reflection parameter out of range, must be between 0 and 1");

    Room& room = context->shared.room;
    room.width = parameters->width;
    room.height = parameters->height;
    room.depth = parameters->depth;
    // Values above kHighestReflectance are lowered to it, and the getter returns the lowered
    // value. The reflectances by band stay as an earlier advanced call left them.
    for (int wall = 0; wall < Room::kWalls; ++wall)
        room.reflectance[wall] =
            std::min(parameters->*simpleWalls[wall], Room::kHighestReflectance);
    room.dirty = true;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetSimpleBoxRoomParameters(qevAudioContext_* context,
                                                   qevAudioBoxRoomParameters* parameters) {
    const ContextCall call(context, parameters);
    if (call.refusal()) return call.refusal();
    const Room& room = context->shared.activeRoom();
    parameters->size = sizeof *parameters;
    parameters->width = room.width;
    parameters->height = room.height;
    parameters->depth = room.depth;
    for (int wall = 0; wall < Room::kWalls; ++wall)
        parameters->*simpleWalls[wall] = room.reflectance[wall];
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAdvancedBoxRoomParameters(
    qevAudioContext_* context, const qevAudioAdvancedBoxRoomParameters* parameters) {
    if (!context || !parameters || parameters->size != sizeof *parameters || !hasSize(*parameters))
        return REFUSE("Invalid parameter");
    const QEV::Vector3<float> centre{parameters->centreX, parameters->centreY, parameters->centreZ};
    // NaN or infinity in one coordinate spoils the length, so a single test covers all three. A
    // room locked to the listener skips it, as its centre isn't used as a position.
    if (!parameters->lockToListener && !std::isfinite(centre.length()))
        return REFUSE("Invalid parameter");

    // The checks above read only the caller's record, so the lock can wait until the shared room
    // is written.
    const std::lock_guard lock(context->mutex);
    Room& room = context->shared.room;
    room.width = parameters->width;
    room.height = parameters->height;
    room.depth = parameters->depth;
    room.hasPosition = !parameters->lockToListener;
    room.position = flipped(centre) * context->unitScale;
    // The bands carry the walls' reflectance here, so the single value per wall goes to its
    // maximum. A simple getter that reads this room therefore reports kHighestReflectance for each
    // wall.
    room.reflectance.fill(Room::kHighestReflectance);
    for (int wall = 0; wall < Room::kWalls; ++wall) {
        const auto& bands = parameters->*advancedWalls[wall];
        // Unlike the simple setter, this limits bad values instead of refusing them: 1.7 becomes
        // 1, -0.2 becomes 0, and NaN fails the comparison and becomes 0 as well.
        std::transform(std::begin(bands), std::end(bands), room.bandReflectance[wall].begin(),
                       [](float band) { return band > 0.0f ? std::min(band, 1.0f) : 0.0f; });
    }
    room.dirty = true;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAdvancedBoxRoomParametersUnity(qevAudioContext_* context,
                                                          bool lockToListener,
                                                          const float bands[24], float width,
                                                          float height, float depth, float centreX,
                                                          float centreY, float centreZ) {
    if (!context || !bands) return REFUSE("Invalid parameter");
    qevAudioAdvancedBoxRoomParameters parameters{};
    parameters.size = sizeof parameters;
    // The 24 floats are six walls of four bands, one wall after the other: right is bands[0] to
    // bands[3], left starts at bands[4], up at bands[8].
    for (const auto wall : advancedWalls) {
        std::copy_n(bands, Room::kBands, parameters.*wall);
        bands += Room::kBands;
    }
    parameters.width = width;
    parameters.height = height;
    parameters.depth = depth;
    parameters.lockToListener = lockToListener;
    parameters.centreX = centreX;
    parameters.centreY = centreY;
    parameters.centreZ = centreZ;
    return qevAudio_SetAdvancedBoxRoomParameters(context, &parameters);
}

qevAudioResult qevAudio_GetAdvancedBoxRoomParameters(
    qevAudioContext_* context, qevAudioAdvancedBoxRoomParameters* parameters) {
    const ContextCall call(context, parameters);
    if (call.refusal()) return call.refusal();
    const Room& room = context->shared.activeRoom();
    // Undoes the setter's conversion. With a unitScale of 0.01, a coordinate of magnitude 200 is
    // stored as 2 and returned as 200.
    const auto centre = flipped(room.position) * (1 / context->unitScale);
    parameters->width = room.width;
    parameters->height = room.height;
    parameters->depth = room.depth;
    parameters->lockToListener = !room.hasPosition;
    parameters->centreX = centre.x;
    parameters->centreY = centre.y;
    parameters->centreZ = centre.z;
    for (int wall = 0; wall < Room::kWalls; ++wall)
        std::copy_n(room.bandReflectance[wall].begin(), Room::kBands,
                    parameters->*advancedWalls[wall]);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetRoomDimensions(qevAudioContext_* context, float extents[3],
                                          float reflectances[6], qevAudioVector3f_* centre) {
    if (!context || !extents || !reflectances || !centre) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    const Room& room = context->shared.activeRoom();
    const float toUnits = 1 / context->unitScale;
    extents[0] = room.width * toUnits;
    extents[1] = room.height * toUnits;
    extents[2] = room.depth * toUnits;
    std::copy(room.reflectance.begin(), room.reflectance.end(), reflectances);
    // Without a position the room goes with the listener, so the centre reported changes whenever
    // the listener moves.
    const auto position = room.hasPosition ? room.position : context->shared.listener.position();
    const auto [x, y, z] = flipped(position) * toUnits;
    *centre = {x, y, z};
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetRoomClutterFactor(qevAudioContext_* context, const float clutter[4]) {
    const auto isNumber = [](float band) { return std::isfinite(band); };
    // Only finiteness is tested; the values are stored without being limited to a range.
    if (!context || !clutter || !std::all_of(clutter, clutter + Room::kBands, isNumber))
        return REFUSE("Invalid parameter");
    const std::lock_guard lock(context->mutex);
    std::copy_n(clutter, Room::kBands, context->clutter.begin());
    return qevAudioSuccess;
}

// Reflections

qevAudioResult qevAudio_SetReflectionModel(qevAudioContext_* context, int32_t model) {
    const ContextCall call(context, model >= qevAudioReflectionModel_StaticBox &&
                                        model <= qevAudioReflectionModel_Automatic);
    if (call.refusal()) return call.refusal();
    context->reflectionModel = model;
    // Any other model drops the dynamic room, Automatic included. Choosing DynamicBox leaves the
    // flag as it is and doesn't set it.
    if (model != qevAudioReflectionModel_DynamicBox) context->shared.hasDynamicRoom = false;
    context->updateTracedPurpose();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetReflectionBounceCount(qevAudioContext_* context, int32_t count) {
    constexpr int32_t most = 24;
    if (!context) return REFUSE("Invalid parameter");
    if (count < 0 || count > most) {
        // Called for its message alone. Its result is dropped, so that the caller can tell a bad
        // count from a missing context.
        REFUSE("Bounce count %d is outside the range 0 - %d", count, most);
        return qevAudioError_OutOfRange;
    }
    const std::lock_guard lock(context->mutex);
    // Takes effect when the next voice is prepared, which limits it to 6 while late reverberation
    // is enabled: a count of 10 then acts as 6, but as 10 without it.
    context->reflectionBounceCount = count;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAmbisonicReflectionOrder(qevAudioContext_* context, int32_t order) {
    if (!context) return REFUSE("Invalid parameter");
    if (order < 0 || order > 1) {
        REFUSE("Reflection order %d is outside the range 0 - 1", order);
        return qevAudioError_OutOfRange;
    }
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    // Ambisonics of order n need (n + 1)² channels: 1 for order 0, 4 for order 1. Order 2 would
    // need 9, more than the four of the playback's field.
    context->playback->reflections.setChannelCount((order + 1) * (order + 1));
    return qevAudioSuccess;
}
