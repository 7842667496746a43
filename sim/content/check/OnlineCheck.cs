using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Whether a server can begin with what the data give it, and everything can be had that is on offer.</summary>
sealed partial class OnlineCheck(DataFolder data, Content content)
{
    const int Ranks = 25, SignInDays = 7;

    // What can be paid with vouchers has one of these prices: the server sells by them.
    static readonly int[] heroPrices = [128, 158, 188, 288, 388, 488], skinPrices = [388, 588, 688], offerPrices = [48, 58];

    readonly HashSet<string> heroes = [.. content.Heroes.Select(hero => hero.HeroName)];

    public void Run()
    {
        foreach (var hero in content.Heroes)
        {
            var at = data.Read($"heroes/{hero.Folder}/hero.json");
            if (hero.Price != null) Sells(at.Find("Price", "Vouchers"), heroPrices);
            foreach (var skin in at["Skins"]?.Items ?? []) Sells(skin["Vouchers"], skinPrices);
        }
        var rows = data.Read("online/rows.json");
        var ranks = rows["RankData"]?.Items ?? [];
        if (ranks.Count != Ranks) data.Complain(rows["RankData"] ?? rows, $"there are {Ranks} ranks");
        for (int i = 0; i < ranks.Count; i++)
            if (ranks[i]["level"]?.Text != (i + 1).ToString(CultureInfo.InvariantCulture)) data.Complain(ranks[i], $"this is the rank of level {i + 1}");
        foreach (var prices in rows["HeroPriceList"]?.Items ?? [])
        {
            foreach (var (name, _) in prices["limitedHeroExemption"]?.Fields ?? []) Knows(prices["limitedHeroExemption"]!, name);
            foreach (var offer in prices["discounts"]?.Items ?? [])
            {
                Knows(offer, offer["name"]?.Text ?? "");
                Sells(offer["currentPrice"], offerPrices);
            }
        }
        foreach (var rewards in (rows["SignInData"]?.Items ?? []).Select(row => row["firstWeekRewards"]).OfType<DataNode>())
        {
            string[] days = rewards.Text.Split('&');
            if (days.Length != SignInDays || !days.All(day => Reward().IsMatch(day)))
                data.Complain(rewards, "the first week has seven rewards as \"金币:300&英雄:NAME&皮肤:NAME_1\"");
            foreach (string day in days.Where(day => !day.StartsWith("金币"))) Knows(rewards, day[(day.IndexOf(':') + 1)..].Split('_')[0]);
        }
    }

    void Sells(DataNode? price, int[] known)
    {
        if (price != null && price.Text != "0" && !known.Any(p => price.Text == p.ToString(CultureInfo.InvariantCulture)))
            data.Complain(price, $"vouchers buy this for {string.Join(", ", known)}");
    }

    void Knows(DataNode at, string hero)
    {
        if (!heroes.Contains(hero)) data.Complain(at, $"there is no hero {hero}");
    }

    [GeneratedRegex(@"^(金币:\d+|英雄:[^:_]+|皮肤:[^:_]+_\d)$")] private static partial Regex Reward();
}
