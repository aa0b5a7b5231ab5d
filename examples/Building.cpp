/*
 * Models three rooms and a door as quads, and hands them to the audio engine. rooms() and door()
 * have a Builder append rectangles, cut into tiles, to the corners and indices of a Part.
 * Part::addTo then describes those lists as a mesh, uploads it with a material, and puts an object
 * that carries it into the scene. The transforms at the end place things in the building, such as
 * the door at its hinge.
 */
#include "Building.h"

#include <cmath>

namespace building {

namespace {

Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Point operator*(Point a, float factor) { return {a.x * factor, a.y * factor, a.z * factor}; }

/// A gap in a wall: in its middle, from the floor up.
struct Opening {
    float width = 0, height = 0;
};

class Builder {
public:
    Builder(Part& part, float tileSize) : part_(part), tileSize_(tileSize) {}

    /// From a corner along two edges. An empty one adds nothing.
    void rectangle(Point corner, Point u, Point v) {
        // An edge of no length gives a count of 0, so the loops don't run and nothing is divided
        // by it.
        const int columns = tilesAlong(u), rows = tilesAlong(v);
        const auto addCorner = [&](int column, int row) {
            // Tiles share no corners: each index is the position of the corner added next, so
            // every four in a row make one quad.
            part_.indices.push_back(uint32_t(part_.corners.size()));
            part_.corners.push_back(corner + u * (float(column) / float(columns)) +
                                    v * (float(row) / float(rows)));
        };
        for (int column = 0; column < columns; ++column) {
            for (int row = 0; row < rows; ++row) {
                addCorner(column, row);
                addCorner(column + 1, row);
                addCorner(column + 1, row + 1);
                addCorner(column, row + 1);
            }
        }
    }

    /// The floor, the ceiling, and the walls on the left and the right.
    void tube(const Room& room) {
        const Point width{room.high.x - room.low.x, 0, 0}, height{0, room.high.y - room.low.y, 0},
            depth{0, 0, room.high.z - room.low.z};
        rectangle(room.low, width, depth);
        rectangle(room.low + height, width, depth);
        rectangle(room.low, height, depth);
        rectangle(room.low + width, height, depth);
    }

    /// The wall across the room at `z`.
    void wall(const Room& room, float z, Opening opening = {}) {
        // This counts on a room centred on x = 0 with its floor at y = 0. For the dry room's door,
        // side is 2 - 0.5 = 1.5: one piece spans -2 to -0.5, one 0.5 to 2, and the one above the
        // door is 3 - 2.1 = 0.9 high. Without an opening the first two meet in the middle and the
        // third is empty.
        const float side = room.high.x - opening.width / 2, height = room.high.y;
        rectangle({room.low.x, 0, z}, {side, 0, 0}, {0, height, 0});
        rectangle({opening.width / 2, 0, z}, {side, 0, 0}, {0, height, 0});
        rectangle({-opening.width / 2, opening.height, z}, {opening.width, 0, 0},
                  {0, height - opening.height, 0});
    }

private:
    int tilesAlong(Point edge) const {
        // Rounds up, so that no tile is longer than asked: 4 m at a tile size of 1.5 gives 3 tiles
        // of 1.33 m.
        return int(std::ceil(std::hypot(edge.x, edge.y, edge.z) / tileSize_));
    }

    Part& part_;
    const float tileSize_;
};

} // namespace

qevAudioMesh Part::describe(qevAudioMaterial material, qevAudioMeshGroup& group) const {
    // One group covers all quads, at four indices each.
    group = {0, indices.size() / 4, qevAudioFaceType_Quads, material};
    qevAudioMesh mesh{};
    mesh.vertexData = corners.data();
    mesh.vertexCount = corners.size();
    mesh.vertexType = qevAudioScalarType_Float32;
    mesh.indexData = indices.data();
    mesh.indexCount = indices.size();
    mesh.indexType = qevAudioScalarType_UInt32;
    mesh.groups = &group;
    mesh.groupCount = 1;
    return mesh;
}

void Part::setProperties(qevAudioMaterial material) const {
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000, absorption);
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Transmission, 1000,
                                  transmission);
}

qevAudioObject Part::addTo(qevAudioPropagationContext context, qevAudioScene scene) const {
    qevAudioMaterial material;
    qevAudio_CreateMaterial(context, &material);
    setProperties(material);

    qevAudioGeometry geometry;
    qevAudioMeshGroup group;
    const qevAudioMesh mesh = describe(material, group);
    qevAudio_CreateGeometry(context, qevAudioGeometryType_Mesh, &geometry);
    qevAudio_GeometryUploadMesh(geometry, &mesh, nullptr);

    qevAudioObject object;
    qevAudio_CreateObject(context, &object, nullptr);
    qevAudio_ObjectSetGeometry(object, geometry);
    qevAudio_SceneAddObject(scene, object);
    return object;
}

std::vector<Part> rooms(float tileSize) {
    // All three parts exist before the builders take references to them. Adding another afterwards
    // could move them in memory.
    std::vector<Part> parts = {
        {dryRoom.absorption, 0}, {corridor.absorption, 0}, {hall.absorption, 0}};
    Builder dry(parts[0], tileSize), passage(parts[1], tileSize), stone(parts[2], tileSize);

    dry.tube(dryRoom);
    dry.wall(dryRoom, dryRoom.high.z);
    dry.wall(dryRoom, dryRoom.low.z, {doorWidth, doorHeight});
    // The corridor has no end walls of its own. The dry room's wall at z = 0 and the hall's at z =
    // -6 close it, except for their gaps.
    passage.tube(corridor);
    stone.tube(hall);
    stone.wall(hall, hall.high.z, {corridor.high.x - corridor.low.x, corridor.high.y});
    stone.wall(hall, hall.low.z);
    return parts;
}

Part door() {
    Part part{0.5f, 0.01f};
    // With the height as tile size, both edges round up to one tile. The hinge is the edge at x =
    // 0.
    Builder(part, doorHeight).rectangle({0, 0, 0}, {doorWidth, 0, 0}, {0, doorHeight, 0});
    return part;
}

Transform placedAt(Point place, float angle) {
    const float c = std::cos(angle), s = std::sin(angle);
    // The rows are the turned x, y and z axes, then the place. After a quarter turn x points to
    // (0, 0, -1), which is ahead.
    return {{c, 0, -s, 0, /**/ 0, 1, 0, 0, /**/ s, 0, c, 0, /**/ place.x, place.y, place.z, 1}};
}

// The hinge is on the left of the doorway, at x = -0.5. A quarter turn takes the door's other edge
// from x = 0.5, z = 0 to x = -0.5, z = -1.
Transform doorOpenBy(float angle) { return placedAt({-doorWidth / 2, 0, dryRoom.low.z}, angle); }

} // namespace building
