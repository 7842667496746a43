/*
 * Copies the season's state from BattlePassManager into the widgets of the badge. The constructor
 * binds the widgets once; RewardsAtHome then calls UpdateUI at each of its refreshes, which reads
 * everything anew. While the season isn't known, the badge stays hidden.
 */
using Velmora.Screen.Drawing;

namespace Velmora.Client.Rewards;

/// <summary>
/// The season's badge on the home screen: level and progress, the next reward, the remaining time, and the number of
/// levels with unclaimed rewards.
/// </summary>
sealed class BattlePass
{
    static readonly Color eliteTint = Colours.Parse("#FFD98A");

    [Id] readonly Widget iconImg = null!, levelTxt = null!, slider = null!, progressValueTxt = null!, timeTxt = null!,
        greenDotCountTxt = null!, nextImg = null!, nextTxt = null!;
    [Id] readonly Node greenDot = null!, battlePassRedDot = null!;
    readonly Node badge;

    public BattlePass(Node badge)
    {
        this.badge = badge;
        // Fills the fields marked with Id, which are null until then, so it must precede the use
        // of battlePassRedDot.
        IdAttribute.Bind(this, badge);
        battlePassRedDot.Visible = false;                        // the green dot replaces it, and shows a number
    }

    public void UpdateUI()
    {
        var pass = BattlePassManager.Instance;
        badge.Visible = pass.IsKnown;
        if (!pass.IsKnown) return;
        iconImg.Tint = pass.Season.isBuyElite ? eliteTint : Color.White;
        levelTxt.Text = Numbers.FormatLevel(pass.Season.level);
        progressValueTxt.Text = $"{pass.Season.exp}/{SeasonPass.maxExp}";
        // The cast keeps the fraction: 30 of 120 would fill .25.
        slider.Fill = (float)pass.Season.exp / SeasonPass.maxExp;
        var remainingTime = pass.Season.seasonEndTime - DateTimeUtil.GetWorldTime();
        // After the season's end the difference is negative; default is zero, so the text shows 0
        // for all three numbers.
        if (remainingTime < TimeSpan.Zero) remainingTime = default;
        // These are the parts of the time, not totals: 50.5 hours give 2 days, 2 hours and 30
        // minutes.
        timeTxt.Text = string.Format(MenuManager.Localization("{0}天{1}小时{2}分钟"), remainingTime.Days,
            remainingTime.Hours, remainingTime.Minutes);
        var nextReward = pass.GetRewardsOfNextLevels(levels: 1).FirstOrDefault();
        // Without a next reward, both widgets are hidden and keep their old content.
        nextImg.Visible = nextTxt.Visible = nextReward != null;
        if (nextReward != null)
        {
            nextImg.Look = nextReward.icon;
            nextTxt.Text = "+" + Numbers.Format(nextReward.count);
        }
        int unclaimedLevels = pass.CanClaimLevelRewardsCount();
        greenDot.Visible = unclaimedLevels > 0;
        greenDotCountTxt.Text = Numbers.FormatForDot(unclaimedLevels);
    }
}
