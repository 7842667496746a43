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

    /// <summary>Also runs when the player returns from the details of a hero, who may have been bought there.</summary>
    protected override void OnShow()
    {
        grid.Refresh();
        // Prepares the next page before it is needed.
        App.Scheduler.After(Widgets, .5f, () => GetOrCreate<HeroDetails>(Scene));
    }
}
