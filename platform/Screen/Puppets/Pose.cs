using Velmora.Screen.Pictures;

namespace Velmora.Screen.Puppets;

/// <summary>
/// A part of a puppet at one frame of a clip. The matrix maps units of the drawing to positions relative to the
/// puppet's ground point.
/// </summary>
public struct PlacedPart
{
    public ArtworkPart Part;
    public int Index;
    public Matrix3x2 Transform;
    public float Alpha;
    internal float Order;
}

/// <summary>
/// Calculates where the parts of a puppet are at a frame of one clip. Parts that the clip never shows are left out. The
/// joints are sorted, parents before children, so each joint is calculated only once. Not thread-safe.
/// </summary>
public sealed class Pose
{
    sealed class Joint
    {
        public required string Id;
        public int Part = -1, Parent = -1;               // −1: no drawing of its own; attached to the ground
        public Vector2 Pivot;
        public float DefaultAlpha = 1;
        public bool IsFlat;                              // lies on the ground, see GroundHeight
        public bool IsFace, IsShadow;
        public bool IsTip, LeadsToTip;            // head, ear or hat; or a joint to which one of them is attached
        public Track? Track;
    }

    const float MinAlpha = .003f;

    /// <summary>Height of parts that lie on the ground: they look shorter, because the camera looks down.</summary>
    const float GroundHeight = .707f;

    readonly Puppet puppet;
    readonly AnimationClip? clip;
    readonly List<Joint> joints = [];
    readonly Matrix3x2[] transforms;
    readonly float[] alphas;
    readonly PlacedPart[] placedParts;
    float? firstTop;

    public Pose(Puppet puppet, AnimationClip? clip)
    {
        (this.puppet, this.clip) = (puppet, clip);
        for (int i = 0; i < puppet.Parts.Length; i++)
        {
            var part = puppet.Parts[i];
            bool isFace = part.Id.StartsWith("face"), isAnimated = clip?.Tracks.ContainsKey(part.Id) == true;
            if (part.IsHidden && !isFace && !isAnimated) continue;                  // the clip never shows this part
            var joint = joints[GetOrAddJoint(part.Id)];
            joint.Part = i;
            joint.IsFace = isFace;
            joint.IsShadow = part.Id == "shadow";
            joint.IsTip = joint.LeadsToTip = part.Id is "head" or "ear_front" or "ear_back" or "hat" or "hat_back";
        }
        transforms = new Matrix3x2[joints.Count];
        alphas = new float[joints.Count];
        placedParts = new PlacedPart[joints.Count];
        for (int i = joints.Count - 1; i >= 0; i--)
            if (joints[i] is { LeadsToTip: true, Parent: >= 0 and var parent }) joints[parent].LeadsToTip = true;
    }

    int GetOrAddJoint(string id)
    {
        int index = joints.FindIndex(j => j.Id == id);
        if (index >= 0) return index;
        string child = id.StartsWith("face") ? "face" : id;
        var parent = id == "root" ? "" : puppet.Parents.GetValueOrDefault(child, "root");
        if (parent == id) parent = "";
        int parentIndex = parent == "" ? -1 : GetOrAddJoint(parent);
        var part = Array.Find(puppet.Parts, p => p.Id == id);
        joints.Add(new()
        {
            Id = id,
            Parent = parentIndex,
            Pivot = part?.Pivot ?? puppet.Ground,
            DefaultAlpha = part?.IsHidden == true ? 0 : 1,
            IsFlat = part?.IsFlat == true,
            Track = clip?.Tracks.GetValueOrDefault(id)
        });
        return joints.Count - 1;
    }

    /// <summary>Returns all parts to draw at a frame, in drawing order. The next call overwrites the span.</summary>
    /// <param name="face">replaces the face from the clip</param>
    public ReadOnlySpan<PlacedPart> PlaceParts(float frame, bool shadow = true, string? face = null)
    {
        face ??= clip?.GetFace(frame) ?? "face";
        int count = 0;
        for (int i = 0; i < joints.Count; i++)
        {
            var j = joints[i];
            float order = PlaceJoint(i, frame), alpha = alphas[i];
            if (j.Part < 0 || alpha <= MinAlpha || j.IsFace && j.Id != face || j.IsShadow && !shadow) continue;
            var part = new PlacedPart
            {
                Part = puppet.Parts[j.Part],
                Index = j.Part,
                Transform = transforms[i] * Matrix3x2.CreateTranslation(-puppet.Ground),
                Alpha = alpha,
                Order = j.IsShadow ? -1e6f : j.Part + order
            };
            int index = count;
            count++;
            for (; index > 0 && placedParts[index - 1].Order > part.Order; index--)
                placedParts[index] = placedParts[index - 1];
            placedParts[index] = part;
        }
        return placedParts.AsSpan(0, count);
    }

