using System;
using System.Collections.Generic;
using System.Linq;
using System.Reflection;
using Numerics = System.Numerics;

// As much of Unity's scripting interface as the scripts in examples/unity/ and their tests use.

namespace UnityEngine {

public struct Vector3 {
    public float x, y, z;
    public Vector3(float x, float y, float z) { this.x = x; this.y = y; this.z = z; }
}

/// In memory column by column. For Numerics, which has vectors on the left, these are rows.
public struct Matrix4x4 {
    Numerics.Matrix4x4 numbers;
    Matrix4x4(Numerics.Matrix4x4 numbers) { this.numbers = numbers; }

    public static Matrix4x4 Scale(Vector3 scale) {
        return new Matrix4x4(Numerics.Matrix4x4.CreateScale(scale.x, scale.y, scale.z));
    }
    /// Of something that is scaled, then turned, and then moved.
    internal static Matrix4x4 Place(Vector3 position, Vector3 eulerAngles, Vector3 scale) {
        const float degree = (float)Math.PI / 180;
        return new Matrix4x4(
            Scale(scale).numbers *
            Numerics.Matrix4x4.CreateFromYawPitchRoll(
                eulerAngles.y * degree, eulerAngles.x * degree, eulerAngles.z * degree) *
            Numerics.Matrix4x4.CreateTranslation(position.x, position.y, position.z));
    }

    public Matrix4x4 inverse {
        get {
            Numerics.Matrix4x4.Invert(numbers, out var inverse);
            return new Matrix4x4(inverse);
        }
    }
    public Vector3 MultiplyPoint3x4(Vector3 point) {
        var image = Numerics.Vector3.Transform(
            new Numerics.Vector3(point.x, point.y, point.z), numbers);
        return new Vector3(image.X, image.Y, image.Z);
    }
    public static Matrix4x4 operator *(Matrix4x4 a, Matrix4x4 b) {
        return new Matrix4x4(b.numbers * a.numbers);
    }

    public static bool operator ==(Matrix4x4 a, Matrix4x4 b) { return a.Equals(b); }
    public static bool operator !=(Matrix4x4 a, Matrix4x4 b) { return !a.Equals(b); }
    public override bool Equals(object other) { return base.Equals(other); }
    public override int GetHashCode() { return numbers.GetHashCode(); }
}

public class GameObject {
    public readonly Transform transform;

    public GameObject() { transform = AddComponent<Transform>(); }

    /// A script starts at once.
    public T AddComponent<T>() where T : Component, new() {
        var component = new T { gameObject = this };
        Component.all.Add(component);
        if (component is MonoBehaviour script) script.enabled = true;
        return component;
    }
}

public class Component {
    internal static readonly List<Component> all = new List<Component>();

    public GameObject gameObject;
    public Transform transform { get { return gameObject.transform; } }

    public T GetComponent<T>() where T : Component {
        return all.OfType<T>().FirstOrDefault(component => component.gameObject == gameObject);
    }
    public T GetComponentInParent<T>() where T : Component {
        return GetComponent<T>() ?? transform.parent?.GetComponentInParent<T>();
    }
    public T[] GetComponentsInChildren<T>() where T : Component {
        return all.OfType<T>().Where(
            component => component.transform.IsChildOf(transform)).ToArray();
    }
}

public class Transform : Component {
    public Transform parent;
    public Vector3 localPosition, localEulerAngles, localScale = new Vector3(1, 1, 1);

    /// Also of itself.
    public bool IsChildOf(Transform other) {
        return this == other || parent != null && parent.IsChildOf(other);
    }

    public Matrix4x4 localToWorldMatrix {
        get {
            Matrix4x4 place = Matrix4x4.Place(localPosition, localEulerAngles, localScale);
            return parent == null ? place : parent.localToWorldMatrix * place;
        }
    }
    public Matrix4x4 worldToLocalMatrix { get { return localToWorldMatrix.inverse; } }
}

public class Mesh {
    public Vector3[] vertices;
    public int[] triangles;
}

public class MeshFilter : Component {
    public Mesh sharedMesh;
}

public class MeshRenderer : Component {
    public bool enabled = true;
}

public class MonoBehaviour : Component {
    bool isEnabled;
    public bool enabled {
        get { return isEnabled; }
        set {
            if (value == isEnabled) return;
            isEnabled = value;
            Send(value ? "OnEnable" : "OnDisable");
        }
    }

    /// What the player does before it draws a frame.
    public static void PlayFrame() {
        foreach (string message in new[] { "Update", "LateUpdate" })
            foreach (MonoBehaviour script in all.OfType<MonoBehaviour>())
                if (script.enabled) script.Send(message);
    }

    void Send(string message) {
        MethodInfo method = GetType().GetMethod(
            message, BindingFlags.Instance | BindingFlags.NonPublic);
        method?.Invoke(this, null);
    }
}

public class RangeAttribute : Attribute { public RangeAttribute(float least, float most) {} }
public class TooltipAttribute : Attribute { public TooltipAttribute(string text) {} }

}
