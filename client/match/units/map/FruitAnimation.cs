using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Shows a fruit. It grows until a hero can eat it, and then shrinks to a seed.</summary>
public sealed class FruitAnimation : PolledStateView<bool>
{
    /// <summary>Returns whether the fruit is ripe.</summary>
    protected override bool? Read() => View.Has<Fruit>() ? View.Get<Fruit>().Timed <= 0 : null;

    protected override void Show(bool isRipe, bool hasJustChanged)
    {
        if (hasJustChanged) View.ClipPlayer!.Play(isRipe ? "grow" : "shrink");
        else PlayRestingClip(isRipe);
    }

    void PlayRestingClip(bool isRipe) => View.ClipPlayer!.Play(isRipe ? "full_idle" : "seed_idle", loops: true);

    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        var clip = View.ClipPlayer!;
        clip.Update(time);
        if (clip.IsEnded) PlayRestingClip(clip.ClipName == "grow");
    }
}
