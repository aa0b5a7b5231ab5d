using System;
using System.Collections.Generic;
using System.Linq;
using System.Runtime.InteropServices;
using UnityEngine;

/// The meshes of this object and of those below it occlude sounds, and form the rooms in which
/// these reverberate. Put one on the level, and one on each thing that moves or disappears, such as
/// a door. It reads the meshes and its own values when it is enabled.
///
/// A mesh whose Mesh Renderer is off then, such as the box of a trigger, is no wall. If it is shown
/// later, it becomes one when this is next enabled. A mesh without a renderer is a wall: it may
/// stand for a finer one, or for a Terrain.
///
/// The meshes need Read/Write in their import settings. Their objects mustn't be Batching Static,
/// since Unity then merges the meshes.
public class HalvetGeometry : MonoBehaviour {
    [Range(0, 1)]
    [Tooltip("How much of the sound a surface absorbs. Stone: 0.02, wood: 0.1, thick carpet: 0.6.")]
    public float absorption = 0.1f;
    [Range(0, 1)]
    [Tooltip("How much passes through it. A door has two, so 0.1 makes sounds 20 dB quieter.")]
    public float transmission = 0;

    IntPtr material, geometry;
    Matrix4x4 place;

    void OnEnable() {
        Check(qevAudio_GetPluginContext(out IntPtr context, 0));
        Check(qevAudio_CreateAudioMaterial(context, out material));
        Check(qevAudio_AudioMaterialSetFrequency(material, 0, 1000, absorption));
        Check(qevAudio_AudioMaterialSetFrequency(material, 1, 1000, transmission));
        Check(qevAudio_CreateAudioGeometry(context, out geometry));
        Move();
        Upload();
    }

    void LateUpdate() {
        if (transform.localToWorldMatrix != place) Move();
    }

    void OnDisable() {
        qevAudio_DestroyAudioGeometry(geometry);
        qevAudio_DestroyAudioMaterial(material);
        geometry = material = IntPtr.Zero;
    }

    void Move() {
        place = transform.localToWorldMatrix;
        // Halvet's z points behind.
        Matrix4x4 mirrored = Matrix4x4.Scale(new Vector3(1, 1, -1)) * place;
        Check(qevAudio_AudioGeometrySetTransform(geometry, ref mirrored));
    }

    void Upload() {
        var vertices = new List<Vector3>();
        var triangles = new List<int>();
        foreach (MeshFilter filter in GetComponentsInChildren<MeshFilter>()) {
            Mesh mesh = filter.sharedMesh;
            if (mesh == null || filter.GetComponentInParent<HalvetGeometry>() != this) continue;
            var renderer = filter.GetComponent<MeshRenderer>();
            if (renderer != null && !renderer.enabled) continue;
            Matrix4x4 toThis = transform.worldToLocalMatrix * filter.transform.localToWorldMatrix;
            int first = vertices.Count;
            vertices.AddRange(mesh.vertices.Select(toThis.MultiplyPoint3x4));
            triangles.AddRange(mesh.triangles.Select(index => first + index));
        }
        var group = new MeshGroup { faceCount = (ulong)triangles.Count / 3, material = material };
        Check(qevAudio_AudioGeometryUploadMeshArrays(
            geometry, vertices.ToArray(), 0, (ulong)vertices.Count, 0, ScalarType.Float32,
            triangles.ToArray(), 0, (ulong)triangles.Count, ScalarType.Int32, ref group, 1));
    }

    static void Check(int result) {
        if (result != 0) throw new InvalidOperationException("Halvet: error " + result);
    }

    // From qevAudio.h

    const string Module = "AudioPluginHalvet";

    enum ScalarType : uint { Int32 = 4, Float32 = 9 }

    [StructLayout(LayoutKind.Sequential, Pack = 4)]
    struct MeshGroup {
        public ulong indexOffset, faceCount;
        public uint faceType;
        public IntPtr material;
    }

    [DllImport(Module)]
    static extern int qevAudio_GetPluginContext(out IntPtr context, uint clientType);

    [DllImport(Module)]
    static extern int qevAudio_CreateAudioMaterial(IntPtr context, out IntPtr material);
    [DllImport(Module)]
    static extern int qevAudio_DestroyAudioMaterial(IntPtr material);
    [DllImport(Module)]
    static extern int qevAudio_AudioMaterialSetFrequency(
        IntPtr material, uint property, float frequency, float value);

    [DllImport(Module)]
    static extern int qevAudio_CreateAudioGeometry(IntPtr context, out IntPtr geometry);
    [DllImport(Module)]
    static extern int qevAudio_DestroyAudioGeometry(IntPtr geometry);
    [DllImport(Module)]
    static extern int qevAudio_AudioGeometrySetTransform(IntPtr geometry, ref Matrix4x4 transform);
    [DllImport(Module)]
    static extern int qevAudio_AudioGeometryUploadMeshArrays(
        IntPtr geometry, Vector3[] vertices, ulong vertexOffset, ulong vertexCount,
        ulong vertexStride, ScalarType vertexType, int[] indices, ulong indexOffset,
        ulong indexCount, ScalarType indexType, ref MeshGroup groups, ulong groupCount);
}
