/*
 * Shows the rank in two steps: OnShow first clears the badge and hides the play button, then loads
 * the rank and animates it in. The content appears only if the panel is still open and both the
 * rank and its tier are known; otherwise the page stays cleared. The ladder tab depends on the
 * level held by UserManager, so ShowLadder can draw it before and after loading.
 */
namespace Velmora.Client.Ranks;

/// <summary>
/// The page for ranked matches: it shows the player's rank, and starts a match. The second tab is for ladder matches,
/// which require a certain rank.
/// </summary>
public sealed class QualifyingView()
    : Panel("ranked", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const int MinLadderLevel = 11;                             // the rank Gold, which the hint on the page also names
    const float EntranceTime = .6f, StarDelay = .1f, TutorialDelay = .2f;

    [Id] readonly Widget qualifyingBtn = null!, ladderBtn = null!, rankings = null!, playBtn = null!,
        ladderMatchingBtn = null!, ladderScoreTxt = null!;
    [Id] readonly Node qualifyingView = null!, ladderTipsTxt = null!;
    Pages pages = null!;
    RankBadge rankBadge = null!;

    protected override void OnCreate()
    {
        pages = new(Widgets, ["qualifyingBtn", "ladderBtn"], ["qualifyingView", "ladderView"]);
        rankBadge = new(qualifyingView, App);
        PuppetNode.Replace(Widgets.Find<Widget>("ladderBadge"), App.PuppetFiles.Get("puppets/xianlong"));
        Widgets.Find("ladderView").Find("rays").Attach(new SlowRotation());
        // The index of the tab doubles as the type of the leaderboard, 0 for ranks and 1 for the
        // ladder, so the tabs must keep this order.
        rankings.Clicked += () => GetOrCreate<LeaderboardView>(Scene).OnChangeActive(pages.SelectedTab);
        playBtn.Clicked += static () => MenuManager.Instance?.PlayQualifying();
        ladderMatchingBtn.Clicked += static () => MenuManager.Instance?.LadderMatching();
    }

    public override void Open()
    {
        // Each opening starts on the rank page. OpenLadder therefore has to select its page after
        // calling this method.
        pages.Show(0);
        base.Open();
    }

    /// <summary>Opens the page of the ladder.</summary>
    public void OpenLadder()
    {
        Open();
        pages.Show(1);
    }

    protected override async void OnShow()
    {
        // The panel can be opened repeatedly, so the previous rank is cleared before the wait. The
        // empty ring also makes ShowPoints start its animation from zero.
        rankBadge.ShowName(0);
        rankBadge.HideStars();
        rankBadge.EmptyRing();
        rankBadge.Badge.Visible = false;
        playBtn.Visible = false;
        ShowLadder();
        Rank? rank = null;
        // If loading fails, the error is logged and rank stays null, which the checks below
        // handle.
        await Cloud.RunAndLogErrors(async () => rank = await LoadingOverlay.Load(Widgets, Qualifying.LoadRank));
        // Runs even if the player has closed the panel in the meantime, since it concerns the
        // rankings and not this page.
        if (rank != null && !IsDestroyed) _ = Cloud.RunAndLogErrors(Rankings.GetOrCreate(Scene).ReloadForFirstRank);
        if (!IsOpen || rank == null || Qualifying.TierOf(rank.Level) is not { } tier) return;
        // Drawn again because the player's level may have changed during the wait.
        ShowLadder();
        rankBadge.Badge.Visible = playBtn.Visible = true;
        rankBadge.ShowBadge(rank.Level);
        rankBadge.ShowName(rank.Level);
        rankBadge.ShowPoints(rank.Integral, tier.maxIntegral);
        // Starts with no star lit, so that ChangeStars has a difference to animate: with 3 stars,
        // it lights those at indices 0 to 2. At the top level, it only replaces the number.
        rankBadge.ShowStars(rank.Level, 0, tier.maxStars);
        App.Scheduler.After(qualifyingView, StarDelay, () => rankBadge.ChangeStars(rank.Level, rank.Stars));
        GUISoundManager.Instance?.PlayBadgeEntranceSound();
        // Grows the badge from half to full size; the easing overshoots a little before it
        // settles.
        App.Tweens.Run(rankBadge.Badge, EntranceTime, t => rankBadge.Badge.Scale = .5f + .5f * t,
            Screen.Motion.Ease.OutBack);
        App.Scheduler.After(qualifyingView, TutorialDelay, static () => NoviceGuidanceView.ExplainPage(0));
    }

    void ShowLadder()
    {
        // The hint takes the place of the button and the score: level 10 sees the hint, level 11
        // can play.
        bool canPlayLadder = UserManager.Instance.qualifyingLevel >= MinLadderLevel;
        ladderMatchingBtn.Visible = canPlayLadder;
        ladderTipsTxt.Visible = !canPlayLadder;
        ladderScoreTxt.Visible = canPlayLadder;
        ladderScoreTxt.Text = Numbers.Format(UserManager.Instance.LadderScore);
    }

    /// <summary>Disables the tabs during a match search, so that the page that shows the search stays open.</summary>
    protected override void OnUpdate(float time) =>
        qualifyingBtn.Enabled = ladderBtn.Enabled = ladderMatchingBtn.Enabled =
            MenuManager.Instance is not { isMatching: true };

    /// <summary>
    /// The panel may close while the sound is still playing.
    /// </summary>
    protected override void OnHide() => GUISoundManager.Instance?.StopBadgeEntranceSound();
}
