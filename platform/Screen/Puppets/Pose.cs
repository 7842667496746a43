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
/// Position of a joint relative to its parent: offset in units of the drawing, rotation in degrees.
/// </summary>
readonly record struct JointPosition(float X, float Y, float Rotation, float ScaleX, float ScaleY, float Alpha)
{
    /// <summary>Returns a position between two others. The joint turns the shorter way round.</summary>
    internal static JointPosition Lerp(in JointPosition from, in JointPosition to, float share) => new(
        float.Lerp(from.X, to.X, share), float.Lerp(from.Y, to.Y, share),
        to.Rotation + MathF.IEEERemainder(from.Rotation - to.Rotation, 360) * (1 - share),
        float.Lerp(from.ScaleX, to.ScaleX, share), float.Lerp(from.ScaleY, to.ScaleY, share),
        float.Lerp(from.Alpha, to.Alpha, share));
}

/// <summary>The pose from which a figure moves into a clip that has just begun.</summary>
/// <param name="Joints">the joints' positions when the clip began, in the order of the clip's pose</param>
/// <param name="Share">how much of the old pose is left, 0 to 1</param>
readonly record struct PoseTransition(JointPosition[]? Joints, float Share)
{
    internal bool IsOver => Joints == null || Share <= 0;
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
        this.puppet = puppet;
        this.clip = clip;
        for (int i = 0; i < puppet.Parts.Length; i++)
        {
            var part = puppet.Parts[i];
            bool isFace = part.Id.StartsWith("face"), isAnimated = clip?.Tracks.ContainsKey(part.Id) == true;
            if (part.IsHidden && !isFace && !isAnimated) continue;                  // the clip never shows this part
            var joint = joints[GetOrAddJoint(part.Id)];
            joint.Part = i;
            joint.IsFace = isFace;
            joint.IsShadow = part.Id == "shadow";
            joint.IsTip = part.Id is "head" or "ear_front" or "ear_back" or "hat" or "hat_back";
            joint.LeadsToTip = joint.IsTip;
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
    public ReadOnlySpan<PlacedPart> PlaceParts(float frame, bool shadow = true, string? face = null) =>
        PlaceParts(frame, default, shadow, face);

    internal ReadOnlySpan<PlacedPart> PlaceParts(float frame, PoseTransition transition, bool shadow, string? face)
    {
        face ??= clip?.GetFace(frame) ?? "face";
        int count = 0;
        for (int i = 0; i < joints.Count; i++)
        {
            var j = joints[i];
            float order = PlaceJoint(i, frame, transition), alpha = alphas[i];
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
    float PlaceJoint(int i, float frame, PoseTransition transition)
    {
        var j = joints[i];
        var position = GetJointPosition(i, frame, transition);
        float alpha = position.Alpha;
        Matrix3x2 transform;
        if (j.Track != null || !transition.IsOver)
        {
            transform = Matrix3x2.CreateTranslation(-j.Pivot)
                * Matrix3x2.CreateScale(position.ScaleX, position.ScaleY);
            if (position.Rotation != 0) transform *= Matrix3x2.CreateRotation(position.Rotation * MathF.PI / 180);
            if (j.IsFlat) transform *= Matrix3x2.CreateScale(1, GroundHeight);
            transform *= Matrix3x2.CreateTranslation(j.Pivot.X + position.X, j.Pivot.Y + position.Y);
        }
        else transform = j.IsFlat ? Matrix3x2.CreateScale(1, GroundHeight, j.Pivot) : Matrix3x2.Identity;
        if (j.Parent >= 0)
        {
            transform *= transforms[j.Parent];
            // A face that is hidden by default takes the alpha of its head.
            alpha = (j.IsFace && j.DefaultAlpha == 0 ? 1 : alpha) * alphas[j.Parent];
        }
        transforms[i] = transform;
        alphas[i] = alpha;
        return j.Track?[AnimatedProperty.Order].GetLastKey(frame) ?? 0;
    }

    JointPosition GetJointPosition(int i, float frame, PoseTransition transition)
    {
        var j = joints[i];
        var position = new JointPosition(0, 0, 0, 1, 1, j.DefaultAlpha);
        if (j.Track is { } track)
            position = new(track[AnimatedProperty.X].Interpolate(frame, 0),
                track[AnimatedProperty.Y].Interpolate(frame, 0),
                track[AnimatedProperty.Rotation].Interpolate(frame, 0),
                track[AnimatedProperty.ScaleX].Interpolate(frame, 1),
                track[AnimatedProperty.ScaleY].Interpolate(frame, 1),
                track[AnimatedProperty.Alpha].Interpolate(frame, j.DefaultAlpha));
        return transition.IsOver ? position : JointPosition.Lerp(position, transition.Joints![i], transition.Share);
    }

    /// <summary>
    /// Returns the positions of the joints at a frame, in the order of another pose of the same puppet.
    /// </summary>
    internal JointPosition[] GetJointPositions(float frame, PoseTransition transition, Pose order)
    {
        var positions = new JointPosition[order.joints.Count];
        for (int i = 0; i < positions.Length; i++)
        {
            var joint = order.joints[i];
            int index = joints.FindIndex(j => j.Id == joint.Id);
            positions[i] = index < 0 ? new(0, 0, 0, 1, 1, joint.DefaultAlpha)
                : GetJointPosition(index, frame, transition);
        }
        return positions;
    }

    /// <summary>
    /// Returns by how much a clip enlarges the whole figure at a frame, such as while a hero grows; 1 for its usual
    /// size.
    /// </summary>
    internal float GetGrowth(float frame, PoseTransition transition)
    {
        int root = joints.FindIndex(static j => j.Id == "root");
        if (root < 0) return 1;
        var position = GetJointPosition(root, frame, transition);
        return MathF.Sqrt(Math.Abs(position.ScaleX * position.ScaleY));
    }

    /// <summary>
    /// Returns the y coordinate of the highest tip of head, ears and hat at a frame, relative
    /// to the ground point. It is usually negative, because y points down.
    /// </summary>
    internal float GetTopOfHead(float frame, PoseTransition transition = default)
    {
        float top = 0;
        for (int i = 0; i < joints.Count; i++)
        {
            if (!joints[i].LeadsToTip) continue;
            PlaceJoint(i, frame, transition);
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
    public Box GetBounds(float frame, string parts = "") => GetBounds(frame, default, parts);

    internal Box GetBounds(float frame, PoseTransition transition, string parts = "")
    {
        Vector2 min = new(float.MaxValue), max = new(float.MinValue);
        foreach (ref readonly var p in PlaceParts(frame, transition, true, null))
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
