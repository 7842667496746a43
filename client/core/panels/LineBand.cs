namespace Velmora.Client.Core;

/// <summary>A small band over whatever is on the screen, for as long as there is no line to the server.</summary>
public sealed class LineBand : Component
{
    /// <summary>Below the clock of a match.</summary>
    const float Top = 100;

    Node band = null!;

    /// <summary>From now on every scene has it.</summary>
    public static void ShowIn(App app)
    {
        app.Calls.Every(Cloud.Line, 0, () => Cloud.Line.Step(app.FrameTime));
        app.Scenes.Changed += Show;
        Show();

        void Show()
        {
            foreach (var scene in app.Scenes.All)
                if (scene.Root.Component<LineBand>() == null) scene.Root.Attach(new LineBand());
        }
    }

    protected override void OnCreate()
    {
        band = Scene.Root.Add(App.Screens.Part("dialogs", "lineBand"));
        (band.Anchor, band.Pivot, band.At) = (new(.5f, 0), new(.5f, 0), new(0, Top));
    }

    protected override void OnUpdate(float time)
    {
        band.Visible = Cloud.Line.IsAway && App.Scenes.All[^1] == Scene;
        if (band.Visible) band.ToFront();
    }
}
