using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A hero to choose: whether this player may take him into this match, and how his button tells it.</summary>
sealed class HeroSelectButton
{
    public HeroSelectButton(HeroInfo info, MatchModeType mode)
    {
        var player = UserManager.Instance;
        Info = info;
        limitedExemption = mode != MatchModeType.LadderMatching && player.limitedHeroExemption.ContainsKey(info.HeroName) || mode == MatchModeType.CreateRoom && player.roomHeroExemption;
        // What is sold belongs to nobody before he has it.
        isOwned = mode == MatchModeType.Practice || player.unlockHero.GetValueOrDefault(info.HeroName, !player.herosPrice.ContainsKey(info.HeroName));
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
