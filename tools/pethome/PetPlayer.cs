using Velmora.Client.Core;
using Velmora.Client.PetHome;

namespace Velmora.Tools;

/// <summary>
/// Somebody who looks after his cat: feeds her for as long as he is away, spares silverfish for that, buys toys when she is sad,
/// gives pocket money when she has little, rolls all his diamonds and reads what he can.
/// </summary>
sealed class PetPlayer
{
    public const int Day = 86400;

    const int Stay = 180, GoodMood = 85, FullPurse = 300, Reserve = 120, Gift = 100;

    readonly Random chance;
    readonly PetInfo info;
    readonly PetLife life;
    readonly Household home;
    readonly PetCatInfo cat;
    long now;
    int position;
    bool isNew;

    /// <param name="life">what he has seen there so far</param>
    /// <param name="now">in seconds</param>
    public PetPlayer(int seed, PetInfo info, PetLife life, long now)
    {
        this.info = info;
        this.life = life;
        chance = new(seed);
        this.now = now;
        home = new(info, () => this.now, chance);
        cat = home.Cats[0];
    }

    /// <param name="hours">when he looks in, each day</param>
    public static PetLife Live(int seed, int days, float[] hours)
    {
        var player = new PetPlayer(seed, PetInfo.NewHome, new(), Day);
        for (int day = 1; day <= days; day++) player.LiveDay(day * Day, hours);
        return player.life;
    }

    /// <param name="midnight">when it begins, in seconds</param>
    public void LiveDay(long midnight, float[] hours)
    {
        isNew = false;
        for (int i = 0; i < hours.Length; i++) Visit(midnight + (long)(hours[i] * 3600), away: i + 1 < hours.Length ? hours[i + 1] - hours[i] : hours[0] + 24 - hours[i]);
        life.Close(isNew, cat.level + 1, info.homeLevel + 1, info.collections.Count);
    }

    void Visit(long time, float away)
    {
        now = Math.Max(now, time + chance.Next(1500));
        LookAfter(away);
        now += Stay;
        home.FoodStep();
        home.ToyStep();
        home.MoodStep();
    }

    /// <param name="away">hours until he comes back</param>
    void LookAfter(float away)
    {
        home.Refresh();
        if (home.OpenLetter(cat) is { } story) isNew |= life.Stories.Add(story.outingEventId) | story.isNew | story.isRise;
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
        (position, life.Rolls) = (roll.Position, life.Rolls + 1);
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
