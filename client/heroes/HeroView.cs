using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>All cats of the garden. A tap leads to the cat itself.</summary>
public sealed class HeroView() : Panel("heroes")
{
    HeroGrid grid = null!;

    protected override void OnCreate()
    {
        grid = new(Widgets, hero => Of<HeroDetails>(Scene).Show(hero, from: this), ShowLock);
        grid.Open();
    }

    static void ShowLock(Node card, HeroInfo hero)
    {
        bool isFree = Wardrobe.IsFree(hero), isLocked = !Wardrobe.Has(hero) && !isFree;
        (card.Find("unLock").Visible, card.Find("shadow").Visible, card.Find("limitedExemption").Visible) = (isLocked, isLocked, isFree);
    }

    public override void Open()
    {
        if (!IsOpen) grid.Open();
        base.Open();
    }

    protected override void OnNews() => grid.Refresh();

    /// <summary>Also when he comes back from a cat, which may be his now.</summary>
    protected override void OnShow()
    {
        grid.Refresh();
        App.Calls.After(Widgets, .5f, () => Of<HeroDetails>(Scene));            // the stage is ready before somebody steps on it
    }
}
