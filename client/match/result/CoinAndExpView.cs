using System.Globalization;
using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>
/// The player's rewards for the match, in a row below the heroes. Rewards that the match doesn't give are left out.
/// </summary>
public sealed class CoinAndExpView
{
    const float Gap = 14, Edge = 40, NextLineDelay = .12f, PopTime = .25f, CountTime = .6f;

    readonly Widget panel;
    readonly MatchEnd end;
    readonly List<Node> lines = [];

    public CoinAndExpView(Widget panel, MatchEnd end)
    {
        this.panel = panel;
        this.end = end;
        panel.Visible = false;
        Fill();
        end.RewardsCorrected += () =>
        {
            if (panel.IsDestroyed) return;
            Fill();
            panel.Visible &= lines.Count > 0;
        };
    }

    void Fill()
    {
        lines.Clear();
        var rewards = end.Rewards;
        // Players who were away get keys, but no coins or experience.
        bool getsOnlyKeys = rewards is { Coin: 0, Xp: null };
        bool wasIdle = end.Scores is { LocalHero: { } localHero } scores
            && RewardCalculator.ForfeitsReward(scores.Seconds, localHero.Did.HangUpTime);
        // Only matches that were too short give nothing at all.
        bool wasShort = rewards is { Coin: 0, Xp: 0, Keys: null or 0, Cash: null or 0 };
        ShowAmount("coin", "coinTxt", getsOnlyKeys || wasShort ? null : rewards.Coin);
        ShowNote("away", rewards.HasLeft || getsOnlyKeys && wasIdle);
        ShowNote("lost", end.CountsForNobody);
        ShowNote("short", wasShort);
        ShowAmount("XpValue", "xpValueTxt", wasShort ? null : rewards.Xp);
        ShowAmount("keyObj", "keyCountTxt", rewards.Keys);
        ShowAmount("cash", "cashTxt", wasShort ? null : rewards.Cash);
        ShowAmount("MatchingScore", "matchingScoreTxt", rewards.LadderScore, isZeroUnsigned: true);
        float width = lines.Sum(static line => line.Size.X) + Gap * (lines.Count - 1);
        panel.Size.X = width + 2 * Edge;
        float x = -width / 2;
        foreach (var line in lines)
        {
            line.Anchor = new(.5f, line.Anchor.Y);
            line.Pivot = new(.5f, line.Pivot.Y);
            line.Position.X = x + line.Size.X / 2;
            x += line.Size.X + Gap;
        }
    }

    void ShowNote(string id, bool isVisible)
    {
        var line = panel.Find(id);
        line.Visible = isVisible;
        if (isVisible) lines.Add(line);
    }

    /// <param name="isZeroUnsigned">whether 0 is shown without a plus sign</param>
    void ShowAmount(string id, string label, int? amount, bool isZeroUnsigned = false)
    {
        var line = panel.Find(id);
        line.Visible = amount != null;
        if (amount is not { } value) return;
        lines.Add(line);
        string sign = value > 0 || value == 0 && !isZeroUnsigned ? "+" : "";
        line.Find<Widget>(label).Text = sign + value.ToString(CultureInfo.InvariantCulture);
    }

    public void Show(App app)
    {
        panel.Visible = lines.Count > 0;
        for (int i = 0; i < lines.Count; i++)
        {
            var line = lines[i];
            line.Alpha = 0;
            app.Tweens.Run(line, PopTime, t =>
            {
                line.Alpha = Math.Min(t, 1);
                line.Scale = .5f + .5f * t;
            }, Ease.OutBack, delay: NextLineDelay * (i + 1));
        }
        if (end.Rewards.Coin is > 0) CountUpCoins(app, panel.Find<Widget>("coinTxt"));
    }

    /// <summary>
    /// Counts up to the number of coins, with a sound. If the server corrects the number, counts to the new one.
    /// </summary>
    void CountUpCoins(App app, Widget coins)
    {
        GUISoundManager.Instance?.PlayCoinsCountedSound();
        app.Tweens.Run(coins, CountTime, t =>
        {
            int shownCoins = (int)MathF.Round((end.Rewards.Coin ?? 0) * t);
            coins.Text = "+" + shownCoins.ToString(CultureInfo.InvariantCulture);
        });
    }
}
