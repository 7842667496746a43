namespace Velmora.Client.PetHome;

/// <summary>A cat's mood, needs and wish, each as a key of the text table.</summary>
/// <param name="Needs">texts that follow the mood; each begins with a comma</param>
public sealed record CatState(string Mood, List<string> Needs, string? Wish)
{
    /// <summary>A cat with less pocket money than this asks for more.</summary>
    const int EnoughMoney = 200;

    /// <summary>
    /// When each cat last asked for more pocket money, by cat ID, so that it doesn't ask all the time.
    /// </summary>
    public sealed class MoneyRequestTimes : Dictionary<int, long>;

    public static CatState Of(PetCatInfo cat, PetFood? food, MoneyRequestTimes catMoneyStateRefreshTime, long now,
        Random random)
    {
        var needs = new List<string>();
        if (food == null) needs.Add(PickRandom("，有点饿", "，想吃东西"));
        else if ((now - cat.foodInfo.time) / 3600f > food.duration + 6) needs.Add("，肚子空空的");
        else if (cat.food == 0) needs.Add(PickRandom("，有点饿", "，想吃东西"));
        else if (cat.food < 20) needs.Add("，食物快没了");

        // A cat with little money asks for more from time to time, at most every half hour.
        bool mayAsk = now - catMoneyStateRefreshTime.GetValueOrDefault(cat.id) > 30 * 60;
        bool asksForMoney = cat.money < EnoughMoney && mayAsk && random.Next(100) < 30;
        if (asksForMoney)
        {
            catMoneyStateRefreshTime[cat.id] = now;
            needs.Add("，想要更多的零花钱");
        }
        else if (cat.money == 0) needs.Add(PickRandom("，零花钱不够花", "，穷困潦倒的喵"));

        var wishes = GetWishes(cat).ToArray();
        string mood = cat.emotion switch
        {
            >= 100 => "非常愉悦",
            >= 60 => "心情不错",
            >= 30 => "心情一般",
            _ => "情绪低落"
        };
        return new(mood, needs, wishes.Length > 0 ? PickRandom(wishes) : null);

        string PickRandom(params ReadOnlySpan<string> texts) => texts[random.Next(texts.Length)];
    }

    static IEnumerable<string> GetWishes(PetCatInfo cat)
    {
        float comfort = cat.food - cat.food * cat.food / 170f + .4f * Math.Clamp(cat.emotion, 0, 100)
            + 3 * MathF.Log2(cat.money + 1f);
        if (comfort < 20) yield return "想要离家出走";
        if (comfort < 30) yield return "想要一个人静静";
        if (cat.food == 0) yield return "准备出去觅食";
        if (cat.money == 0) yield return "准备外出打工";
        if (comfort >= 30) yield return "准备出门走走";
        if (comfort >= 60) yield return "准备出去玩";
        if (comfort < 80) yield break;
        yield return "准备和朋友出去玩";
        if (cat.money < EnoughMoney) yield break;
        yield return "准备去旅行";
        yield return "准备去探险";
    }
}
