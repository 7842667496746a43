using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A hero to choose: whether this player may take him into this match, and how his button tells it.</summary>
sealed class HeroSelectButton
{
    public HeroSelectButton(HeroInfo info, MatchModeType mode)
    {
        Info = info;
        limitedExemption = mode != MatchModeType.LadderMatching && Wardrobe.IsFree(info) || mode == MatchModeType.CreateRoom && UserManager.Instance.Prices.roomHeroExemption;
        isOwned = mode == MatchModeType.Practice || Wardrobe.Has(info);
    }

    public HeroInfo Info { get; }

    readonly bool limitedExemption;
    bool isOwned;

    public bool isUnLock => isOwned || limitedExemption;

    public void OnUnLock() => isOwned = true;

    public void Show(Node row, bool isChosen, bool mayTake)
    {
        row.Find<Widget>("portrait").Look = "bust/" + Info.Folder;
        row.Find<Widget>("HeroNameTxt").Text = MenuManager.Localization(Info.HeroName);
        row.Find("unLockHero").Visible = !isUnLock;
        row.Find("limitedExemption").Visible = limitedExemption && !isOwned;
        row.Find("mask").Visible = !isUnLock || !mayTake && !isChosen;
        row.Find("SelectedIndicator").Visible = isChosen;
    }
}
