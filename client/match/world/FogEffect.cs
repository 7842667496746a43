using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;

namespace Velmora.Client.Match;

/// <summary>
/// The weather over the garden, such as petals in the wind: a random drawing from art/weather. It isn't the fog of
/// war.
/// </summary>
public sealed class FogEffect : Node
{
    sealed class ClipUpdater : Component
    {
        protected override void OnCreate()
        {
            string[] kinds = [.. Directory.GetFiles(Screen.Storage.DataPath.Combine("art", "weather"), "*.svg")
                .Select(f => Path.GetFileNameWithoutExtension(f)!)
                .Order()];
            var weather = (FogEffect)Node;
            weather.player = new(App.PuppetFiles.Get("weather/" + kinds[Random.Shared.Next(kinds.Length)]), "loop");
            weather.player.Play("loop", Random.Shared.Next(weather.player.FrameCount));
        }

        protected override void OnUpdate(float time) => ((FogEffect)Node).player!.Update(time);
    }

    SpriteClipPlayer? player;

    public FogEffect()
    {
        Grow = Vector2.One;
        Anchor = Vector2.Zero;
        Pivot = Vector2.Zero;
        Attach(new ClipUpdater());
    }

    protected override void Draw(Painter painter) =>
        player?.Draw(painter, Bounds.Middle, Math.Max(Bounds.Width / 1920, Bounds.Height / 1080));
}
