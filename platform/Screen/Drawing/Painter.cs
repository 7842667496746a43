using Microsoft.Xna.Framework.Graphics;
using Velmora.Screen.Looks;
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;
using Velmora.Screen.Text;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Draws pictures, colours and text in canvas units. Everything becomes quads. Successive quads with the same texture
/// are sent to the graphics card together. Each quad can be rotated, stretched and skewed, and has a colour for each
/// corner.
/// </summary>
public sealed partial class Painter : IDisposable
{
    const int MaxQuads = 4096;

    readonly GraphicsDevice device;
    readonly SpriteEffect effect;
    readonly RasterizerState scissorState = new() { CullMode = CullMode.None, ScissorTestEnable = true };
    readonly short[] indexes = new short[MaxQuads * 6];
    readonly Stack<Box> clips = new();
    readonly List<Call> calls = [];
    VertexPositionColorTexture[] corners = new VertexPositionColorTexture[MaxQuads * 4];
    Texture2D? texture;

    /// <summary>Number of collected quads, and how many of them are in <see cref="calls"/>.</summary>
    int quadCount, queuedQuadCount;

    /// <summary>A draw call for the graphics card.</summary>
    readonly record struct Call(Texture2D? Texture, Box ClipArea, int FirstQuad, int QuadCount);

    Box clip;       // the visible area
    Box scissor;    // the area to which the graphics card clips; needed for skewed quads at the visible area's edge
    Box window;     // the whole window
    DrawEffect drawEffect = DrawEffect.Plain;
    bool isPlain = true;

    public Painter(GraphicsDevice device, LookCache lookCache)
    {
        this.device = device;
        LookCache = lookCache;
        Atlas = lookCache.Atlas;
        Glyphs = new(Atlas);
        Parts = new(Atlas);
        effect = new(device);
        ReadOnlySpan<int> triangles = [0, 1, 2, 2, 1, 3];
        for (int i = 0; i < MaxQuads; i++)
            for (int j = 0; j < 6; j++) indexes[i * 6 + j] = (short)(i * 4 + triangles[j]);
    }

    public Atlas Atlas { get; }
    public LookCache LookCache { get; }
    internal Glyphs Glyphs { get; }

    /// <summary>The pictures of puppets' parts.</summary>
    public PartPictures Parts { get; }

    /// <summary>Pixels per canvas unit.</summary>
    public float PixelsPerUnit { get; private set; } = 1;

    public void Begin(float pixelsPerUnit)
    {
        PixelsPerUnit = pixelsPerUnit;
        clip = window = new(0, 0, device.Viewport.Width, device.Viewport.Height);
        clips.Clear();
        SetDeviceState();
    }

    public void End() => Flush();

    void SetDeviceState()
    {
        device.BlendState = BlendState.AlphaBlend;
        device.DepthStencilState = DepthStencilState.None;
        device.RasterizerState = scissorState;
        device.SamplerStates[0] = SamplerState.LinearClamp;
        scissor = clip;
    }

    void EndCall()
    {
        if (quadCount > queuedQuadCount) calls.Add(new(texture, scissor, queuedQuadCount, quadCount - queuedQuadCount));
        queuedQuadCount = quadCount;
    }

    /// <summary>Sends all draw calls at once. Until then, other threads have time to paint new pictures.</summary>
    void Flush()
    {
        EndCall();
        Atlas.PaintPending();
        foreach (var call in calls)
        {
            device.ScissorRectangle = new((int)call.ClipArea.X, (int)call.ClipArea.Y, (int)call.ClipArea.Width,
                (int)call.ClipArea.Height);
            effect.CurrentTechnique.Passes[0].Apply();
            device.Textures[0] = call.Texture;
            device.DrawUserIndexedPrimitives(PrimitiveType.TriangleList,
                corners, call.FirstQuad * 4, call.QuadCount * 4, indexes, 0, call.QuadCount * 2);
        }
        DropCalls();
    }

    void DropCalls()
    {
        calls.Clear();
        quadCount = queuedQuadCount = 0;
    }

    /// <summary>Fills the whole window with one colour.</summary>
    public void Clear(Color colour)
    {
        DropCalls();
        device.Clear(ClearOptions.Target, colour, 0, 0);
    }

    /// <summary>Hides everything outside of this box until <see cref="PopClip"/>.</summary>
    public void PushClip(Box box)
    {
        clips.Push(clip);
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float right = MathF.Round(box.Right * PixelsPerUnit), bottom = MathF.Round(box.Bottom * PixelsPerUnit);
        clip = clip.Intersect(new(x, y, right - x, bottom - y));
    }

    public void PopClip() => clip = clips.Pop();

    /// <summary>
    /// If the box is fully visible, nothing is clipped until <see cref="PopClip"/>, so that
    /// an entry of a list can draw beyond the list's edge. Otherwise the current clip stays.
    /// </summary>
    public void PushLooseClip(Box box)
    {
        const float rounding = 1;
        clips.Push(clip);
        if (box.X * PixelsPerUnit > clip.X - rounding && box.Y * PixelsPerUnit > clip.Y - rounding
            && box.Right * PixelsPerUnit < clip.Right + rounding && box.Bottom * PixelsPerUnit < clip.Bottom + rounding)
            clip = window;
    }

    /// <param name="isInside">whether the next quad lies completely inside the clip</param>
    void SetClipping(bool isInside)
    {
        // A quad inside the clip needs no clipping, so any larger scissor will do. That saves draw calls.
        if (isInside ? scissor.Intersect(clip) == clip : scissor == clip) return;
        EndCall();
        scissor = isInside ? window : clip;
    }

