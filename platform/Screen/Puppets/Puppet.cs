using System.Text.Json;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Puppets;

/// <summary>
/// An animated look: its drawing, the joints between its parts and all its clips. All
/// figures with this look share it. A <see cref="SpriteClipPlayer"/> plays the clips.
/// </summary>
public sealed class Puppet
{
    readonly Dictionary<string, AnimationClip> clips;
    readonly Dictionary<string, Pose> poses = [];

    internal Puppet(string name, ArtworkPart[] parts, Vector2 ground, Dictionary<string, string> parents,
        Dictionary<string, AnimationClip> clips, Dictionary<string, JsonElement> components)
    {
        Name = name;
        Parts = parts;
        Ground = ground;
        Parents = parents;
        this.clips = clips;
        Components = components;
    }

    public string Name { get; }
    public IReadOnlyCollection<string> ClipNames => clips.Keys;

    /// <summary>The point on the ground on which the figure stands, in units of the drawing.</summary>
    public Vector2 Ground { get; }
    internal ArtworkPart[] Parts { get; }
    internal Dictionary<string, string> Parents { get; }

    /// <summary>Whether the look is a figure with joints, which moves from pose to pose. Effects have none.</summary>
    internal bool HasBody => Parents.Count > 0;

    /// <summary>Additional behaviour: names of components with their fields.</summary>
    public IReadOnlyDictionary<string, JsonElement> Components { get; }

    public bool HasClip(string clipName) => clips.ContainsKey(clipName);

    internal bool HasPart(string id)
    {
        foreach (var part in Parts) if (part.Id == id) return true;
        return false;
    }

    public AnimationClip? FindClip(string clipName) => clips.GetValueOrDefault(clipName);

    /// <summary>
    /// Returns the box around the figure at a frame, relative to the ground point, in units of
    /// the drawing. <paramref name="parts"/> limits it to parts whose IDs have this prefix.
    /// </summary>
    public Box GetBounds(string clipName = "idle", float frame = 0, string parts = "") =>
        GetPose(clipName).GetBounds(frame, parts);

    public Pose GetPose(string clipName)
    {
        if (poses.TryGetValue(clipName, out var pose)) return pose;
        return poses[clipName] = new(this, FindClip(clipName));
    }
}

/// <summary>
/// Reads the animated looks of the art folder, such as "puppets/dianmao", "battle/tower" or "fx/claw". If the name ends
/// with "!", the look has the colours of the opponents.
/// </summary>
public sealed class PuppetFiles(ArtFiles files)
{
    static readonly Dictionary<string, string> empty = [];

    readonly Dictionary<string, Puppet> puppets = [];
    readonly Dictionary<string, Motion> motions = [];
    Dictionary<string, string>? rigParents;

    sealed record Motion(Dictionary<string, AnimationClip> Clips, Dictionary<string, JsonElement> Components);

    public Puppet Get(string name)
    {
        lock (puppets)
        {
            if (puppets.TryGetValue(name, out var puppet)) return puppet;
            return puppets[name] = name.EndsWith('!') && !files.HasTeamColours(name[..^1])
                ? Get(name[..^1]) : Read(name);
        }
    }

    public bool Exists(string name) => files.Exists(name.TrimEnd('!'));

    Puppet Read(string name)
    {
        var look = name.TrimEnd('!');
        bool isCat = look.StartsWith("puppets/");
        var drawing = files.ReadParts(look, look != name);
        var parts = isCat ? [.. drawing.Parts, .. files.ReadParts("puppets/shared").Parts] : drawing.Parts;
        var clips = isCat ? new Dictionary<string, AnimationClip>(GetMotion("puppets/rig").Clips) : [];
        var motion = GetMotion(GetMotionLook(look));
        foreach (var (clipName, clip) in motion.Clips) clips[clipName] = clip;
        return new(name, parts, drawing.Ground ?? drawing.Size / 2, isCat ? GetRigParents() : empty, clips,
            motion.Components);
    }

    // A skin moves like its hero: "dianmao_1" has the clips of "dianmao".
    string GetMotionLook(string look)
    {
        while (!File.Exists(GetPath(look)))
        {
            int separator = look.LastIndexOf('_');
            if (separator <= 0 || look.LastIndexOf('/') >= separator) break;
            look = look[..separator];
        }
        return look;
    }

    string GetPath(string look) => files.GetPath(look, ".json");

    Motion GetMotion(string name)
    {
        if (motions.TryGetValue(name, out var motion)) return motion;
        if (!File.Exists(GetPath(name))) return motions[name] = new([], []);
        using var file = JsonDocument.Parse(File.ReadAllText(GetPath(name)));
        var components = file.RootElement.TryGetProperty("components", out var json)
            ? json.EnumerateObject().ToDictionary(c => c.Name, c => c.Value.Clone())
            : [];
        return motions[name] = new(AnimationClip.Read(file.RootElement), components);
    }

    Dictionary<string, string> GetRigParents()
    {
        if (rigParents != null) return rigParents;
        using var rig = JsonDocument.Parse(File.ReadAllText(GetPath("puppets/rig")));
        var parents = rig.RootElement.GetProperty("parents").EnumerateObject();
        return rigParents = parents.ToDictionary(p => p.Name, p => p.Value.GetString()!);
    }
}
