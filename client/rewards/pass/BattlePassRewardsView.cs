using Velmora.Client.Heroes;

namespace Velmora.Client.Rewards;

/// <summary>The path: above what everybody gets, below what the elite pass adds, and the next large prize always in sight.</summary>
public sealed class BattlePassRewardsView(Action changed) : Component
{
    const int PrizeEvery = 20;
    const float Waiting = .5f;              // what can be taken now is the brightest
    const string Walked = "fill/#FFB224", Ahead = "fill/#5B429E";

    [Id] readonly ScrollList scrollRect = null!;
    [Id] readonly Node grandPrize = null!, eliteLock = null!;
    [Id] readonly Widget star = null!, starCat = null!, starName = null!, starLevel = null!, levelText = null!,
        xpFill = null!, xpText = null!, allCollectionBtn = null!, buyLevels = null!;

    HeroStage stage = null!;
    string starring = "";
    int currentGrandPrizeLevel, stoodAt;

    static BattlePassManager Pass => BattlePassManager.Instance;
    static BattlePassRewardConfig Config => BattlePassRewards.Shipped;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        scrollRect.Bind = (cell, i) => ShowLevel(cell, i + 1);
        foreach (var (lane, isElite) in ((string, bool)[])[("ordinaryReward", false), ("eliteReward", true)])
        {
            scrollRect.OnPress(i => ClaimRewards(Config.Of(i + 1, isElite)), lane);
            grandPrize.Find<Widget>(lane).OnTap(() => ClaimRewards(Config.Of(currentGrandPrizeLevel, isElite)));
        }
        scrollRect.Count = SeasonPass.maxLevel;
        allCollectionBtn.OnTap(() => ClaimRewards(Pass.Open));
        stage = new(starCat);
        star.Clicked += () => scrollRect.Offset = (BattlePassRewards.Look!.Value.Level - 2) * scrollRect.Step.X;
        buyLevels.Text = "+ " + MenuManager.Localization("Lv").Trim();
    }

    /// <summary>Who can be won this season stands on the stage; a tap leads to his level.</summary>
    void ShowStar()
    {
        star.Visible = BattlePassRewards.Look is not null;
        if (BattlePassRewards.Look is not { } look || look.Reward.Look == starring) return;
        stage.Show(starring = look.Reward.Look);
        (starName.Text, starLevel.Text) = (MenuManager.Localization(look.Reward.name), Numbers.Level(look.Level));
    }

    public void AddWindows(BuyBattlePassView levels, BuyElitePassView elite)
    {
        buyLevels.Clicked += levels.Open;
        ((Widget)eliteLock).Clicked += elite.Open;
    }

    /// <summary>The present level stands at the left, with the one before it.</summary>
    public void ScrollToLevel() => scrollRect.Offset = Math.Max(0, (stoodAt = Pass.Season.level) - 2) * scrollRect.Step.X;

    public void Refresh()
    {
        ShowStar();
        (levelText.Text, xpText.Text, xpFill.Fill) =
            (Numbers.Of(Pass.Season.level), $"{Pass.Season.exp}/{SeasonPass.maxExp}", (float)Pass.Season.exp / SeasonPass.maxExp);
        (eliteLock.Visible, allCollectionBtn.Visible, buyLevels.Visible) =
            (!Pass.Season.isBuyElite, Pass.IsExistReward(), Pass.Season.level < SeasonPass.maxLevel && !Pass.IsOver);
        if (Pass.Season.level != stoodAt) ScrollToLevel();
        scrollRect.Refresh();
        if (currentGrandPrizeLevel > 0) ShowLevel(grandPrize, currentGrandPrizeLevel);
    }

    /// <summary>The next twentieth level beyond what is seen of the path.</summary>
    protected override void OnUpdate(float time)
    {
        float seen = scrollRect.Offset + scrollRect.Inner.X;
        int next = Math.Min(((int)(seen / (scrollRect.Step.X * PrizeEvery)) + 1) * PrizeEvery, SeasonPass.maxLevel);
        if (next != currentGrandPrizeLevel) ShowLevel(grandPrize, currentGrandPrizeLevel = next);
    }

    void ShowLevel(Node cell, int level)
    {
        bool isPrize = cell == grandPrize, isReached = level <= Pass.Season.level;
        cell.Find<Widget>("levelText").Text = isPrize ? Numbers.Level(level) : Numbers.Of(level);
        if (!isPrize) (cell.Find<Widget>("path").Look, cell.Find<Widget>("node").Look) = (isReached ? Walked : Ahead, isReached ? "node_on" : "node_off");
        ShowReward(cell.Find("ordinaryReward"), Config.Of(level, isElite: false), isReached);
        ShowReward(cell.Find("eliteReward"), Config.Of(level, isElite: true), isReached && Pass.Season.isBuyElite);
    }

    static void ShowReward(Node place, BattlePassRewardInfo reward, bool isUnlocked)
    {
        var shown = BattlePassRewards.Shown(reward);
        bool isOpen = Pass.Season.IsClaimable(reward.level, reward.isElite);
        var (cell, icon, cat) = (place.Find<Widget>("cell"), place.Find<Widget>("rewardIconImg"), place.Find<Widget>("rewardLookImg"));
        cell.Look = reward.isElite ? "cell_3" : "cell_1";
        cell.Alpha = icon.Alpha = cat.Alpha = isOpen ? 1 : Waiting;
        (icon.Visible, cat.Visible) = (shown is not RewardHeroInfo, shown is RewardHeroInfo);
        if (shown is RewardHeroInfo look) cat.Look = $"cat/{look.Look}:show";
        else icon.Look = shown.icon;
        place.Find<Widget>("rewardCountText").Text = shown is RewardHeroInfo ? MenuManager.Localization("皮肤") : Numbers.Of(shown.count);
        (place.Find("claimBtn").Visible, place.Find("notUnlocked").Visible, place.Find("received").Visible) = (isOpen, !isUnlocked, isUnlocked && !isOpen);
    }

    /// <summary>One press after the other: what the one before has brought is no longer open.</summary>
    async Task ClaimRewards(params BattlePassRewardInfo[] wanted)
    {
        await Pass.Rest();
        BattlePassRewardInfo[] rewards = [.. wanted.Where(static reward => Pass.Season.IsClaimable(reward.level, reward.isElite))];
        if (rewards.Length == 0) return;
        var (outcome, got) = await Pass.ClaimRewards(rewards);
        if (IsDestroyed) return;
        changed();
        if (outcome != Outcome.Done) MessagesUI.AddTo(Scene).AddMessage(outcome.Why(Wanted.Reward), "", MessageLevel.None);
        else Panel.Of<ClaimRewardsView>(Scene).Show(got, got.Exists(static reward => reward.type == "heroChest") ? Choose : null);
    }

    async Task<bool> Choose(string name)
    {
        var outcome = await Pass.TakeChest(name);
        if (IsDestroyed) return true;
        changed();
        if (outcome != Outcome.Done) MessagesUI.AddTo(Scene).AddMessage(outcome.Why(Wanted.Reward), "", MessageLevel.None);
        return outcome == Outcome.Done;
    }
}
