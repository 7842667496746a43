/*
 * Draws the season's levels as cells of a horizontal list, plus one pinned cell for the next grand
 * prize, and claims rewards when they are tapped. OnCreate binds cells and taps; after that,
 * Refresh redraws from the manager's Season, while OnUpdate only exchanges the pinned cell as the
 * list scrolls. List cells and pinned cell share ShowLevel and ShowReward. Taps end in
 * ClaimRewards, which calls onChanged so that the owning panel redraws before the result is shown.
 * Levels count from 1, list indexes from 0.
 */
using Velmora.Client.Heroes;

namespace Velmora.Client.Rewards;

/// <summary>
/// The path of the season's rewards. Free rewards are above, those of the elite pass below. The next grand prize is
/// always visible.
/// </summary>
public sealed class BattlePassRewardsView(Action onChanged) : Component
{
    const int LevelsPerGrandPrize = 20;
    const float ClaimedAlpha = .5f;                  // opacity of rewards that have been claimed
    const string ReachedLook = "fill/#FFB224", UnreachedLook = "fill/#5B429E";

    [Id] readonly ScrollList scrollRect = null!;
    [Id] readonly Node grandPrize = null!, eliteLock = null!;
    /// <summary>The stage with the hero or skin of the season, its name, and the level that brings it.</summary>
    [Id] readonly Widget star = null!, starCat = null!, starName = null!, starLevel = null!;
    [Id] readonly Widget levelText = null!, xpFill = null!, xpText = null!, allCollectionBtn = null!, buyLevels = null!;

    HeroStage stage = null!;
    string shownLook = "";
    /// <summary>
    /// The first is 0 until OnUpdate has picked a prize. The second is the level last scrolled to,
    /// so that Refresh can tell whether the level has changed.
    /// </summary>
    int currentGrandPrizeLevel, scrolledLevel;