    /// <summary>Calculates the position of a joint. Call this for its parent first.</summary>
    /// <returns>steps forward in the drawing order</returns>
    float PlaceJoint(int i, float frame)
    {
        var j = joints[i];
        float alpha = j.DefaultAlpha, order = 0;
        Matrix3x2 transform;
        if (j.Track is { } track)
        {
            float x = track[AnimatedProperty.X].Interpolate(frame, 0);
            float y = track[AnimatedProperty.Y].Interpolate(frame, 0);
            float rotation = track[AnimatedProperty.Rotation].Interpolate(frame, 0);
            float scaleX = track[AnimatedProperty.ScaleX].Interpolate(frame, 1);
            float scaleY = track[AnimatedProperty.ScaleY].Interpolate(frame, 1);
            alpha = track[AnimatedProperty.Alpha].Interpolate(frame, alpha);
            order = track[AnimatedProperty.Order].GetLastKey(frame);
            transform = Matrix3x2.CreateTranslation(-j.Pivot) * Matrix3x2.CreateScale(scaleX, scaleY);
            if (rotation != 0) transform *= Matrix3x2.CreateRotation(rotation * MathF.PI / 180);
            if (j.IsFlat) transform *= Matrix3x2.CreateScale(1, GroundHeight);
            transform *= Matrix3x2.CreateTranslation(j.Pivot.X + x, j.Pivot.Y + y);
        }
        else transform = j.IsFlat ? Matrix3x2.CreateScale(1, GroundHeight, j.Pivot) : Matrix3x2.Identity;
        if (j.Parent >= 0)
        {
            transform *= transforms[j.Parent];
            // A face that is hidden by default takes the alpha of its head.
            alpha = (j.IsFace && j.DefaultAlpha == 0 ? 1 : alpha) * alphas[j.Parent];
        }
        (transforms[i], alphas[i]) = (transform, alpha);
        return order;
    }

    /// <summary>
    /// Returns the y coordinate of the highest tip of head, ears and hat at a frame, relative
    /// to the ground point. It is usually negative, because y points down.
    /// </summary>
    public float GetTopOfHead(float frame)
    {
        float top = 0;
        for (int i = 0; i < joints.Count; i++)
        {
            if (!joints[i].LeadsToTip) continue;
            PlaceJoint(i, frame);
            if (!joints[i].IsTip || alphas[i] <= MinAlpha) continue;
            var box = puppet.Parts[joints[i].Part].Bounds;
            top = Math.Min(top, Vector2.Transform(new(box.Middle.X, box.Y), transforms[i]).Y - puppet.Ground.Y);
        }
        return top;
    }

    /// <summary>The result of <see cref="GetTopOfHead"/> for the first frame, calculated once.</summary>
    public float FirstTopOfHead => firstTop ??= GetTopOfHead(0);

    /// <summary>
    /// Returns the box around all parts at a frame, relative to the ground
    /// point. <paramref name="parts"/> limits it to IDs with this prefix.
    /// </summary>
    public Box GetBounds(float frame, string parts = "")
    {
        Vector2 min = new(float.MaxValue), max = new(float.MinValue);
        foreach (ref readonly var p in PlaceParts(frame))
        {
            var b = p.Part.Bounds;
            if (b.IsEmpty || !p.Part.Id.StartsWith(parts, StringComparison.Ordinal)) continue;
            ReadOnlySpan<Vector2> corners =
                [b.Position, new(b.Right, b.Y), new(b.X, b.Bottom), new(b.Right, b.Bottom)];
            foreach (var corner in corners)
            {
                var point = Vector2.Transform(corner, p.Transform);
                (min, max) = (Vector2.Min(min, point), Vector2.Max(max, point));
            }
        }
        return min.X > max.X ? default : new(min, max - min);
    }
}
