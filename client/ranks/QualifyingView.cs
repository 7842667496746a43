namespace Velmora.Client.Ranks;

/// <summary>
/// Ranked matches: the player's progress, and the button that starts one. The second page is the ladder, for players
/// with a sufficient rank.
/// </summary>
public sealed class QualifyingView()
    : Panel("ranked", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const int LadderFrom = 11;                             // Gold, as the hint on the page says
    const float Entrance = .6f, StarDelay = .1f, TutorialDelay = .2f;

    [Id] readonly Widget qualifyingBtn = null!, ladderBtn = null!, rankings = null!, playBtn = null!,
        ladderMatchingBtn = null!, ladderScoreTxt = null!;
    [Id] readonly Node qualifyingView = null!, ladderTipsTxt = null!;
    Pages pages = null!;
    RankBadge picture = null!;

    protected override void OnCreate()
    {
        pages = new(Widgets, ["qualifyingBtn", "ladderBtn"], ["qualifyingView", "ladderView"]);
        picture = new(qualifyingView, App);
        PuppetNode.Replace(Widgets.Find<Widget>("ladderBadge"), App.PuppetFiles.Get("puppets/xianlong"));
        Widgets.Find("ladderView").Find("rays").Attach(new Turning());
        rankings.Clicked += () => GetOrCreate<LeaderboardView>(Scene).OnChangeActive(pages.Shown);
        playBtn.Clicked += static () => MenuManager.Instance?.PlayQualifying();
        ladderMatchingBtn.Clicked += static () => MenuManager.Instance?.LadderMatching();
    }

    public override void Open()
    {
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
        picture.ShowName(0);
        picture.HideStars();
        picture.EmptyRing();
        (picture.Badge.Visible, playBtn.Visible) = (false, false);
        ShowLadder();
        Rank? rank = null;
        await Cloud.RunAndLogErrors(async () => rank = await LoadingOverlay.Load(Widgets, Qualifying.Load));
        if (rank != null && !IsDestroyed) _ = Cloud.RunAndLogErrors(Rankings.GetOrCreate(Scene).ReloadForFirstRank);
        if (!IsOpen || rank == null || Qualifying.TierOf(rank.Level) is not { } tier) return;
        ShowLadder();
        picture.Badge.Visible = playBtn.Visible = true;
        picture.ShowBadge(rank.Level);
        picture.ShowName(rank.Level);
        picture.ShowPoints(rank.Integral, tier.maxIntegral);
        picture.ShowStars(rank.Level, 0, tier.maxStars);
        App.Scheduler.After(qualifyingView, StarDelay, () => picture.ChangeStars(rank.Level, rank.Stars));
        GUISoundManager.Instance?.PlayBadgeEntranceSound();
        App.Tweens.Run(picture.Badge, Entrance, t => picture.Badge.Scale = .5f + .5f * t, Screen.Motion.Ease.OutBack);
        App.Scheduler.After(qualifyingView, TutorialDelay, static () => NoviceGuidanceView.ExplainPage(0));
    }

    void ShowLadder()
    {
        bool isFar = UserManager.Instance.qualifyingLevel >= LadderFrom;
        ladderMatchingBtn.Visible = isFar;
        ladderTipsTxt.Visible = !isFar;
        ladderScoreTxt.Visible = isFar;
        ladderScoreTxt.Text = Numbers.Format(UserManager.Instance.LadderScore);
    }

    /// <summary>Disables the tabs during a match search, so that the page that shows the search stays open.</summary>
    protected override void OnUpdate(float time) =>
        qualifyingBtn.Enabled = ladderBtn.Enabled = ladderMatchingBtn.Enabled =
            MenuManager.Instance is not { isMatching: true };

    protected override void OnHide() => GUISoundManager.Instance?.StopBadgeEntranceSound();
}
