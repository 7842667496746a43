using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// An animated hero, standing on the middle of the node's lower edge.
/// The height of the node corresponds to 500 units of the drawing.
/// </summary>
public sealed class PuppetNode : Node
{
    /// <summary>Height of the node in units of the drawing. Some parts of a hero extend beyond it.</summary>
    public const float DesignHeight = 500;

    sealed class ClipUpdater(SpriteClipPlayer clipPlayer) : Component
    {
        protected override void OnUpdate(float time) => clipPlayer.Update(time);
    }

    public PuppetNode(Puppet puppet, string clipName = "idle")
    {
        ClipPlayer = new(puppet, clipName);
        Attach(new ClipUpdater(ClipPlayer));
    }

    public SpriteClipPlayer ClipPlayer { get; }

    /// <summary>Replaces a hero's still picture from the tables with an animated one.</summary>
    public static PuppetNode Replace(Widget widget, Puppet puppet, string clipName = "idle")
    {
        var figure = new PuppetNode(puppet, clipName)
        {
            Ids = widget.Ids, Anchor = widget.Anchor, Pivot = widget.Pivot, Position = widget.Position,
            Size = widget.Size, Grow = widget.Grow, Alpha = widget.Alpha, Zoom = widget.Zoom
        };
        figure.ClipPlayer.Flip = widget.Flip;
        widget.AddBehind(figure);
        widget.Destroy();
        return figure;
    }

    protected override void Draw(Painter painter)
    {
        ClipPlayer.SizeShare = TotalScale / TotalZoom;              // less than 1 while the node pops up
        ClipPlayer.Draw(painter, new Vector2(Bounds.Middle.X, Bounds.Bottom), Bounds.Height / DesignHeight,
            alpha: TotalAlpha);
    }
}
