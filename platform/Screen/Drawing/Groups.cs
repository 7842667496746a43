using Microsoft.Xna.Framework.Graphics;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Drawing;

/// <summary>
/// Figures that are drawn apart and then put into the picture as one, so that a pale one doesn't show its bones. What is
/// drawn with one picture is put into the next: nobody sees the difference, and the graphics card never has to wait.
/// </summary>
public sealed partial class Painter
{
    const int Across = 4, MostGroups = 12;

    /// <summary>Of a figure's height: from a clear head to a pale body.</summary>
    const float Soft = .12f;

    static readonly BlendState onFigure = new()
    {
        ColorSourceBlend = Blend.DestinationAlpha, ColorDestinationBlend = Blend.InverseSourceAlpha,
        AlphaSourceBlend = Blend.Zero, AlphaDestinationBlend = Blend.One
    };

    readonly RenderTarget2D?[] groups = new RenderTarget2D?[2];
    RenderTargetBinding[] behind = [];
    int cell, grouped, turn;

    /// <param name="size">of one figure, in canvas units</param>
    public void BeginGroups(float size)
    {
        Flush();
        cell = (int)MathF.Ceiling(size * K);
        turn = 1 - turn;
        if (groups[turn]?.Width != cell * Across)
        {
            groups[turn]?.Dispose();
            groups[turn] = new RenderTarget2D(device, cell * Across, cell * (MostGroups / Across),
                false, SurfaceFormat.Color, DepthFormat.None).WithBlueFirst();
        }
        if (behind.Length != device.RenderTargetCount) behind = new RenderTargetBinding[device.RenderTargetCount];
        device.GetRenderTargets(behind);
        device.SetRenderTarget(groups[turn]);
        device.Clear(Color.Transparent);
        Open();
        grouped = 0;
    }

    /// <summary>Room for the next figure: its number and its upper left corner in canvas units, or −1 when there is none left.</summary>
    public int NextGroup(out Vector2 at)
    {
        at = new Vector2(grouped % Across, grouped / Across) * cell / K;
        return grouped < MostGroups ? grouped++ : -1;
    }

    /// <summary>Lays a colour over the figure that was drawn last, and over nothing beside it.</summary>
    /// <param name="at">of its group</param>
    public void Veil(Vector2 at, Color colour)
    {
        Flush();
        device.BlendState = onFigure;
        Fill(new(at, new(cell / K)), colour);
        Flush();
        device.BlendState = BlendState.AlphaBlend;
    }

    public void EndGroups()
    {
        Flush();
        device.SetRenderTargets(behind);
        Open();
    }

    /// <summary>Shows a figure of the picture before in another colour.</summary>
    /// <param name="part">the share of its room that is drawn</param>
    /// <param name="size">of the room, to that in which the figure was drawn</param>
    public void PutGroup(int number, Vector2 at, Color tint, Box part, float size)
    {
        if (groups[1 - turn] is not { } sheet) return;
        Vector2 cells = new(Across, MostGroups / Across), first = new(number % Across, number / Across), end = part.At + part.Size;
        var corner = new Vector2(MathF.Round(at.X * K), MathF.Round(at.Y * K));
        var (from, to) = (corner + part.At * cell * size, corner + end * cell * size);
        var (uv, uvEnd) = ((first + part.At) / cells, (first + end) / cells);
        Quad(sheet, from.X, from.Y, to.X, to.Y, new(uv.X, uv.Y, uvEnd.X, uvEnd.Y), tint, tint);
    }

    /// <summary>Shows a figure of the picture before, its head more clearly than the rest if need be.</summary>
    /// <param name="neck">canvas units from the upper edge down to where the head ends</param>
    public void PutGroup(int number, Vector2 at, float alpha, float head, float neck)
    {
        if (groups[1 - turn] is not { } sheet) return;
        float x = MathF.Round(at.X * K), y = MathF.Round(at.Y * K), column = number % Across, row = number / Across, rows = MostGroups / Across;
        if (head <= alpha)
        {
            Part(0, cell, alpha, alpha);
            return;
        }
        float end = MathF.Round(neck * K), soft = MathF.Round(cell * Soft);
        Part(0, end, head, head);
        Part(end, end + soft, head, alpha);
        Part(end + soft, cell, alpha, alpha);

        void Part(float from, float to, float top, float low) => Quad(sheet, x, y + from, x + cell, y + to,
            new(column / Across, (row + from / cell) / rows, (column + 1) / Across, (row + to / cell) / rows), Color.White * top, Color.White * low);
    }
}
