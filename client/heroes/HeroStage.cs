using Velmora.Screen.Motion;

namespace Velmora.Client.Heroes;

/// <summary>A cat alive in the place of a drawn one: it shows itself once, and stands there then.</summary>
public sealed class HeroStage
{
    readonly Figure figure;

    public HeroStage(Widget drawn, string look)
    {
        figure = Figure.InPlaceOf(drawn, drawn.Scene!.App.Looks.Get("puppets/" + look));
        figure.Player.Ended += () => figure.Player.Play("idle", loops: true);
        Perform("show");
    }

    /// <summary>Another cat comes, or the same in other clothes.</summary>
    public void Show(string look)
    {
        var app = figure.Scene!.App;
        figure.Player.Look = app.Looks.Get("puppets/" + look);
        Perform("show");
        app.Tweens.Run(figure, .25f, t => figure.Scale = .9f + .1f * t, Ease.OutBack);
    }

    public void Perform(string sequence)
    {
        if (!figure.Player.Play(sequence, loops: false)) figure.Player.Play("idle", loops: true);
    }

    /// <summary>Cats that may come next stand ready.</summary>
    public void Expect(string look)
    {
        var app = figure.Scene!.App;
        app.Soon.Look(app.Looks.Get("puppets/" + look), figure.Size.Y / 500);
    }
}
