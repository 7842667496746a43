using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>A cat that moves, standing on the middle of its lower edge and 500 units of its drawing high: the chosen one of a screen.</summary>
public sealed class Figure : Node
{
    /// <summary>So many units of its drawing a cat's place is high, whatever reaches beyond.</summary>
    public const float Tall = 500;

    sealed class Playing(SpriteClipPlayer player) : Component
    {
        protected override void OnUpdate(float time) => player.Update(time);
    }

    public Figure(Puppet look, string sequence = "idle")
    {
        Player = new(look, sequence);
        Attach(new Playing(Player));
    }

    public SpriteClipPlayer Player { get; }

    /// <summary>Puts a moving cat in the place of a still one of the tables.</summary>
    public static Figure InPlaceOf(Widget still, Puppet look, string sequence = "idle")
    {
        var figure = new Figure(look, sequence)
            { Ids = still.Ids, Anchor = still.Anchor, Pivot = still.Pivot, At = still.At, Size = still.Size,
                Grow = still.Grow, Alpha = still.Alpha, Zoom = still.Zoom };
        figure.Player.Flip = still.Flip;
        still.AddBehind(figure);
        still.Destroy();
        return figure;
    }

    protected override void Draw(Painter painter) => Player.Draw(painter, new Vector2(Place.Middle.X, Place.Bottom), Place.Height / Tall, alpha: TotalAlpha);
}
