using Microsoft.Xna.Framework.Graphics;

namespace Velmora.Screen.Drawing;

/// <summary>Draws several pictures as one, so that a pale figure doesn't show its bones.</summary>
public sealed partial class Painter
{
    RenderTarget2D? group;
    RenderTargetBinding[] behind = [];
    Box grouped;

    /// <summary>Until <see cref="EndGroup"/> everything lands on a sheet of its own.</summary>
    /// <param name="box">what will be drawn, in canvas units</param>
    /// <returns>by how much it has to be drawn aside</returns>
    public Vector2 BeginGroup(Box box)
    {
        Flush();
        int side = (int)MathF.Ceiling(Math.Max(box.Width, box.Height) * K);
        if (group == null || group.Width < side)
        {
            group?.Dispose();
            group = new(device, side, side, false, SurfaceFormat.Color, DepthFormat.None);
        }
        if (behind.Length != device.RenderTargetCount) behind = new RenderTargetBinding[device.RenderTargetCount];
        device.GetRenderTargets(behind);
        device.SetRenderTarget(group);
        device.Clear(Color.Transparent);
        Open();
        grouped = box;
        return -box.At;
    }

    public void EndGroup(float alpha)
    {
        Flush();
        device.SetRenderTargets(behind);
        Open();
        float width = MathF.Ceiling(grouped.Width * K), height = MathF.Ceiling(grouped.Height * K), x = MathF.Round(grouped.X * K), y = MathF.Round(grouped.Y * K);
        Quad(group!, x, y, x + width, y + height, new(0, 0, width / group!.Width, height / group.Height), Color.White * alpha, Color.White * alpha);
        Flush();
    }
}
