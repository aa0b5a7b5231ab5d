/*
 * Finds the early reflections of a box-shaped room by mirroring the source in its walls.
 * findReflections checks that the listener is inside, has findImages fill a fixed list of slots
 * with images and wall gains, then adds delays and distance attenuation and silences all but the
 * loudest. Places are relative to the listener, who is the origin, so an image's length is its
 * distance. A slot without a path stays in the list with gain 0, because EarlyReflections matches
 * paths by index.
 */
#include "QEVAudio/reflections/AcousticPaths.h"

#include "QEVAudio/signal/Direction.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

namespace QevHQ {

namespace {

using Vector = QEV::Vector3<float>; // from the listener, in world axes

/// Quieter images are left out.
constexpr float kLeastGain = 0.0001f;

/// Images farther away are silent, in metres. Their delays might not fit an int.
constexpr float kFarthest = 1e6f;

struct Wall {
    int axis;
    float side;     ///< 1 or -1.
    float position; ///< On its axis.
    float gain;

    Vector imageSource(Vector source) const {
        source[axis] = 2.0f * position - source[axis];
        return source;
    }

    /// The gain of the image. Sources behind the wall have none.
    float reflect(Vector source, float sourceGain) const {
        // An image in the opposite wall still counts as inside. A source gain of 0 gives 0, as it
        // can't reach kLeastGain.
        const bool inside = side * (position - source[axis]) > 0.0f;
        return inside && sourceGain * gain >= kLeastGain ? sourceGain * gain : 0.0f;
    }
};

std::array<Wall, Room::kWalls> wallsOf(const Room& room, Vector centre) {
    std::array<Wall, Room::kWalls> walls;
    for (int i = 0; i < Room::kWalls; ++i) {
        // Walls come in pairs, the positive side first: wall 3 is axis 1, side -1.
        const int axis = i / 2;
        const float side = i % 2 == 0 ? 1.0f : -1.0f;
        walls[i] = {axis, side, centre[axis] + side * 0.5f * room.size()[axis],
                    room.meanReflectance(i) / std::numbers::pi_v<float>};
    }
    return walls;
}

/// How loud the source is in the direction in which it reaches the wall.
float directivityTowards(const Wall& wall, Vector source, const ReflectionConfig& config) {
    if (!config.directivityForward) return 1.0f;
    const Vector image = wall.imageSource(source);
    // Where the line from the listener to the image crosses the wall: with the wall at 2 and the
    // image at 3, two thirds of the way. The divisor isn't 0 as long as the listener is in the
    // room and the source in front of the wall, so this is called only after reflect has given a
    // gain.
    const Vector reflectionPoint = image * (wall.position / image[wall.axis]);
    const float angle = calculateAngle(*config.directivityForward, reflectionPoint - source);
    Room::Bands gains;
    config.context.directivity.calculateDirectivityFactor(angle, gains.data());
    return std::accumulate(gains.begin(), gains.end(), 0.0f) / Room::kBands;
}

/// The images and their gains, for a listener inside the room.
AcousticPaths findImages(Vector source, const ReflectionConfig& config, Vector centre) {
    AcousticPaths paths;
    AcousticPathDescription* path = paths.data();
    const auto walls = wallsOf(config.context.activeRoom(), centre);
    for (const Wall& first : walls) {
        const Vector image = first.imageSource(source);
        float gain = first.reflect(source, config.gain);
        if (gain > 0.0f) gain *= directivityTowards(first, source, config);
        *path++ = {image, -gain};
        for (const Wall& second : walls) {
            // In a corner the order of the walls makes no difference.
            const bool opposite = second.axis == first.axis && second.side != first.side;
            // Opposite walls count in both orders, since their images differ. The first walls thus
            // get 5, 5, 3, 3, 1 and 1 second ones, which together with the 6 single reflections
            // fill the 24 slots exactly.
            if (!opposite && &second <= &first) continue;
            *path++ = {second.imageSource(image), second.reflect(image, gain)};
        }
    }
    return paths;
}

bool isListenerInsideRoom(Vector centre, Vector size) {
    return std::fabs(centre.x) <= 0.5f * size.x && std::fabs(centre.y) <= 0.5f * size.y &&
           std::fabs(centre.z) <= 0.5f * size.z;
}

void keepLoudest(size_t count, AcousticPaths& paths) {
    if (count >= paths.size()) return;
    std::array<AcousticPathDescription*, std::tuple_size_v<AcousticPaths>> ranking;
    for (size_t i = 0; i < paths.size(); ++i) ranking[i] = &paths[i];
    std::nth_element(ranking.begin(), ranking.begin() + count, ranking.end(),
                     [](const auto* a, const auto* b) {
                         const float difference = std::fabs(a->gain) - std::fabs(b->gain);
                         // Equal gains are ranked by slot, so that a tie is settled the same way
                         // at each refresh.
                         return difference == 0.0f ? a < b : difference > 0.0f;
                     });
    for (size_t i = count; i < ranking.size(); ++i) ranking[i]->gain = 0.0f;
}

} // namespace

AcousticPaths findReflections(Vector source, const ReflectionConfig& config) {
    HRTFContext& context = config.context;
    const Room& room = context.activeRoom();
    const Vector centre = room.centreFrom(context.listener.position());
    if (!isListenerInsideRoom(centre, room.size())) return {};

    AcousticPaths paths = findImages(source, config, centre);

    const float samplesPerMetre = float(context.sampleRate) / kSoundSpeed;
    const float directDelay = config.timeOfArrival ? 0.0f : source.length() * samplesPerMetre;
    std::minstd_rand random(config.jitterSeed);
    for (AcousticPathDescription& path : paths) {
        const float distance = path.position.length();
        // The generator stays below 2³¹, so jitter is 0 to 0.01 and lengthens a path by up to 1 %.
        // A number is drawn for silent slots too, so that each slot keeps its jitter while the
        // seed is the same.
        const float jitter = context.reflectionJitter ? 0.02f * 0x1p-32f * float(random()) : 0.0f;
        const float attenuation = config.attenuation.gain(distance);
        if (distance < kFarthest && attenuation > 0.0f) {
            // At 100 samples per metre, with the source 3 m and the image 5 m away, this is 500 −
            // 300 = 200 samples, or 205 with the full jitter.
            const float delay = distance * samplesPerMetre * (1.0f + jitter) - directDelay;
            path.delay = int(std::max(0.0f, delay) + 0.5f);
            path.gain *= attenuation;
        } else {
            path = {}; // also when either isn't a number
        }
    }
    // Comes after the attenuation, so that levels at the listener are compared.
    keepLoudest(context.reflectionLimit, paths);
    return paths;
}

} // namespace QevHQ
