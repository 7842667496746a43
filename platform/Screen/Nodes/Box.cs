/*
 * Stores only corner and size; the far edges, middle and emptiness are computed from them on each
 * read, so they can't disagree.
 */
namespace Velmora.Screen;

/// <summary>A rectangle, given by its upper left corner and its size. The y axis points down.</summary>
public readonly record struct Box(float X, float Y, float Width, float Height)
{
    public Box(Vector2 position, Vector2 size) : this(position.X, position.Y, size.X, size.Y) { }

    public float Right => X + Width;
    public float Bottom => Y + Height;
    public Vector2 Position => new(X, Y);
    public Vector2 Size => new(Width, Height);
    public Vector2 Middle => new(X + Width / 2, Y + Height / 2);
    public bool IsEmpty => Width <= 0 || Height <= 0;

    /// <summary>
    /// The left and top edges are inside, the right and bottom ones outside, so an empty box
    /// contains no point.
    /// </summary>
    public bool Contains(Vector2 point) => point.X >= X && point.Y >= Y && point.X < Right && point.Y < Bottom;

    /// <summary>Returns the box reduced by these margins.</summary>
    public Box Shrink(float left, float top, float right, float bottom) =>
        new(X + left, Y + top, Width - left - right, Height - top - bottom);

    public Box Enlarge(float margin) => Shrink(-margin, -margin, -margin, -margin);

    public Box Intersect(Box other)
    {
        float x = Math.Max(X, other.X), y = Math.Max(Y, other.Y);
        float right = Math.Min(Right, other.Right), bottom = Math.Min(Bottom, other.Bottom);
        // Boxes that lie apart get size 0, not a negative one: X from 0 to 10 and from 15 to 20
        // gives 10 - 15 = -5, raised to 0.
        return new(x, y, Math.Max(0, right - x), Math.Max(0, bottom - y));
    }

    public static Box operator *(Box box, float k) => new(box.X * k, box.Y * k, box.Width * k, box.Height * k);
}
