namespace Velmora.Client.Core;

/// <summary>A light that fills the picture as one scene ends, and from which the next one comes: there is no cut between them.</summary>
static class Afterglow
{
    const float Coming = .18f, Going = .45f;

    /// <param name="leave">leads to the next scene</param>
    public static void Lead(Scene from, string colour, Action leave)
    {
        var app = from.App;
        var light = Put(from);
        app.Tweens.Run(light, Coming, t => light.Alpha = t, then: () =>
        {
            app.Scenes.Changed += GoOut;
            leave();
        });

        void GoOut()
        {
            app.Scenes.Changed -= GoOut;
            var last = Put(app.Scenes.All[^1]);
            app.Tweens.Run(last, Going, t =>
            {
                last.Alpha = 1 - t;
                last.ToFront();
            }, then: last.Destroy);
        }

        Widget Put(Scene scene) => scene.Root.Add(new Widget
            { Look = "fill/" + colour, Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero, Size = Stage.Design });
    }
}
