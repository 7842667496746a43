namespace Velmora.Client.Core;

/// <summary>
/// Fills the screen with light at the end of a scene and fades it out over the next one, to avoid a hard cut.
/// </summary>
static class SceneTransition
{
    const float FadeInTime = .18f, FadeOutTime = .45f;

    /// <param name="leave">opens the next scene</param>
    public static void FadeOver(Scene from, string colour, Action leave)
    {
        var app = from.App;
        var light = AddVeil(from);
        app.Tweens.Run(light, FadeInTime, t => light.Alpha = t, then: () =>
        {
            app.Scenes.Changed += FadeOut;
            leave();
        });

        void FadeOut()
        {
            app.Scenes.Changed -= FadeOut;
            var last = AddVeil(app.Scenes.All[^1]);
            app.Tweens.Run(last, FadeOutTime, t =>
            {
                last.Alpha = 1 - t;
                last.ToFront();
            }, then: last.Destroy);
        }

        Widget AddVeil(Scene scene) => scene.Root.Add(new Widget
        {
            Look = "fill/" + colour,
            Grow = Vector2.One,
            Anchor = Vector2.Zero,
            Pivot = Vector2.Zero,
            Size = Stage.DesignSize
        });
    }
}
