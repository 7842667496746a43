using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// An animated hero. It stands on the middle of the node's lower edge.
/// The height of the node corresponds to 500 units of the drawing.
/// </summary>
public sealed class PuppetNode : Node
{
    /// <summary>Height of the node in units of the drawing. Some parts of a hero extend beyond it.</summary>
    public const float Tall = 500;

    sealed class Playing(SpriteClipPlayer player) : Component
    {
        protected override void OnUpdate(float time) => player.Update(time);
    }

    public PuppetNode(Puppet look, string sequence = "idle")
    {
        Player = new(look, sequence);
        Attach(new Playing(Player));
    }

    public SpriteClipPlayer Player { get; }

    /// <summary>Replaces a hero's still picture from the tables with an animated one.</summary>
    public static PuppetNode Replace(Widget still, Puppet look, string sequence = "idle")
    {
        var figure = new PuppetNode(look, sequence)
            { Ids = still.Ids, Anchor = still.Anchor, Pivot = still.Pivot, Position = still.Position, Size = still.Size,
                Grow = still.Grow, Alpha = still.Alpha, Zoom = still.Zoom };
        figure.Player.Flip = still.Flip;
        still.AddBehind(figure);
        still.Destroy();
        return figure;
    }

    protected override void Draw(Painter painter) =>
        Player.Draw(painter, new Vector2(Bounds.Middle.X, Bounds.Bottom), Bounds.Height / Tall, alpha: TotalAlpha);
}
