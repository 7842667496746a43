using Velmora.Client.Rewards;
using Velmora.Screen.Motion;

namespace Velmora.Client.Heroes;

/// <summary>Replaces a still image by an animated hero, which plays its show animation once and then idles.</summary>
/// <param name="maxOverhang">
/// how far a hero's weapon may extend above the image; heroes with longer weapons are drawn smaller
/// </param>
public sealed class HeroStage(Widget image, float maxOverhang = float.MaxValue)
{
    const float Height = 500;               // height of the stage, in units of the drawings

    readonly App app = image.Scene!.App;
    PuppetNode? figure;

    /// <summary>The colour by which the hero is multiplied. Can be set after the first call of <see cref="Show"/>.
    /// </summary>
    public Color Tint { set => figure!.ClipPlayer.Tint = value; }

    /// <param name="look">such as "dianmao", or "dianmao_1" for the hero's first skin</param>
    public void Show(string look)
    {
        var puppet = app.PuppetFiles.Get("puppets/" + look);
        if (figure == null)
        {
            figure = PuppetNode.Replace(image, puppet);
            // Scale the hero from the feet.
            figure.Position.Y += figure.Size.Y * (1 - figure.Pivot.Y);
            figure.Pivot.Y = 1;
            figure.ClipPlayer.Ended += () => figure.ClipPlayer.Play("idle", loops: true);
        }
        else figure.ClipPlayer.Puppet = puppet;
        Perform("show");
        float availableHeight = Height + maxOverhang * Height / figure.Size.Y;
        float fittingScale = Math.Min(1, availableHeight / -puppet.GetBounds("show").Y);
        app.Tweens.Run(figure, .25f, t => figure.Scale = fittingScale * (.9f + .1f * t), Ease.OutBack);
    }

    public void Perform(string sequence)
    {
        if (!figure!.ClipPlayer.Play(sequence, loops: false)) figure.ClipPlayer.Play("idle", loops: true);
    }

    /// <summary>Celebrates that the player now owns the hero or the skin.</summary>
    public void CelebratePurchase()
    {
        Perform("cheers");
        GlowEffect.Shine(figure!);
    }

    /// <summary>Prepares the images of a hero that the player may look at next.</summary>
    public void Preload(string look) =>
        app.Prerenderer.PrepareLook(app.PuppetFiles.Get("puppets/" + look), figure!.Size.Y / Height);
}
