using Velmora.Screen.Drawing;

namespace Velmora.Screen.Puppets;

/// <summary>The parts of an effect to draw: some lie below the units, some above them.</summary>
public enum EffectLayer { All, Below, Above }

/// <summary>
/// Plays the clips of a hero, minion, building or effect. <see cref="Play"/> starts a clip by name,
/// <see cref="Update"/> advances it, and <see cref="Draw(Painter, Vector2, float, float, EffectLayer, float)"/> draws
/// the current frame at a position.
/// <code>
/// var cat = new SpriteClipPlayer(app.PuppetFiles.Get("puppets/dianmao"));
/// cat.Play("walk");
/// cat.Update(time);                                   // once per rendered frame
/// cat.Draw(painter, point, .3f);                        // 0.3 is the scale of heroes in a match
/// </code>
/// </summary>
public sealed class SpriteClipPlayer
{
    /// <summary>Seconds in which a figure moves from one clip's pose into the next clip.</summary>
    const float TransitionTime = .1f;

    Puppet puppet;
    AnimationClip? clip;
    Pose pose;
    float frame, transitionTimeLeft;
    JointPosition[]? lastPose;          // the joints' positions when the current clip began
    bool hasMoved;                      // whether the figure has been animated, so that it has a last pose

    public SpriteClipPlayer(Puppet initialPuppet, string clipName = "idle")
    {
        puppet = initialPuppet;
        pose = initialPuppet.GetPose("");
        Play(clipName);
    }

    /// <summary>
    /// The animated look. If it is replaced, the current clip continues, provided that the new look has it.
    /// </summary>
    public Puppet Puppet
    {
        get => puppet;
        set
        {
            if (puppet == value) return;
            puppet = value;
            transitionTimeLeft = 0;                         // the new look may have other proportions
            (clip, pose) = (value.FindClip(ClipName), value.GetPose(ClipName));
        }
    }

    /// <summary>Name of the current clip.</summary>
    public string ClipName { get; private set; } = "";
    public int FrameCount => clip?.FrameCount ?? 1;

    /// <summary>
    /// The current frame, which may be a fraction. Setting it doesn't raise <see cref="FrameChanged"/>.
    /// </summary>
    public float Frame
    {
        get => frame;
        set => frame = Math.Clamp(value, 0, FrameCount);
    }

    /// <summary>The playback speed; 1 is the original speed.</summary>
    public float Rate { get; set; } = 1;
    public bool Loops { get; set; }

    /// <summary>Whether the animation is paused.</summary>
    public bool IsPaused { get; set; }

    /// <summary>Whether a clip that doesn't loop has shown its last frame.</summary>
    public bool IsEnded { get; private set; }

    /// <summary>The colour by which the look is multiplied.</summary>
    public Color Tint { get; set; } = Color.White;
    public float Alpha { get; set; } = 1;

    /// <summary>
    /// The size in which the look is drawn, relative to its usual size. While a look grows or shrinks, the pictures of
    /// its usual size are stretched, because redrawing them for each size would take too long.
    /// </summary>
    public float SizeShare { get; set; } = 1;

    /// <summary>Whether the figure faces left.</summary>
    public bool Flip { get; set; }
    public bool HasShadow { get; set; } = true;

    /// <summary>The face to show instead of the clip's face. Ignored if the look has no such face.</summary>
    public string? Face { get; set; }

    /// <summary>Raised when the clip reaches the next whole frame.</summary>
    public event Action<int>? FrameChanged;

    /// <summary>Raised when a clip that doesn't loop has shown its last frame.</summary>
    public event Action? Ended;

    public bool HasClip(string clipName) => puppet.HasClip(clipName);

    /// <summary>The rest of the last pose. The figure leaves it quickly at first, then more slowly.</summary>
    PoseTransition Transition => new(lastPose, MathF.Pow(transitionTimeLeft / TransitionTime, 2));

    /// <summary>Returns how much higher the tips of ears and hat are than at rest, in units of the drawing.</summary>
    public float GetHeadRise() => puppet.GetPose("idle").FirstTopOfHead - pose.GetTopOfHead(frame, Transition);

