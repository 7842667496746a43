using Velmora.Screen.Motion;

namespace Velmora.Client.Ranks;

/// <summary>Shows a rank: badge, name, stars, and a ring with the points. Changes are animated.</summary>
sealed class RankBadge
{
    const int MaxStars = 5;
    const float StarStep = 90, StarSize = 96, FillTime = .6f;

    /// <summary>How far the single star of the highest rank moves to make room for its number.</summary>
    const float LegendShift = -104;

    readonly App app;
    readonly ScrollList stars;
    readonly Widget badge, starCountTxt, levelNameTxt, ring, integralTxt;
    int litStars;

    public RankBadge(Node widgets, App app)
    {
        this.app = app;
        stars = widgets.Find<ScrollList>("stars");
        badge = widgets.Find<Widget>("badge");
        starCountTxt = widgets.Find<Widget>("starCountTxt");
        levelNameTxt = widgets.Find<Widget>("levelNameTxt");
        (ring, integralTxt) = (widgets.Find<Widget>("ring"), widgets.Find<Widget>("integralTxt"));
        stars.Bind = (row, i) => row.Find<Widget>("star").Look = GetStarLook(i);
        widgets.Find("rays").Attach(new SlowRotation());
    }

    public Widget Badge => badge;

    string GetStarLook(int star) => star < litStars ? "star_on" : "star_off";

    public void ShowBadge(int level) => badge.Look = $"rank/{Rank.GetLargeRankLevel(level) + 1}";

    /// <param name="level">0 for no name</param>
    public void ShowName(int level) =>
        levelNameTxt.Text = level == 0 ? "" : UserManager.Instance.GetQualifyingLevelName(level - 1, isHomePage: false);

    /// <summary>Shows the stars without an animation. The highest rank has a single star with a number.</summary>
    public void ShowStars(int level, int litStars, int maxStars)
    {
        bool isLegend = level == Rank.TopLevel;
        (stars.Count, this.litStars) = isLegend ? (1, 1) : (Math.Clamp(maxStars, 0, MaxStars), litStars);
        float width = (stars.Count - 1) * StarStep + StarSize;
        stars.Position.X = (isLegend ? LegendShift : 0) + (stars.Size.X - width) / 2;
        starCountTxt.Visible = isLegend;
        starCountTxt.Text = "X " + Numbers.Format(litStars);
        stars.Refresh();
    }

    public void HideStars() => (stars.Count, starCountTxt.Visible) = (0, false);

    /// <summary>Lights up new stars and turns off lost ones, with a sound.</summary>
    public void ChangeStars(int level, int starCount)
    {
        if (level == Rank.TopLevel)
        {
            starCountTxt.Text = "X " + Numbers.Format(starCount);
            return;
        }
        int oldCount = litStars;
        litStars = starCount;
        if (starCount == oldCount) return;
        if (starCount > oldCount) GUISoundManager.Instance?.PlayStarIncreaseSound();
        else GUISoundManager.Instance?.PlayStarDecreaseSound();
        for (int i = Math.Min(starCount, oldCount); i < Math.Max(starCount, oldCount) && i < stars.Children.Count; i++)
        {
            var star = stars.Children[i].Find<Widget>("star");
            star.Look = GetStarLook(i);
            float startScale = starCount > oldCount ? 2.2f : .4f;
            app.Tweens.Run(star, .35f, t => star.Scale = startScale + (1 - startScale) * t,
                starCount > oldCount ? Ease.In : Ease.OutBack);
        }
    }

    /// <summary>Fills the ring as far as the points reach.</summary>
    /// <param name="integral">the player's points</param>
    /// <param name="maxIntegral">the points that fill the ring</param>
    public void ShowPoints(int integral, int maxIntegral)
    {
        integralTxt.Text = Numbers.Format(integral);
        float startFill = ring.Fill, endFill = Math.Clamp((float)integral / Math.Max(1, maxIntegral), 0, 1);
        app.Tweens.Kill(ring);
        app.Tweens.Run(ring, FillTime, t => ring.Fill = startFill + (endFill - startFill) * t, Ease.InOut);
    }

    public void EmptyRing() => ring.Fill = 0;
}
