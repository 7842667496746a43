using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A hero to choose from, and whether the player may use it in this match.</summary>
sealed class HeroSelectButton
{
    /// <param name="getOwnRecord">
    /// returns the player's data in the match, which lists the available heroes once the match has begun
    /// </param>
    public HeroSelectButton(HeroInfo info, MatchModeType mode, Func<RuntimePlayer?> getOwnRecord)
    {
        Info = info;
        this.getOwnRecord = getOwnRecord;
        limitedExemption = mode != MatchModeType.LadderMatching && HeroCollection.IsFree(info)
            || mode == MatchModeType.CreateRoom && UserManager.Instance.Prices.roomHeroExemption;
        isOwned = mode == MatchModeType.Practice || HeroCollection.Owns(info);
    }

    public HeroInfo Info { get; }

    readonly Func<RuntimePlayer?> getOwnRecord;
    readonly bool limitedExemption;                         // whether the hero is free for all players in this match
    bool isOwned;
    bool isNew;                                             // bought in this selection, so the match's list lacks it

    /// <summary>Whether the player may use the hero in this match.</summary>
    public bool isUnLock
    {
        get
        {
            if (isNew) return true;
            if (getOwnRecord()?.UnLockHero is { Length: > 0 } available) return available.Contains(Info.Index);
            return isOwned || limitedExemption;
        }
    }

    /// <summary>Called when the player has bought the hero.</summary>
    public void OnUnLock() => isOwned = isNew = true;

    public void Show(Node row, bool isChosen, bool isAvailable)
    {
        row.Find<Widget>("portrait").Look = "bust/" + Info.Folder;
        row.Find<Widget>("HeroNameTxt").Text = MenuManager.Localization(Info.HeroName);
        row.Find("unLockHero").Visible = !isUnLock;
        row.Find("limitedExemption").Visible = isUnLock && !isOwned;
        row.Find("mask").Visible = !isUnLock || !isAvailable && !isChosen;
        row.Find("SelectedIndicator").Visible = isChosen;
    }
}
