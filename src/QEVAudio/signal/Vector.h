#pragma once

#include <cmath>

namespace QEV {

/// A position or direction of the voice renderer: x right, y up, z forward.
template <typename T>
struct Vector3 {
    T x = 0;
    T y = 0;
    T z = 0;

    T& operator[](int axis) { return axis == 0 ? x : axis == 1 ? y : z; }
    T operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
    bool operator==(const Vector3&) const = default;

    friend Vector3 operator+(Vector3 a, Vector3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Vector3 operator-(Vector3 a, Vector3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Vector3 operator*(Vector3 a, T s) { return {a.x * s, a.y * s, a.z * s}; }

    T length() const { return std::sqrt(dot(*this, *this)); }

    /// A zero vector stays zero.
    Vector3 normalised() const {
        const T l = length();
        return l > 0 ? *this * (1 / l) : Vector3{};
    }
};

template <typename T>
T dot(Vector3<T> a, Vector3<T> b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

template <typename T>
Vector3<T> cross(Vector3<T> a, Vector3<T> b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

/// An orientation: the rows are its right, up and forward axes in world coordinates.
template <typename T>
struct Matrix3 {
    Vector3<T> right{1, 0, 0};
    Vector3<T> up{0, 1, 0};
    Vector3<T> forward{0, 0, 1};

    /// The axes are normalised, not made orthogonal.
    static Matrix3 facing(Vector3<T> forward, Vector3<T> up) {
        forward = forward.normalised();
        up = up.normalised();
        return {cross(up, forward), up, forward};
    }

    /// The same at right angles. Applications may give the world's top for that of a tilted head:
    /// it gives way to the front. While both lie on one line, the sides stay as they were `before`.
    Matrix3 orthogonalised(const Matrix3& before) const {
        const Vector3<T> tops[] = {up, cross(forward, before.right), before.up};
        for (const Vector3<T> top : tops) {
            const Vector3<T> side = cross(top, forward);
            if (side.length() > T(1e-3)) {
                const Vector3<T> unit = side.normalised();
                return {unit, cross(forward, unit), forward};
            }
        }
        return before; // it faces nowhere
    }

    /// From world coordinates into this orientation's own.
    Vector3<T> operator*(Vector3<T> v) const {
        return {dot(right, v), dot(up, v), dot(forward, v)};
    }
};

} // namespace QEV
