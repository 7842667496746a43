using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;

namespace Velmora.Client.Match;

/// <summary>Draws rings and arrows on the ground, below all units.</summary>
static class GroundMarks
{
    /// <summary>Returns the width of a drawing, relative to the diameter of the ring in it.</summary>
    static float GetEdgeFactor(string ring) => ring == "spot" ? 300f / 284 : 620f / 608;

    public static void DrawRing(this World world, Painter painter, string ring, Vector2 ground, float radius,
        Color tint, float height = 0)
    {
        if (painter.LookCache.FindPart(ring) is not { } piece) return;
        var size = new Vector2(1, World.Depth) * (radius * 2 * world.Unit * GetEdgeFactor(ring));
        var place = new Box(world.ToCanvas(ground, height) + world.Bounds.Position - size / 2, size);
        painter.DrawPicture(painter.LookCache.GetUnscaled(piece, painter.PixelsPerUnit), place, tint);
    }

    /// <param name="direction">direction on the ground</param>
    /// <param name="distance">distance from the ground point to the arrow's near end, in units</param>
    /// <param name="size">length and width, in units</param>
    public static void DrawArrow(this World world, Painter painter, string arrow, Vector2 ground, Vector2 direction,
        float distance, Vector2 size, float height = 0)
    {
        var pixels = size * world.DefaultUnit * painter.PixelsPerUnit;             // one picture for all zoom levels
        var picture = painter.LookCache.Get(Look.Of(arrow), (int)pixels.X, (int)pixels.Y, painter.PixelsPerUnit,
            LookDetail.None);
        if (picture == null) return;
        float angle = MathF.Atan2(-direction.Y, world.IsMirrored ? -direction.X : direction.X);
        var transform = Matrix3x2.CreateTranslation(distance / size.X, -.5f);
        transform *= Matrix3x2.CreateScale(size * world.Unit);
        transform *= Matrix3x2.CreateRotation(angle);
        transform *= Matrix3x2.CreateScale(1, World.Depth);
        transform *= Matrix3x2.CreateTranslation(world.ToCanvas(ground, height) + world.Bounds.Position);
        painter.DrawPicture(picture, transform, Color.White);
    }
}
