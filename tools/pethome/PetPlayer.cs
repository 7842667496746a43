using Velmora.Client.Core;
using Velmora.Client.PetHome;

namespace Velmora.Tools;

/// <summary>
/// Somebody who looks after his cat: feeds her for as long as he is away, spares silverfish for that, buys toys when she is sad,
/// gives pocket money when she has little, rolls all his diamonds and reads what he can.
/// </summary>
sealed class PetPlayer
{
    const int Day = 86400, Stay = 180, GoodMood = 85, FullPurse = 300, Reserve = 120, Gift = 100;

    readonly Random chance;
    readonly PetInfo info;
    readonly Household home;
    readonly PetCatInfo cat;
    readonly HashSet<int> stories = [];
    long now = Day;
    int position, dull;
    bool isNew;

    /// <param name="clock">null: his own, which <see cref="Live"/> turns</param>
    public PetPlayer(int seed, PetInfo info, Func<long>? clock = null)
    {
        (this.info, chance) = (info, new(seed));
        home = new(info, clock ?? (() => now), chance);
        cat = home.Cats[0];
    }

    /// <summary>As shown, at the end of each day.</summary>
    public List<int> Levels { get; } = [];
    public int Home => info.homeLevel + 1;
    public int Stories => stories.Count;
    public int Finds => info.collections.Count;
    public int Rolls { get; private set; }
    public int DullDays { get; private set; }
    public int LongestDull { get; private set; }

    /// <param name="hours">when he looks in, each day</param>
    public static PetPlayer Live(int seed, int days, float[] hours)
    {
        var player = new PetPlayer(seed, PetInfo.NewHome);
        for (int day = 1; day <= days; day++)
        {
            player.isNew = false;
            for (int i = 0; i < hours.Length; i++) player.Visit(day, hours[i], away: i + 1 < hours.Length ? hours[i + 1] - hours[i] : hours[0] + 24 - hours[i]);
            player.dull = player.isNew ? 0 : player.dull + 1;
            if (!player.isNew) player.DullDays++;
            player.LongestDull = Math.Max(player.LongestDull, player.dull);
            player.Levels.Add(player.cat.level + 1);
        }
        return player;
    }

    void Visit(int day, float hour, float away)
    {
        now = Math.Max(now, day * Day + (long)(hour * 3600) + chance.Next(1500));
        LookAfter(away);
        now += Stay;
        home.FoodStep();
        home.ToyStep();
        home.MoodStep();
    }

    /// <param name="away">hours until he comes back</param>
    public void LookAfter(float away)
    {
        home.Refresh();
        if (home.OpenLetter(cat) is { } story) isNew |= stories.Add(story.outingEventId) | story.isNew | story.isRise;
        var tables = home.Config.petConfigData;
        if (cat.foodInfo.id < 0 || cat.food <= 25 || away > 5)
            home.Feed(cat, tables.foods.Where(food => food.price <= info.silverfish).MaxBy(food => (food.minValue + food.maxValue) / 2f * Math.Min(1, away / food.duration) - food.price / 100f)!);
        if (cat.emotion < GoodMood && cat.toyInfo.id < 0 && tables.toys.FindLast(toy => info.silverfish - toy.silverFish >= Reserve && toy.duration < away) is { } best) home.Play(cat, best);
        if (cat.money < FullPurse && info.silverfish > Reserve + 150) home.GivePocketMoney(cat, Gift);
        while (info.diamond > 0)
        {
            while (info.diamond > 0) Roll(info.diamond >= 30 ? 2 : 1);
            while (Study()) { }
        }
    }

    void Roll(int multiple)
    {
        var roll = home.Roll(position, multiple)!;
        (position, Rolls) = (roll.Position, Rolls + 1);
        if (roll.Kind == CardRarityEnum.RandomDraw) home.PayPrize(home.GetRandomRarity(new bool[5]), multiple);
    }

    /// <summary>The cheapest book that is open.</summary>
    bool Study()
    {
        int book = Enumerable.Range(0, cat.bookStage.Count).MinBy(book => Household.Price(cat, book) ?? int.MaxValue);
        var (level, rooms, growth) = (cat.level, info.homeLevel, info.homeGrowthValue);
        if (!home.Study(cat, book)) return false;
        isNew |= cat.level > level || info.homeLevel > rooms
            || home.Config.petConfigData.homeGrowthValue.unlockContent.Exists(piece => growth < piece.value && piece.value <= info.homeGrowthValue);
        return true;
    }
}