    static BattlePassManager Pass => BattlePassManager.Instance;
    static BattlePassRewardConfig Config => BattlePassRewards.CurrentConfig;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        scrollRect.Bind = (cell, i) => ShowLevel(cell, i + 1);
        foreach (var (rewardId, isElite) in ((string, bool)[])[("ordinaryReward", false), ("eliteReward", true)])
        {
            // Config is read at the tap, not here, so a tap uses the rewards that are current at
            // that time.
            scrollRect.OnTapAsync(i => ClaimRewards(Config.GetLevelReward(i + 1, isElite)), rewardId);
            grandPrize.Find<Widget>(rewardId)
                .OnTapAsync(() => ClaimRewards(Config.GetLevelReward(currentGrandPrizeLevel, isElite)));
        }
        scrollRect.Count = SeasonPass.maxLevel;
        allCollectionBtn.OnTapAsync(() => ClaimRewards(Pass.ClaimableRewards));
        stage = new(starCat);
        // Cell indexes are level - 1, so level - 2 leaves the previous level at the left edge:
        // level 10 gives 8 steps. Reading the value relies on ShowSeasonLook hiding the star while
        // there is no look.
        star.Clicked += () => scrollRect.Offset = (BattlePassRewards.SeasonLook!.Value.Level - 2) * scrollRect.Step.X;
    }

    /// <summary>Shows the hero or skin of this season on a stage. A tap scrolls to its level.</summary>
    void ShowSeasonLook()
    {
        star.Visible = BattlePassRewards.SeasonLook is not null;
        // Refresh runs after each claim or purchase; without this comparison it would put the same
        // look on the stage again each time.
        if (BattlePassRewards.SeasonLook is not { } look || look.Reward.Look == shownLook) return;
        shownLook = look.Reward.Look;
        stage.Show(shownLook);
        starName.Text = MenuManager.Localization(look.Reward.name);
        starLevel.Text = Numbers.FormatLevel(look.Level);
    }

    /// <summary>
    /// Call it once, after OnCreate has bound the nodes: a second call would add the handlers
    /// again.
    /// </summary>
    public void AddWindows(BuyBattlePassView levelsWindow, BuyElitePassView eliteWindow)
    {
        buyLevels.Clicked += levelsWindow.Open;
        ((Widget)eliteLock).Clicked += eliteWindow.Open;
    }

    /// <summary>Scrolls to the current level, with the previous one at the left edge.</summary>
    public void ScrollToLevel()
    {
        scrolledLevel = Pass.Season.level;
        // Levels 1 and 2 both give 0, the start of the list; level 10 gives 8 steps.
        scrollRect.Offset = Math.Max(0, scrolledLevel - 2) * scrollRect.Step.X;
    }

    public void Refresh()
    {
        ShowSeasonLook();
        levelText.Text = Numbers.Format(Pass.Season.level);
        xpText.Text = $"{Pass.Season.exp}/{SeasonPass.maxExp}";
        xpFill.Fill = (float)Pass.Season.exp / SeasonPass.maxExp;
        eliteLock.Visible = !Pass.Season.isBuyElite;
        allCollectionBtn.Visible = Pass.IsExistReward();
        buyLevels.Visible = Pass.Season.level < SeasonPass.maxLevel && !Pass.IsOver;
        // Scrolls only after a change of level, so a refresh after a claim leaves the list where
        // the player has moved it.
        if (Pass.Season.level != scrolledLevel) ScrollToLevel();
        scrollRect.Refresh();
        // OnUpdate redraws the pinned cell only when its level changes, so a new claim state must
        // be drawn here. Before the first update there is no level to look up.
        if (currentGrandPrizeLevel > 0) ShowLevel(grandPrize, currentGrandPrizeLevel);
    }

    /// <summary>Shows the next grand prize beyond the visible part of the path.</summary>
    protected override void OnUpdate(float time)
    {
        float visibleEnd = scrollRect.Offset + scrollRect.LocalSize.X;
        // With steps of 100 and a visible end at 2400, 2400 / 2000 gives 1 prize passed, so level
        // 40 is pinned. At exactly 2000, level 20 counts as passed. The cap keeps the last level
        // pinned at the end of the path.
        int prizesPassed = (int)(visibleEnd / (scrollRect.Step.X * LevelsPerGrandPrize));
        int prizeLevel = Math.Min((prizesPassed + 1) * LevelsPerGrandPrize, SeasonPass.maxLevel);
        if (prizeLevel == currentGrandPrizeLevel) return;
        currentGrandPrizeLevel = prizeLevel;
        ShowLevel(grandPrize, prizeLevel);
    }

    void ShowLevel(Node cell, int level)
    {
        // The pinned cell has no path or node to colour. Reaching the level is enough for the free
        // reward; the elite one also needs the elite pass.
        bool isPrize = cell == grandPrize, isReached = level <= Pass.Season.level;
        cell.Find<Widget>("levelText").Text = isPrize ? Numbers.FormatLevel(level) : Numbers.Format(level);
        if (!isPrize)
        {
            cell.Find<Widget>("path").Look = isReached ? ReachedLook : UnreachedLook;
            cell.Find<Widget>("node").Look = isReached ? "node_on" : "node_off";
        }
        ShowReward(cell.Find("ordinaryReward"), Config.GetLevelReward(level, isElite: false), isReached);
        ShowReward(cell.Find("eliteReward"), Config.GetLevelReward(level, isElite: true),
            isReached && Pass.Season.isBuyElite);
    }

    static void ShowReward(Node place, BattlePassRewardInfo reward, bool isUnlocked)
    {
        var rewardInfo = BattlePassRewards.ToRewardInfo(reward);
        bool isClaimable = Pass.Season.IsClaimable(reward.level, reward.isElite);
        // Nothing is looked up here: an unlocked reward that can't be claimed counts as claimed.
        // An elite reward on a reached level, without the elite pass, therefore appears as locked
        // and not as received.
        bool isClaimed = isUnlocked && !isClaimable;
        var cell = place.Find<Widget>("cell");
        var icon = place.Find<Widget>("rewardIconImg");
        var lookImage = place.Find<Widget>("rewardLookImg");
        cell.Look = reward.isElite ? "cell_3" : "cell_1";
        cell.Alpha = icon.Alpha = lookImage.Alpha = isClaimed ? ClaimedAlpha : 1;
        (icon.Visible, lookImage.Visible) = (rewardInfo is not RewardHeroInfo, rewardInfo is RewardHeroInfo);
        // A hero or skin has its own image and a fixed label instead of a count; other rewards use
        // the icon.
        if (rewardInfo is RewardHeroInfo look) lookImage.Look = look.Figure;
        else icon.Look = rewardInfo.icon;
        place.Find<Widget>("rewardCountText").Text = rewardInfo is RewardHeroInfo
            ? MenuManager.Localization("皮肤1") : Numbers.Format(rewardInfo.count);
        place.Find("claimBtn").Visible = isClaimable;
        place.Find("notUnlocked").Visible = !isUnlocked;
        place.Find("received").Visible = isClaimed;
    }

    /// <summary>
    /// Claims rewards, except for those that aren't available to the player. An earlier claim must end first, because
    /// it may include the same rewards.
    /// </summary>
    async Task ClaimRewards(params BattlePassRewardInfo[] requestedRewards)
    {
        // The filter must run after this wait. If level 5 is tapped twice quickly, the second call
        // then finds it claimed and ends without a message; filtered earlier, it would request the
        // same reward again. The wait doesn't throw if the earlier action failed.
        await Pass.WaitUntilIdle();
        BattlePassRewardInfo[] rewards =
            [.. requestedRewards.Where(static reward => Pass.Season.IsClaimable(reward.level, reward.isElite))];
        if (rewards.Length == 0) return;
        var (outcome, granted) = await Pass.ClaimRewards(rewards);
        // The view may be destroyed during the request; then there is nothing left to redraw and
        // no scene to show the result in.
        if (IsDestroyed) return;
        onChanged();
        // A hero chest is listed among the granted rewards but isn't claimed yet. The result
        // window therefore gets ClaimHeroChest as a callback, which sends the player's choice.
        if (outcome != Outcome.Done)
            MessagesUI.AddTo(Scene).AddMessage(outcome.GetFailureText(FailureTexts.Reward), "", MessageLevel.None);
        else Panel.GetOrCreate<ClaimRewardsView>(Scene)
            .Show(granted, granted.Exists(static reward => reward.type == "heroChest") ? ClaimHeroChest : null);
    }

    /// <summary>
    /// Takes the hero's name, or "" for coins. Returns false only if the claim failed while this
    /// view still exists; a destroyed view returns true whatever the outcome.
    /// </summary>
    async Task<bool> ClaimHeroChest(string name)
    {
        var outcome = await Pass.ClaimChest(name);
        if (IsDestroyed) return true;
        onChanged();
        if (outcome != Outcome.Done)
            MessagesUI.AddTo(Scene).AddMessage(outcome.GetFailureText(FailureTexts.Reward), "", MessageLevel.None);
        return outcome == Outcome.Done;
    }
}
