/*
 * Turns a reward into the looks and texts of a row's widgets. Show fills a whole row and, for
 * heirloom parts, goes on to ShowProgress, which the chest-opening card also calls directly. Both
 * background overloads yield a "cell_" look.
 */
using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>Fills the widgets that show a reward, in the window for rewards and in chests.</summary>
static class RewardRow
{
    public static void Show(Node row, RewardInfo reward)
    {
        var heirloomReward = reward as RewardInheritInfo;
        row.Find<Widget>("cell").Look = GetBackgroundLook(reward);
        row.Find<Widget>("iconImg").Look = reward is RewardHeroInfo look ? look.Figure : reward.icon;
        row.Find<Widget>("countText").Text = (reward.type == "cash" ? "+" : "x") + Numbers.Format(reward.count);
        row.Find<Widget>("nameText").Text = MenuManager.Localization(reward.name);
        row.Find("inheritObj").Visible = heirloomReward != null;
        // Owned falls back to level 1 when the player's list lacks the heirloom, so the row still
        // has a level to show.
        if (heirloomReward != null) ShowProgress(row, heirloomReward.Owned);
    }

    public static void ShowProgress(Node row, InheritInfo owned)
    {
        InheritItem.ShowProgress(row.Find<Widget>("progressBar"), row.Find<Widget>("progressValueTxt"), owned);
        row.Find<Widget>("levelTxt").Text = Numbers.Format(owned.level);
    }

    public static string GetBackgroundLook(RewardInfo reward) => reward switch
    {
        RewardInheritInfo piece => GetBackgroundLook(piece.quality),
        { type: "hero" or "skin" or "heroChest" } => "cell_3",
        _ => "cell_1"
    };

    /// <summary>
    /// The number of the quality picks the look: quality 3 gives "cell_3", which heroes and skins
    /// use too.
    /// </summary>
    public static string GetBackgroundLook(InheritQuality quality) => $"cell_{(int)quality}";
}
