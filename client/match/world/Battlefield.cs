using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>Ground, hedges, trees and light of the garden.</summary>
public sealed class Battlefield
{
    public void DrawBelow(Painter painter, World world) => painter.Fill(world.Place, Colours.Parse("#93CC6B"));

    public void DrawAbove(Painter painter, World world) { }
}
