using Velmora.Client.Ranks;
using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>
/// Animates the change of rank after a ranked match: the old badge and a star that appears or disappears, or the new
/// badge. The server has already stored the new rank, so closing the client doesn't undo it.
/// </summary>
/// <param name="rankChange">null if the player's rank is unknown</param>
public sealed class QualifyingFinishView(RankChange? rankChange, Action showNextPage)
    : Panel("promotion", "QualifyingFinishView", opens: static _ => { }, closes: static _ => { })
{
    /// <summary>
    /// Durations and delays of the animation in seconds, and the height from which a badge falls in canvas units. The
    /// badge's own animation has 30 frames per second.
    /// </summary>
    const float EntranceTime = .6f, SettleTime = 33 / 30f, StarChangeDelay = 1.36f, FallTime = .1f, FallHeight = 1200,
        BreakTime = 22 / 30f, NewStarsDelay = 2.2f;

    [Id] readonly Widget skipBtn = null!, continueBtn = null!;
    [Id] readonly Widget contentTxt = null!;                    // how the rank has changed
    [Id] readonly Widget addIntegralTxt = null!;                // points that the match has brought
    [Id] readonly Widget maxIntegralTxt = null!;                // points that give an extra star
    [Id] readonly Widget protectIntegralTxt = null!;            // points that prevent the loss of a star
    [Id("QualifyingFinishView")] readonly Node stage = null!;
    [Id] readonly Node firstStarTxt = null!;
    RankBadge rankBadge = null!;
    RankChange change = null!;
    float badgeHeight;

    static string Localize(string term) => MenuManager.Localization(term);

    protected override void OnCreate()
    {
        rankBadge = new(Widgets, App);
        badgeHeight = rankBadge.Badge.Position.Y;
        skipBtn.Clicked += OnSkinAnim;
        continueBtn.Clicked += showNextPage;
        foreach (var button in (Widget[])[skipBtn, continueBtn]) button.Attach(new KeyShortcut());
        skipBtn.Visible = continueBtn.Visible = stage.Visible = false;
    }

    protected override void OnShow()
    {
        if (change != null) return;
        if (rankChange == null) showNextPage();
        else Play(rankChange);
    }

    void Play(RankChange newChange)
    {
        change = newChange;
        var oldRank = change.Before;
        var tier = Qualifying.TierOf(oldRank.Level)!;
        stage.Visible = true;
        skipBtn.Visible = true;
        maxIntegralTxt.Text = Numbers.Format(tier.maxIntegral);
        protectIntegralTxt.Text = string.Format(Localize("分=1次保星"), tier.protectIntegral);
        addIntegralTxt.Text = change.Earned is { } earned ? $"{Localize("勇者积分")} +{earned}" : "";
        rankBadge.EmptyRing();
        rankBadge.ShowBadge(oldRank.Level);
        rankBadge.ShowPoints(oldRank.Integral, tier.maxIntegral);
        HideTexts();
        if (change.Kind is QualifyingAnimType.UpgradeTheAnim or QualifyingAnimType.DemoteAnim) ChangeBadge();
        else
        {
            rankBadge.ShowStars(oldRank.Level, oldRank.Stars, tier.maxStars);
            AnimateBadge(oldRank.Level);
            RunAfter(StarChangeDelay, () => ShowNewStars(oldRank.Level));
        }
    }

    void RunAfter(float seconds, Action step) => App.Scheduler.After(stage, seconds, step);

    void HideTexts()
    {
        rankBadge.ShowName(0);
        contentTxt.Text = "";
    }

    /// <summary>Shows a badge. After its animation, its name appears and the player can continue.</summary>
    void AnimateBadge(int level)
    {
        GUISoundManager.Instance?.PlayBadgeEntranceSound();
        rankBadge.ShowBadge(level);
        App.Tweens.Run(rankBadge.Badge, EntranceTime, t =>
        {
            rankBadge.Badge.Scale = .3f + .7f * t;
            rankBadge.Badge.Alpha = Math.Min(1, t * 2);
        }, Ease.OutBack);
        RunAfter(SettleTime, ShowResult);
    }

    void ShowResult()
    {
        (skipBtn.Visible, continueBtn.Visible) = (false, true);
        rankBadge.ShowName(change.After.Level);
        contentTxt.Text = Describe(change);
        firstStarTxt.Visible = change.Earned == null;
    }

    static string Describe(RankChange change) => (change.Kind, change.After.Stars - change.Before.Stars) switch
    {
        (QualifyingAnimType.UpgradeTheAnim, _) => Localize("段位") + " +1",
        (QualifyingAnimType.DemoteAnim, _) => Localize("段位") + " -1",
        (_, > 1) => $"{Localize("星星")} +2 {Localize("积分奖励 星星 +1")}",
        (_, 1) => Localize("星星") + " +1",
        (_, -1) => Localize("星星") + " -1",
        _ => change.Earned == null ? "" : Localize("积分保护")
    };

    /// <summary>Drops the old badge, breaks it and puts the new one in its place.</summary>
    void ChangeBadge()
    {
        GUISoundManager.Instance?.PlayPurplebadgeEntranceSound();
        var badge = rankBadge.Badge;
        rankBadge.HideStars();
        App.Tweens.Run(badge, FallTime, t => badge.Position.Y = badgeHeight - FallHeight * (1 - t), Ease.Linear,
            onEnd: BreakBadge);
    }

    void BreakBadge()
    {
        var badge = rankBadge.Badge;
        App.Tweens.Run(badge, BreakTime, t =>
        {
            badge.Scale = 1 + .25f * MathF.Sin(t * 9) * t;
            badge.Alpha = 1 - Math.Max(0, t * 4 - 3);
        }, Ease.Linear);
        RunAfter(BreakTime, () => AnimateBadge(change.After.Level));
        RunAfter(NewStarsDelay, () =>
        {
            int maxStars = Qualifying.TierOf(change.After.Level)?.maxStars ?? 0;
            rankBadge.ShowStars(change.After.Level, change.Kind == QualifyingAnimType.UpgradeTheAnim ? 0 : maxStars,
                maxStars);
            RunAfter(.1f, () => ShowNewStars(change.After.Level));
        });
    }

    void ShowNewStars(int level)
    {
        rankBadge.ChangeStars(level, change.After.Stars);
        rankBadge.ShowPoints(change.After.Integral, Qualifying.TierOf(change.Before.Level)!.maxIntegral);
    }

    /// <summary>Skips to the end of the animation.</summary>
    void OnSkinAnim()
    {
        App.Scheduler.Cancel(stage);
        App.Tweens.Kill(rankBadge.Badge);
        rankBadge.Badge.Position.Y = badgeHeight;
        rankBadge.Badge.Scale = 1;
        rankBadge.Badge.Alpha = 1;
        rankBadge.ShowBadge(change.After.Level);
        rankBadge.ShowStars(change.After.Level, change.After.Stars,
            Qualifying.TierOf(change.After.Level)?.maxStars ?? 0);
        rankBadge.ShowPoints(change.After.Integral, Qualifying.TierOf(change.Before.Level)!.maxIntegral);
        ShowResult();
    }
}
