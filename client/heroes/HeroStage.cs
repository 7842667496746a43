using Velmora.Screen.Motion;

namespace Velmora.Client.Heroes;

/// <summary>A cat alive in the place of a drawn one. Whoever comes shows himself once, and stands there then.</summary>
public sealed class HeroStage(Widget drawn)
{
    readonly App app = drawn.Scene!.App;
    Figure? figure;

    /// <param name="look">"dianmao", or "dianmao_1" in his first skin</param>
    public void Show(string look)
    {
        var puppet = app.Looks.Get("puppets/" + look);
        if (figure == null)
        {
            figure = Figure.InPlaceOf(drawn, puppet);
            figure.Player.Ended += () => figure.Player.Play("idle", loops: true);
        }
        else figure.Player.Look = puppet;
        Perform("show");
        app.Tweens.Run(figure, .25f, t => figure.Scale = .9f + .1f * t, Ease.OutBack);
    }

    public void Perform(string sequence)
    {
        if (!figure!.Player.Play(sequence, loops: false)) figure.Player.Play("idle", loops: true);
    }

    /// <summary>Who may come next stands ready.</summary>
    public void Expect(string look) => app.Soon.Look(app.Looks.Get("puppets/" + look), figure!.Size.Y / 500);
}
