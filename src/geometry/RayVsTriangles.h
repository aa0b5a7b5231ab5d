#pragma once

#include <algorithm>
#include <bit>
#include <cmath>

#include "geometry/CachedTriangle.h"

namespace qeva::math {

/// Ray-triangle intersection: a ray's search among triangles, after Möller and Trumbore. Both sides
/// of a triangle count.
class RayVsTriangles {
public:
    struct Hit {
        const CachedTriangle* triangles = nullptr;
        int lane = 0;
        float t = 0.0f, u = 0.0f, v = 0.0f;

        uint32_t index() const { return triangles->index[lane]; }
        Vector4 get(const Vector4* rows) const {
            return {rows[0][lane], rows[1][lane], rows[2][lane]};
        }
        bool isWithin(float margin) const {
            return u > -margin && v > -margin && u + v < 1.0f + margin;
        }
    };

    explicit RayVsTriangles(const GeometryRay& ray) : ray_(ray), tMin_(ray.tMin) {
        for (int axis = 0; axis < 3; ++axis) {
            origin_[axis] = ray.origin[axis];
            direction_[axis] = ray.direction[axis];
        }
    }

    /// Notes what the ray hits before tMax, and returns how far it still has to look.
    [[gnu::always_inline]] float test(const CachedTriangle& triangles, float tMax) {
        const auto dot = [](const Vector4* a, const Vector4* b) {
            return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
        };
        Vector4 toOrigin[3], moment[3];
        for (int i = 0; i < 3; ++i) toOrigin[i] = origin_[i] - triangles.corner[i];
        for (int i = 0; i < 3; ++i) {
            const int j = (i + 1) % 3, k = (i + 2) % 3;
            moment[i] = toOrigin[j] * direction_[k] - toOrigin[k] * direction_[j];
        }
        // Infinite for a ray in the triangle's plane; its weights are then infinite or no numbers.
        const Vector4 scale = Vector4(-1.0f) / dot(triangles.normal, direction_);
        const Vector4 u = dot(triangles.edge2, moment) * scale;
        const Vector4 v = -(dot(triangles.edge1, moment) * scale);
        const Vector4 t = dot(triangles.normal, toOrigin) * scale;

        // In a wide band around each triangle, those that pass are looked at one by one.
        const Vector4 isNear = (u > -1e-3f) & (v > -1e-3f) & (u + v < 1.001f);
        unsigned lanes = maskBits(isNear & (t > tMin_) & (t < tMax));
        for (; lanes; lanes &= lanes - 1) {
            const int lane = std::countr_zero(lanes);
            const Hit hit{&triangles, lane, t[lane], u[lane], v[lane]};
            if (hit.t < tMax && (hit.isWithin(1e-6f) || hit.isWithin(rounding(hit)))) {
                hit_ = hit;
                tMax = hit.t;
            }
        }
        return tMax;
    }

    /// The nearest hit, or null.
    const Hit* nearest() const { return hit_.triangles ? &hit_ : nullptr; }

private:
    /// A bound for the error of a hit's weights. Without this margin a ray through an edge or a
    /// corner could miss every triangle around it: sound would leak from closed rooms, and
    /// directions would fall between those measured. Hardly any ray comes so near to an edge.
    [[gnu::cold]] float rounding(const Hit& hit) const {
        const Vector4 toOrigin = ray_.origin - hit.get(hit.triangles->corner);
        const Vector4 edge1 = hit.get(hit.triangles->edge1), edge2 = hit.get(hit.triangles->edge2);
        const float longest = std::max(dot3(edge1, edge1), dot3(edge2, edge2));
        const float product = dot3(toOrigin, toOrigin) * dot3(ray_.direction, ray_.direction);
        const float area = dot3(hit.get(hit.triangles->normal), ray_.direction);
        return 4e-7f * std::sqrt(product * longest) / std::abs(area);
    }

    const GeometryRay& ray_;
    Vector4 origin_[3], direction_[3], tMin_;
    Hit hit_;
};

} // namespace qeva::math
