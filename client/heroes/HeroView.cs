using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>All heroes. A tap opens the details of a hero.</summary>
public sealed class HeroView() : Panel("heroes")
{
    HeroGrid grid = null!;

    protected override void OnCreate()
    {
        grid = new(Widgets, hero => GetOrCreate<HeroDetails>(Scene).Show(hero, pageToHide: this), ShowLock);
        grid.Open();
    }

    static void ShowLock(Node card, HeroInfo hero)
    {
        bool isFree = HeroCollection.IsFree(hero), isLocked = !HeroCollection.Owns(hero) && !isFree;
        card.Find("unLock").Visible = isLocked;
        card.Find("shadow").Visible = isLocked;
        card.Find("limitedExemption").Visible = isFree;
    }

    public override void Open()
    {
        if (!IsOpen) grid.Open();
        base.Open();
    }

    protected override void OnDataChanged() => grid.Refresh();

    /// <summary>Updates the locks, because the player may have bought a hero on the page with its details.</summary>
    protected override void OnShow()
    {
        grid.Refresh();
        // Creates the page with the details in advance, so that it opens quickly.
        App.Scheduler.After(Widgets, .5f, () => GetOrCreate<HeroDetails>(Scene));
    }
}
