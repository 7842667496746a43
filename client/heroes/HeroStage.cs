using Velmora.Client.Rewards;
using Velmora.Screen.Motion;

namespace Velmora.Client.Heroes;

/// <summary>A cat alive in the place of a drawn one. Whoever comes shows himself once, and stands there then.</summary>
/// <param name="above">so far may a spear reach over the place; who carries a longer one is drawn smaller</param>
public sealed class HeroStage(Widget drawn, float above = float.MaxValue)
{
    const float Height = 500;               // of a place, in units of the drawings

    readonly App app = drawn.Scene!.App;
    Figure? figure;

    /// <param name="look">"dianmao", or "dianmao_1" in his first skin</param>
    public void Show(string look)
    {
        var puppet = app.Looks.Get("puppets/" + look);
        if (figure == null)
        {
            figure = Figure.InPlaceOf(drawn, puppet);
            // It grows from its feet.
            figure.At.Y += figure.Size.Y * (1 - figure.Pivot.Y);
            figure.Pivot.Y = 1;
            figure.Player.Ended += () => figure.Player.Play("idle", loops: true);
        }
        else figure.Player.Look = puppet;
        Perform("show");
        float room = Height + above * Height / figure.Size.Y, fits = Math.Min(1, room / -puppet.Cover("show").Y);
        app.Tweens.Run(figure, .25f, t => figure.Scale = fits * (.9f + .1f * t), Ease.OutBack);
    }

    public void Perform(string sequence)
    {
        if (!figure!.Player.Play(sequence, loops: false)) figure.Player.Play("idle", loops: true);
    }

    /// <summary>He belongs to the player from now on, or his clothes do.</summary>
    public void Arrive()
    {
        Perform("cheers");
        Glory.Shine(figure!);
    }

    /// <summary>Who may come next stands ready.</summary>
    public void Expect(string look) => app.Soon.Look(app.Looks.Get("puppets/" + look), figure!.Size.Y / Height);
}
