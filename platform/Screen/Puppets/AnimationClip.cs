/*
 * Turns the JSON of a puppet's animations into clips and tells which value a property has at a
 * frame. The static Read of AnimationClip creates a Track for each entry in a clip's "tracks", and
 * the private Read fills its curves, one per property. A Pose finds the tracks by part ID and
 * samples them. Sampling keeps no position between calls, so frames can be requested in any order.
 * Keys must be listed by ascending frame, because nothing sorts them.
 */
using System.Text.Json;
using Velmora.Screen.Motion;

namespace Velmora.Screen.Puppets;

/// <summary>
/// The animated properties of a part: position, rotation, scale, alpha, and steps forward in the drawing order.
/// </summary>
enum AnimatedProperty { X, Y, Rotation, ScaleX, ScaleY, Alpha, Order }

/// <summary>A value over time, interpolated between its keys.</summary>
readonly struct Curve(float[] frames, float[] values, Ease[] eases)
{
    public float Interpolate(float frame, float defaultValue)
    {
        if (frames == null) return defaultValue;            // default(Curve): the property has no keys
        // Finds the first key after the frame. Of several keys at the same frame the last one
        // counts, so the value jumps there and the division below never gets a zero span.
        int next = 0;
        while (next < frames.Length && frames[next] <= frame) next++;
        if (next == 0) return values[0];
        if (next == frames.Length) return values[^1];
        // The ease belongs to the key where the movement ends. With linear keys 0 at frame 10 and
        // 8 at frame 20, frame 15 gives t = 0.5 and the value 4.
        float t = (frame - frames[next - 1]) / (frames[next] - frames[next - 1]);
        return values[next - 1] + (values[next] - values[next - 1]) * eases[next].Apply(t);
    }

    /// <summary>Returns the value of the last key up to this frame, without interpolation.</summary>
    public float GetLastKey(float frame)
    {
        if (frames == null) return 0;
        // Before the first key the result is 0, whereas Interpolate already returns the first
        // key's value there.
        float value = 0;
        for (int i = 0; i < frames.Length && frames[i] <= frame; i++) value = values[i];
        return value;
    }
}

/// <summary>The curves of a part, one for each property.</summary>
sealed class Track
{
    readonly Curve[] curves = new Curve[Enum.GetValues<AnimatedProperty>().Length];

    /// <summary>
    /// Returned by reference so that Read can assign a curve to its slot. The enum's values are the
    /// indexes and must run from 0 without gaps.
    /// </summary>
    public ref Curve this[AnimatedProperty property] => ref curves[(int)property];
}

/// <summary>An animation of a puppet: the movements of its parts.</summary>
public sealed class AnimationClip
{
    readonly List<(float Frame, string Face)> faces = [];

    public required int FrameCount { get; init; }
    public required float Fps { get; init; }
    public bool Loops { get; init; }
    internal Dictionary<string, Track> Tracks { get; } = [];

    /// <summary>Returns the name of the face at a frame.</summary>
    internal string GetFace(float frame)
    {
        // Applies until the first face key.
        var face = "face";
        foreach (var (from, name) in faces) if (from <= frame) face = name;
        return face;
    }

    public static Dictionary<string, AnimationClip> Read(JsonElement file)
    {
        float fps = file.GetProperty("fps").GetSingle();
        var clips = new Dictionary<string, AnimationClip>();
        foreach (var c in file.GetProperty("clips").EnumerateObject())
        {
            var clip = new AnimationClip
            {
                Fps = fps,
                FrameCount = Math.Max(1, c.Value.GetProperty("frames").GetInt32()),
                Loops = c.Value.TryGetProperty("loop", out var loop) && loop.GetBoolean()
            };
            clips[c.Name] = clip;
            foreach (var track in c.Value.GetProperty("tracks").EnumerateObject())
            {
                // The keys of this track also go through the curves below, so one key can both
                // switch the face and move it.
                if (track.Name == "face")
                    foreach (var key in track.Value.EnumerateArray())
                        if (key.TryGetProperty("v", out var face)) clip.faces.Add((GetFrame(key), face.GetString()!));
                var curves = new Track();
                foreach (var property in Enum.GetValues<AnimatedProperty>())
                    curves[property] = Read(track.Value, property);
                clip.Tracks[track.Name] = curves;
            }
        }
        return clips;
    }

    static float GetFrame(JsonElement key) => key.TryGetProperty("f", out var f) ? f.GetSingle() : 0;

    static Curve Read(JsonElement keys, AnimatedProperty property)
    {
        var (name, sharedName) = property switch
        {
            AnimatedProperty.X => ("x", ""),
            AnimatedProperty.Y => ("y", ""),
            AnimatedProperty.Rotation => ("r", ""),
            AnimatedProperty.ScaleX => ("sx", "s"),
            AnimatedProperty.ScaleY => ("sy", "s"),
            AnimatedProperty.Alpha => ("a", ""),
            _ => ("z", "")
        };
        List<float> frames = [], values = [];
        List<Ease> eases = [];
        foreach (var key in keys.EnumerateArray())
        {
            // A key without this property is skipped, so the curve runs on to the next key that
            // has it. The specific name wins: "s": 2 with "sx": 3 gives ScaleX 3 and ScaleY 2.
            if (!key.TryGetProperty(name, out var value)
                && (sharedName == "" || !key.TryGetProperty(sharedName, out value))) continue;
            frames.Add(GetFrame(key));
            values.Add(value.GetSingle());
            string? ease = key.TryGetProperty("e", out var e) ? e.GetString() : null;
            eases.Add(ease switch
            {
                "lin" => Ease.Linear,
                "in" => Ease.In,
                "out" => Ease.Out,
                "back" => Ease.OutBack,
                "hold" => Ease.Hold,
                _ => Ease.InOut
            });
        }
        // Empty arrays would make Interpolate fail at values[0]; the default curve makes it return
        // the caller's default.
        return frames.Count == 0 ? default : new([.. frames], [.. values], [.. eases]);
    }
}