    /// <summary>Returns the box around the figure, relative to the ground point, in units of the drawing.</summary>
    public Box GetBounds() => pose.GetBounds(frame, Transition);

    /// <summary>Returns by how much the current clip enlarges the whole figure; 1 for its usual size.</summary>
    public float GetGrowth() => pose.GetGrowth(frame, Transition);

    /// <summary>
    /// Starts a clip at a frame. If <paramref name="loops"/> is null, the clip's file decides whether it loops. Returns
    /// false if the look has no such clip.
    /// </summary>
    public bool Play(string clipName, float firstFrame = 0, bool? loops = null)
    {
        if (puppet.FindClip(clipName) is not { } newClip) return false;
        var newPose = puppet.GetPose(clipName);
        if (hasMoved && puppet.HasBody)
        {
            lastPose = pose.GetJointPositions(frame, Transition, newPose);
            transitionTimeLeft = TransitionTime;
        }
        pose = newPose;
        clip = newClip;
        ClipName = clipName;
        Loops = loops ?? newClip.Loops;
        IsEnded = false;
        Frame = firstFrame;
        return true;
    }

    /// <summary>
    /// Lets the next clip begin in its own pose, because the figure has jumped to another place or time.
    /// </summary>
    public void ForgetPose()
    {
        hasMoved = false;
        transitionTimeLeft = 0;
    }

    public void Update(float time)
    {
        hasMoved = true;
        transitionTimeLeft = Math.Max(0, transitionTimeLeft - time);
        if (clip == null || IsPaused || IsEnded) return;
        int previousFrame = (int)frame;
        frame += time * clip.Fps * Rate;
        if (frame >= clip.FrameCount)
        {
            if (Loops) frame %= clip.FrameCount;
            else
            {
                frame = clip.FrameCount - .01f;
                IsEnded = true;
            }
        }
        else if (frame < 0) frame = Loops ? clip.FrameCount + frame % clip.FrameCount : 0;
        if ((int)frame != previousFrame) FrameChanged?.Invoke((int)frame);
        if (IsEnded) Ended?.Invoke();
    }

    /// <param name="point">the position of the ground point, in canvas units</param>
    /// <param name="scale">the scale of the drawing: 0.30 for heroes, 0.26 for minions, 0.5 for buildings</param>
    /// <param name="angle">rotation in radians, clockwise, for projectiles</param>
    public void Draw(Painter painter, Vector2 point, float scale, float angle = 0, EffectLayer layer = EffectLayer.All,
        float alpha = 1) =>
        Draw(painter, Matrix3x2.CreateScale(Flip ? -scale : scale, scale) * Matrix3x2.CreateRotation(angle)
            * Matrix3x2.CreateTranslation(point), layer, alpha);

    /// <param name="transform">maps units of the drawing, relative to the ground point, to canvas units</param>
    public void Draw(Painter painter, in Matrix3x2 transform, EffectLayer layer = EffectLayer.All, float alpha = 1)
    {
        alpha *= Alpha;
        if (alpha <= .003f) return;
        float pixels = MathF.Sqrt(Math.Abs(transform.GetDeterminant())) * painter.PixelsPerUnit;
        if (pixels < .001f) return;
        pixels /= SizeShare;
        var pictures = painter.Parts.Get(puppet, pixels);
        string? face = Face != null && puppet.HasPart(Face) ? Face : null;
        foreach (ref readonly var part in pose.PlaceParts(frame, Transition, HasShadow, face))
        {
            var box = part.Part.Bounds;
            bool isOtherLayer = layer != EffectLayer.All && (layer == EffectLayer.Above) != part.Part.IsAbove;
            if (box.IsEmpty || isOtherLayer) continue;
            // With "trace on", a script lists the pictures that should have been prepared in advance.
            if (pictures[part.Index] == null && Trace.IsOn) Trace.WriteLine($"paints {puppet.Name} {part.Part.Id}");
            var picture = pictures[part.Index] ?? painter.Parts.Draw(pictures, part, pixels);
            var placement = new Matrix3x2(box.Width, 0, 0, box.Height, box.X, box.Y) * part.Transform * transform;
            painter.DrawPicture(picture, placement, Tint * (part.Alpha * alpha));
        }
    }
}
