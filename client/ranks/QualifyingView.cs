namespace Velmora.Client.Ranks;

/// <summary>Ranked play: how far the player has come, and from there into a match; on the second page the ladder, for those who have come far enough.</summary>
public sealed class QualifyingView()
    : Panel("ranked", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick())
{
    const int LadderFrom = 11;                             // Gold: its hint says so
    const float Entrance = .6f, StarsCome = .1f, LessonComes = .2f;

    [Id] readonly Widget qualifyingBtn = null!, ladderBtn = null!, rankings = null!, playBtn = null!, ladderMatchingBtn = null!, ladderScoreTxt = null!;
    [Id] readonly Node qualifyingView = null!, ladderTipsTxt = null!;
    Pages pages = null!;
    RankPicture picture = null!;

    protected override void OnCreate()
    {
        pages = new(Widgets, ["qualifyingBtn", "ladderBtn"], ["qualifyingView", "ladderView"]);
        picture = new(qualifyingView, App);
        Figure.InPlaceOf(Widgets.Find<Widget>("ladderBadge"), App.Looks.Get("puppets/xianlong"));
        Widgets.Find("ladderView").Find("rays").Attach(new Turning());
        rankings.Clicked += () => Of(Scene, "rankings")!.Open();
        playBtn.Clicked += static () => MenuManager.Instance?.PlayQualifying();
        ladderMatchingBtn.Clicked += static () => MenuManager.Instance?.LadderMatching();
    }

    public override void Open()
    {
        pages.Show(0);
        base.Open();
    }

    /// <summary>Straight to the ladder.</summary>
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
        await Cloud.Alone(async () => rank = await Waiting.Until(Widgets, Qualifying.Load));
        if (rank != null && !IsDestroyed) Rankings.Of(Scene).HasRank();
        if (!IsOpen || rank == null || Qualifying.TierOf(rank.Level) is not { } tier) return;
        ShowLadder();
        picture.Badge.Visible = playBtn.Visible = true;
        picture.ShowBadge(rank.Level);
        picture.ShowName(rank.Level);
        picture.ShowPoints(rank.Integral, tier.maxIntegral);
        picture.ShowStars(rank.Level, 0, tier.maxStars);
        App.Calls.After(qualifyingView, StarsCome, () => picture.ChangeStars(rank.Level, rank.Stars));
        GUISoundManager.Instance?.PlayBadgeEntranceSound();
        App.Tweens.Run(picture.Badge, Entrance, t => picture.Badge.Scale = .5f + .5f * t, Screen.Motion.Ease.OutBack);
        App.Calls.After(qualifyingView, LessonComes, static () => NoviceGuidanceView.TellOf(0));
    }

    void ShowLadder()
    {
        bool isFar = UserManager.Instance.qualifyingLevel >= LadderFrom;
        (ladderMatchingBtn.Visible, ladderTipsTxt.Visible, ladderScoreTxt.Visible) = (isFar, !isFar, isFar);
        ladderScoreTxt.Text = Numbers.Of(UserManager.Instance.LadderScore);
    }

    /// <summary>A ladder search goes on whatever the player looks at, so he stays where it can be seen.</summary>
    protected override void OnUpdate(float time) =>
        qualifyingBtn.Enabled = ladderBtn.Enabled = ladderMatchingBtn.Enabled = MenuManager.Instance is not { isMatching: true };

    protected override void OnHide() => GUISoundManager.Instance?.StopBadgeEntranceSound();
}