    /// <summary>Whether a part of this box is visible.</summary>
    public bool IsVisible(Box box) => !clip.Intersect(box * PixelsPerUnit).IsEmpty;

    Span<VertexPositionColorTexture> AddQuad(Texture2D source)
    {
        if (Atlas.IsPreparing) return corners.AsSpan(0, 4);     // the quad isn't drawn: only its picture is prepared
        if (texture != source || quadCount - queuedQuadCount == MaxQuads)
        {
            EndCall();
            texture = source;
        }
        if (corners.Length == quadCount * 4) Array.Resize(ref corners, corners.Length * 2);
        quadCount++;
        return corners.AsSpan((quadCount - 1) * 4, 4);
    }

    /// <summary>Applies to everything that is drawn while it is set. Restore the old value after use.</summary>
    public DrawEffect Effect
    {
        get => drawEffect;
        set => (drawEffect, isPlain) = (value, value == DrawEffect.Plain);
    }

    void SetVertex(ref VertexPositionColorTexture vertex, float x, float y, float u, float v, Color colour)
    {
        vertex.Position = isPlain
            ? new(x, y, 0)
            : new(drawEffect.Middle * PixelsPerUnit
                + (new Vector2(x, y) - drawEffect.Middle * PixelsPerUnit) * drawEffect.Scale, 0);
        vertex.TextureCoordinate = new(u, v);
        vertex.Color = isPlain ? colour : drawEffect.ApplyTo(colour);
    }

    /// <summary>Draws a part of a texture into a box of pixels.</summary>
    void DrawQuad(Texture2D source, float x, float y, float right, float bottom, Vector4 uv, Color topColour,
        Color bottomColour)
    {
        bool isInside = x >= clip.X && y >= clip.Y && right <= clip.Right && bottom <= clip.Bottom;
        if (drawEffect.IsUnscaled && !isInside)
        {
            // Shorten upright quads. Clipping on the graphics card would need another draw call for each clip area.
            float left = Math.Max(x, clip.X), upper = Math.Max(y, clip.Y);
            float end = Math.Min(right, clip.Right), lower = Math.Min(bottom, clip.Bottom);
            if (left >= end || upper >= lower) return;
            float width = right - x, height = bottom - y;
            uv = new(float.Lerp(uv.X, uv.Z, (left - x) / width), float.Lerp(uv.Y, uv.W, (upper - y) / height),
                float.Lerp(uv.X, uv.Z, (end - x) / width), float.Lerp(uv.Y, uv.W, (lower - y) / height));
            if (topColour != bottomColour)
                (topColour, bottomColour) = (Color.Lerp(topColour, bottomColour, (upper - y) / height),
                    Color.Lerp(topColour, bottomColour, (lower - y) / height));
            x = left;
            y = upper;
            right = end;
            bottom = lower;
            isInside = true;
        }
        SetClipping(isInside && drawEffect.IsUnscaled);
        var v = AddQuad(source);
        SetVertex(ref v[0], x, y, uv.X, uv.Y, topColour);
        SetVertex(ref v[1], right, y, uv.Z, uv.Y, topColour);
        SetVertex(ref v[2], x, bottom, uv.X, uv.W, bottomColour);
        SetVertex(ref v[3], right, bottom, uv.Z, uv.W, bottomColour);
    }

    /// <summary>Draws a picture. The matrix maps the unit square (0..1, 0..1) to canvas units.</summary>
    public void DrawPicture(Picture picture, in Matrix3x2 transform, Color colour)
    {
        float x = transform.M31 * PixelsPerUnit, y = transform.M32 * PixelsPerUnit;
        float ax = transform.M11 * PixelsPerUnit, ay = transform.M12 * PixelsPerUnit;
        float bx = transform.M21 * PixelsPerUnit, by = transform.M22 * PixelsPerUnit;
        float left = x + Math.Min(0, ax) + Math.Min(0, bx), top = y + Math.Min(0, ay) + Math.Min(0, by);
        float right = left + Math.Abs(ax) + Math.Abs(bx), bottom = top + Math.Abs(ay) + Math.Abs(by);
        if (left > clip.Right || top > clip.Bottom || right < clip.X || bottom < clip.Y) return;
        bool isInside = left >= clip.X && top >= clip.Y && right <= clip.Right && bottom <= clip.Bottom;
        SetClipping(drawEffect.IsUnscaled && isInside);
        var v = AddQuad(picture.Texture);
        var uv = picture.Uv;
        SetVertex(ref v[0], x, y, uv.X, uv.Y, colour);
        SetVertex(ref v[1], x + ax, y + ay, uv.Z, uv.Y, colour);
        SetVertex(ref v[2], x + bx, y + by, uv.X, uv.W, colour);
        SetVertex(ref v[3], x + ax + bx, y + ay + by, uv.Z, uv.W, colour);
    }

    /// <summary>Draws a picture into a box. The edges are rounded to whole pixels, so that it stays sharp.</summary>
    public void DrawPicture(Picture picture, Box box, Color colour, bool flip = false)
    {
        float x = MathF.Round(box.X * PixelsPerUnit), y = MathF.Round(box.Y * PixelsPerUnit);
        float right = MathF.Round(box.Right * PixelsPerUnit), bottom = MathF.Round(box.Bottom * PixelsPerUnit);
        var uv = picture.Uv;
        if (flip) (uv.X, uv.Z) = (uv.Z, uv.X);
        DrawQuad(picture.Texture, x, y, right, bottom, uv, colour, colour);
    }

    public void Dispose()
    {
        effect.Dispose();
        scissorState.Dispose();
        sheet?.Dispose();
        outline?.Dispose();
    }
}
