using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A hero to choose from, and whether the player may use it in this match.</summary>
sealed class HeroSelectButton
{
    /// <param name="own">
    /// the player's data in the match, which lists the available heroes as soon as it has begun
    /// </param>
    public HeroSelectButton(HeroInfo info, MatchModeType mode, Func<RuntimePlayer?> own)
    {
        (Info, this.getOwnRecord) = (info, own);
        limitedExemption = mode != MatchModeType.LadderMatching && HeroCollection.IsFree(info)
            || mode == MatchModeType.CreateRoom && UserManager.Instance.Prices.roomHeroExemption;
        isOwned = mode == MatchModeType.Practice || HeroCollection.Owns(info);
    }

    public HeroInfo Info { get; }

    readonly Func<RuntimePlayer?> getOwnRecord;
    readonly bool limitedExemption;
    bool isOwned, isNew;

    public bool isUnLock =>
        isNew || (getOwnRecord()?.UnLockHero is { Length: > 0 } told ? told.Contains(Info.Index)
            : isOwned || limitedExemption);

    public void OnUnLock() => isOwned = isNew = true;

    public void Show(Node row, bool isChosen, bool mayTake)
    {
        row.Find<Widget>("portrait").Look = "bust/" + Info.Folder;
        row.Find<Widget>("HeroNameTxt").Text = MenuManager.Localization(Info.HeroName);
        row.Find("unLockHero").Visible = !isUnLock;
        row.Find("limitedExemption").Visible = isUnLock && !isOwned;
        row.Find("mask").Visible = !isUnLock || !mayTake && !isChosen;
        row.Find("SelectedIndicator").Visible = isChosen;
    }
}
