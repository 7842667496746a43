using Velmora.Screen.Drawing;

namespace Velmora.Client.Gallery;

/// <summary>A single screen, filled with the samples from its table.</summary>
sealed class GalleryScene(string screen, string? state) : Scene
{
    protected override void OnCreate() => Root.Add(App.Screens.Build(screen, state, samples: true));

    protected override void OnDraw(Painter painter) => painter.Fill(Root.Bounds, Colours.Parse("#4E8F4C"));
}
