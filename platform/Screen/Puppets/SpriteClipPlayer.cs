using Velmora.Screen.Drawing;

namespace Velmora.Screen.Puppets;

/// <summary>What of an effect to draw: some parts lie under the units, some over them.</summary>
public enum Layer { All, Below, Above }

/// <summary>
/// Plays the clips of one look: heroes, mice, buildings, effects. <see cref="Play"/> starts a sequence by name,
/// <see cref="Update"/> runs it, <see cref="Draw(Painter, Vector2, float, float, Layer, float)"/> shows it with its ground point at a place.
/// <code>
/// var cat = new SpriteClipPlayer(app.Looks.Get("puppets/dianmao"));
/// cat.Play("walk");
/// cat.Update(time);                                   // once for every picture
/// cat.Draw(painter, at, .3f);                         // 0.3 is the size of heroes in a match
/// </code>
/// </summary>
public sealed class SpriteClipPlayer
{
    Puppet look;
    Clip? clip;
    Pose pose;
    float frame;

    public SpriteClipPlayer(Puppet look, string sequence = "idle")
    {
        this.look = look;
        pose = look.Pose("");
        Play(sequence);
    }

    /// <summary>Another look goes on with the sequence of the old one, if it has it.</summary>
    public Puppet Look
    {
        get => look;
        set
        {
            if (look == value) return;
            look = value;
            (clip, pose) = (value.Find(Sequence), value.Pose(Sequence));
        }
    }

    /// <summary>Name of the current sequence.</summary>
    public string Sequence { get; private set; } = "";
    public int FrameCount => clip?.Frames ?? 1;

    /// <summary>Frames may be fractions. Setting it tells nobody.</summary>
    public float Frame
    {
        get => frame;
        set => frame = Math.Clamp(value, 0, FrameCount);
    }

    /// <summary>1: as fast as it was drawn.</summary>
    public float Rate { get; set; } = 1;
    public bool Loops { get; set; }

    /// <summary>Holds the picture until it is cleared; then it goes on.</summary>
    public bool Frozen { get; set; }

    /// <summary>A sequence that does not loop has shown its last frame.</summary>
    public bool IsEnded { get; private set; }

    /// <summary>Colour over the look, and how much of it is seen.</summary>
    public Color Tint { get; set; } = Color.White;
    public float Alpha { get; set; } = 1;

    /// <summary>Faces left.</summary>
    public bool Flip { get; set; }
    public bool Shadow { get; set; } = true;

    /// <summary>Shown instead of what the clip says, if the look has it.</summary>
    public string? Face { get; set; }

    /// <summary>Another whole frame is shown, by playing on.</summary>
    public event Action<int>? FrameChanged;

    /// <summary>The last frame of a sequence that does not loop has passed.</summary>
    public event Action? Ended;

    public bool Has(string sequence) => look.Has(sequence);

    /// <summary>How much higher than at rest the tips of its ears and hat are now, in units of its drawing: in a leap, or on tiptoe.</summary>
    public float Rise() => look.Pose("idle").FirstTopOfHead - pose.TopOfHead(frame);

    /// <summary>Starts a sequence at a frame; it loops as it was drawn unless told otherwise. False when the look has none of this name.</summary>
    public bool Play(string sequence, float from = 0, bool? loops = null)
    {
        if (look.Find(sequence) is not { } found) return false;
        (clip, pose, Sequence) = (found, look.Pose(sequence), sequence);
        Loops = loops ?? found.Loops;
        IsEnded = false;
        Frame = from;
        return true;
    }

    public void Update(float time)
    {
        if (clip == null || Frozen || IsEnded) return;
        int before = (int)frame;
        frame += time * clip.Fps * Rate;
        if (frame >= clip.Frames)
        {
            if (Loops) frame %= clip.Frames;
            else (frame, IsEnded) = (clip.Frames - .01f, true);
        }
        else if (frame < 0) frame = Loops ? clip.Frames + frame % clip.Frames : 0;
        if ((int)frame != before) FrameChanged?.Invoke((int)frame);
        if (IsEnded) Ended?.Invoke();
    }

    /// <param name="at">where its ground point is, in canvas units</param>
    /// <param name="scale">of the drawing: 0.30 for heroes, 0.26 for mice, 0.5 for buildings</param>
    /// <param name="turn">radians clockwise, for what flies</param>
    public void Draw(Painter painter, Vector2 at, float scale, float turn = 0, Layer layer = Layer.All, float alpha = 1) =>
        Draw(painter, Matrix3x2.CreateScale(Flip ? -scale : scale, scale) * Matrix3x2.CreateRotation(turn) * Matrix3x2.CreateTranslation(at), layer, alpha);

    /// <param name="to">carries units of the drawing, its ground point at zero, into canvas units</param>
    public void Draw(Painter painter, in Matrix3x2 to, Layer layer = Layer.All, float alpha = 1)
    {
        alpha *= Alpha;
        if (alpha <= .003f) return;
        float pixels = MathF.Sqrt(Math.Abs(to.GetDeterminant())) * painter.K;
        if (pixels < .001f) return;
        var pictures = painter.Parts.Get(look, pixels);
        foreach (ref readonly var part in pose.At(frame, Shadow, Face != null && look.HasPart(Face) ? Face : null))
        {
            var box = part.Part.Bounds;
            if (box.IsEmpty || layer != Layer.All && layer == Layer.Above != part.Part.IsAbove) continue;
            if (pictures[part.Index] == null && Trace.IsOn) Trace.Line($"paints {look.Name} {part.Part.Id}");       // it had better be prepared
            var picture = pictures[part.Index] ?? painter.Parts.Draw(pictures, part, pixels);
            var place = new Matrix3x2(box.Width, 0, 0, box.Height, box.X, box.Y) * part.To * to;
            painter.Picture(picture, place, Tint * (part.Alpha * alpha));
        }
    }
}
