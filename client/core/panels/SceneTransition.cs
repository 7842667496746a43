namespace Velmora.Client.Core;

/// <summary>
/// Fills the screen with light at the end of a scene and fades it out over the next one, to avoid a hard cut.
/// </summary>
static class SceneTransition
{
    const float FadeInTime = .18f, FadeOutTime = .45f;

    /// <param name="openNextScene">opens the next scene</param>
    public static void FadeOver(Scene oldScene, string colour, Action openNextScene)
    {
        var app = oldScene.App;
        var light = AddVeil(oldScene);
        app.Tweens.Run(light, FadeInTime, t => light.Alpha = t, onEnd: () =>
        {
            app.Scenes.Changed += FadeOut;
            openNextScene();
        });

        void FadeOut()
        {
            app.Scenes.Changed -= FadeOut;
            var newLight = AddVeil(app.Scenes.All[^1]);
            newLight.Attach(new FrontKeeper());
            app.Tweens.Run(newLight, FadeOutTime, t => newLight.Alpha = 1 - t, onEnd: newLight.Destroy);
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

    /// <summary>Keeps the light in front of panels that open while it fades out.</summary>
    sealed class FrontKeeper : Component
    {
        protected override void OnLateUpdate(float time) => Node.MoveToFront();
    }
}
