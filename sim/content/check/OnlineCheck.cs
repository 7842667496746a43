/*
 * Reads each hero's hero.json and then online/rows.json, and reports mistakes at the node
 * concerned without stopping, so one run can list many problems. Run goes through the prices of
 * heroes and skins, then the ranks, the discounts and the first-week rewards. Hero names in the
 * online data are compared with those from content, which are collected once when the object is
 * created.
 */
using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks the data with which a new server starts, and the prices of everything on offer.</summary>
sealed partial class OnlineCheck(DataFolder data, Content content)
{
    const int RankCount = 25, SignInDays = 7;

    readonly HashSet<string> heroes = [.. content.Heroes.Select(hero => hero.HeroName)];

    public void Run()
    {
        foreach (var hero in content.Heroes)
        {
            var node = data.Read($"heroes/{hero.Folder}/hero.json");
            // A hero without a price in content is skipped, but each listed skin must have a valid
            // one.
            if (hero.Price != null) CheckPrice(node["Price"]!);
            foreach (var skin in node["Skins"]?.Items ?? []) CheckPrice(skin);
        }
        var rows = data.Read("online/rows.json");
        var ranks = rows["RankData"]?.Items ?? [];
        if (ranks.Count != RankCount) data.ReportError(rows["RankData"] ?? rows, $"there must be {RankCount} ranks");
        // Levels count from 1 in list order, so the entry at index 0 must have the text "1".
        for (int i = 0; i < ranks.Count; i++)
            if (ranks[i]["level"]?.Text != (i + 1).ToString(CultureInfo.InvariantCulture))
                data.ReportError(ranks[i], $"the level of this rank must be {i + 1}");
        foreach (var prices in rows["HeroPriceList"]?.Items ?? [])
        {
            foreach (var (name, _) in prices["limitedHeroExemption"]?.Fields ?? [])
                RequireHero(prices["limitedHeroExemption"]!, name);
            foreach (var offer in prices["discounts"]?.Items ?? [])
            {
                RequireHero(offer, offer["name"]?.Text ?? "");
                if (!IsPrice(offer["currentPrice"]))
                    data.ReportError(offer, "an offer needs a currentPrice, a whole number above 0");
            }
        }
        var firstWeeks = (rows["SignInData"]?.Items ?? []).Select(row => row["firstWeekRewards"]).OfType<DataNode>();
        foreach (var rewards in firstWeeks)
        {
            string[] days = rewards.Text.Split('&');
            if (days.Length != SignInDays || !days.All(day => RewardPattern().IsMatch(day)))
                data.ReportError(rewards, "the first week needs seven rewards, such as \"金币:300&英雄:NAME&皮肤:NAME_1\"");
            // The name stands between the colon and the underscore: "皮肤:NAME_1" gives NAME. Coins
            // name no hero, so they are left out.
            foreach (string day in days.Where(day => !day.StartsWith("金币")))
                RequireHero(rewards, day[(day.IndexOf(':') + 1)..].Split('_')[0]);
        }
    }

    void CheckPrice(DataNode product)
    {
        var price = product["Vouchers"];
        // The text "0" passes here although IsPrice rejects it. A missing price is an error,
        // reported at the product because there is no price node.
        if (price?.Text != "0" && !IsPrice(price))
            data.ReportError(price ?? product, "the price must be a whole number of Vouchers; 0: not sold for them");
    }

    /// <summary>
    /// NumberStyles.None allows digits only, so "-5", "1,000" and " 5" fail, as do a missing node
    /// and a number too large for an int.
    /// </summary>
    static bool IsPrice(DataNode? price) =>
        int.TryParse(price?.Text, NumberStyles.None, CultureInfo.InvariantCulture, out int number) && number > 0;

    void RequireHero(DataNode node, string hero)
    {
        if (!heroes.Contains(hero)) data.ReportError(node, $"there is no hero {hero}");
    }

    [GeneratedRegex(@"^(金币:\d+|英雄:[^:_]+|皮肤:[^:_]+_\d)$")] private static partial Regex RewardPattern();
}
