using System;
using System.Linq;
using System.Runtime.InteropServices;
using UnityEngine;

/// A level with a wall, a floor and a door around a listener in the origin, who looks along z.
static class HalvetGeometryTest {
    static void Main() {
        Transform level = new GameObject().transform;
        level.localScale = new Vector3(2, 3, 4);
        level.gameObject.AddComponent<MeshFilter>(); // still without a mesh
        Transform wall = Place(level, new Vector3(0, 0, 1), new Vector3(0, 0, 0));
        Transform cellar = Place(level, new Vector3(0, -2, 0), new Vector3(0, 90, 0));
        Transform floor = Place(cellar, new Vector3(0, 1, 0), new Vector3(90, 0, 0));
        Transform hinge = Place(level, new Vector3(-1, 0, -0.5f), new Vector3(0, 0, 0));
        Transform panel = Place(hinge, new Vector3(0, 0, 0.5f), new Vector3(0, 90, 0));
        Transform trigger = Place(level, new Vector3(0, 0, -1), new Vector3(0, 0, 0));
        Transform coarse = Place(level, new Vector3(1, 0, 0), new Vector3(0, 90, 0));
        foreach (Transform place in new[] { wall, floor, panel, trigger, coarse })
            place.gameObject.AddComponent<MeshFilter>().sharedMesh = square;
        var triggerRenderer = trigger.gameObject.AddComponent<MeshRenderer>();
        triggerRenderer.enabled = false;
        coarse.gameObject.AddComponent<HalvetGeometry>().enabled = false; // leaves it out

        var door = hinge.gameObject.AddComponent<HalvetGeometry>();
        var walls = level.gameObject.AddComponent<HalvetGeometry>();
        ExpectHidden("ahead, left, below", "as the level is built");

        level.localEulerAngles = new Vector3(0, 90, 0);
        MonoBehaviour.PlayFrame();
        ExpectHidden("ahead, right, below", "after the level has turned to the right");
        level.localEulerAngles = new Vector3(-90, 0, 0);
        MonoBehaviour.PlayFrame();
        ExpectHidden("ahead, left, above", "after the level has turned up");
        hinge.localEulerAngles = new Vector3(0, -90, 0);
        MonoBehaviour.PlayFrame();
        ExpectHidden("ahead, above", "after the door has opened");

        // When nothing needs the module's context any more, it ends.
        door.enabled = walls.enabled = false;
        ExpectHidden("", "between two levels");
        new GameObject().AddComponent<HalvetGeometry>(); // without meshes
        triggerRenderer.enabled = true;
        walls.enabled = true;
        ExpectHidden("ahead, above, below", "in the next level, where the trigger is shown");

        walls.enabled = false;
        walls.transmission = 1;
        walls.enabled = true;
        ExpectHidden("", "behind glass");
    }

    static Transform Place(Transform parent, Vector3 position, Vector3 angles) {
        Transform place = new GameObject().transform;
        place.parent = parent;
        place.localPosition = position;
        place.localEulerAngles = angles;
        return place;
    }

    /// Of 1 m. It faces z.
    static readonly Mesh square = new Mesh {
        vertices = new[] { new Vector3(-0.5f, -0.5f, 0), new Vector3(0.5f, -0.5f, 0),
                           new Vector3(0.5f, 0.5f, 0), new Vector3(-0.5f, 0.5f, 0) },
        triangles = new[] { 0, 1, 2, 2, 3, 0 }
    };

    static void ExpectHidden(string expected, string when) {
        var sounds = new[] {
            (name: "ahead", x: 0, y: 0, z: 9), (name: "behind", x: 0, y: 0, z: -9),
            (name: "left", x: -9, y: 0, z: 0), (name: "right", x: 9, y: 0, z: 0),
            (name: "above", x: 0, y: 9, z: 0), (name: "below", x: 0, y: -9, z: 0)
        };
        string hidden = string.Join(", ", sounds.Where(
            sound => !IsHeard(sound.x, sound.y, sound.z)).Select(sound => sound.name));
        if (hidden != expected)
            throw new Exception($"Hidden {when}: \"{hidden}\" instead of \"{expected}\"");
    }

    static bool IsHeard(float x, float y, float z) {
        const int frames = 512;
        var click = new float[frames];
        click[0] = 1;
        var ears = new float[2 * frames];
        DYX_CreateFreeFieldStream(48000, frames, out IntPtr stream);
        DYX_ProcessFreeFieldStreamInterleaved(stream, click, ears, x, y, -z);
        DYX_DestroyFreeFieldStream(stream);
        return ears.Any(sample => sample != 0);
    }

    const string Module = "AudioPluginHalvet";

    [DllImport(Module)]
    static extern void DYX_CreateFreeFieldStream(int sampleRate, int frames, out IntPtr stream);
    [DllImport(Module)]
    static extern int DYX_ProcessFreeFieldStreamInterleaved(
        IntPtr stream, float[] mono, float[] stereo, float x, float y, float z);
    [DllImport(Module)]
    static extern void DYX_DestroyFreeFieldStream(IntPtr stream);
}
