namespace Velmora.Client.PetHome;

/// <summary>
/// A pet home and its rules, without a window: a clock and a source of chance are all it needs. It changes the player's
/// <see cref="PetInfo"/> directly; who shows it saves that.
/// <code>
/// var home = new Household(UserManager.Instance.petInfo);
/// home.Refresh();                                              // the player comes in
/// if (home.HasLetter(cat)) Show(home.OpenLetter(cat));
/// home.Feed(cat, food);
/// </code>
/// </summary>
public sealed partial class Household
{
    readonly Func<long> now;
    readonly Random chance;

    /// <param name="now">Unix seconds; null: the game's clock</param>
    public Household(PetInfo info, Func<long>? now = null, Random? chance = null, PetConfigInfo? config = null, CollectionConfig? finds = null)
    {
        (this.now, this.chance) = (now ?? DateTimeUtil.GetSecondsTimestamp, chance ?? Random.Shared);
        (Info, Config, Finds) = (info, config ?? PetConfigInfo.OfGame, finds ?? CollectionConfig.OfGame);
        Tidy();
        Cats = Info.petCatInfos.FindAll(IsKnown);
    }

    public PetInfo Info { get; }

    /// <summary>Those that this version knows. Others stay in the record as they are.</summary>
    public List<PetCatInfo> Cats { get; }
    public PetConfigInfo Config { get; }
    public CollectionConfig Finds { get; }

    /// <summary>The player comes in: catches up with what went on without him, and finds out who is at home.</summary>
    public void Refresh()
    {
        FoodStep();
        ToyStep();
        MoodStep();
        LookForCats();
    }

    // ---- what silverfish buy; false: there are too few of them

    /// <summary>What was still in the bowl is gone.</summary>
    public bool Feed(PetCatInfo cat, PetFood food)
    {
        if (!Pay(food.price)) return false;
        (cat.food, cat.foodInfo) = (Full, new() { id = food.id, time = now(), count = chance.Next(food.minValue, food.maxValue + 1) });
        return true;
    }

    public bool Play(PetCatInfo cat, PetToy toy)
    {
        if (!Pay(toy.silverFish)) return false;
        cat.toyInfo = new() { id = toy.id, time = now() };
        return true;
    }

    public bool GivePocketMoney(PetCatInfo cat, int amount)
    {
        if (!Pay(amount)) return false;
        cat.money = Sum(cat.money, amount);
        return true;
    }

    bool Pay(int silverfish)
    {
        if (silverfish < 0 || Info.silverfish < silverfish) return false;
        Info.silverfish -= silverfish;
        return true;
    }

    /// <summary>A balance after a change: never below nothing, and never beyond what it can hold.</summary>
    static int Sum(int balance, long change) => (int)Math.Clamp(balance + change, 0, int.MaxValue);

    /// <summary>Something written by another version, or by hand: what nobody knows counts as none.</summary>
    void Tidy()
    {
        Info.petCatInfos.RemoveAll(static cat => cat == null);
        if (!Info.petCatInfos.Exists(IsKnown)) Info.petCatInfos.AddRange(PetInfo.NewHome.petCatInfos);
        Info.collections.RemoveAll(static find => find?.code == null);
        Info.meowFriendCircles.RemoveAll(static post => post == null);
        (Info.homeLevel, Info.homeGrowthValue) = (Math.Max(Info.homeLevel, 0), float.IsFinite(Info.homeGrowthValue) ? Math.Max(Info.homeGrowthValue, 0) : 0);
        (Info.diamond, Info.goldfish, Info.silverfish) = (Math.Max(Info.diamond, 0), Math.Max(Info.goldfish, 0), Math.Max(Info.silverfish, 0));
        foreach (var cat in Info.petCatInfos.FindAll(IsKnown))
        {
            (cat.level, cat.growthValue) = (Math.Clamp(cat.level, 0, PetConfigInfo.catleveltier.Length), float.IsFinite(cat.growthValue) ? Math.Max(cat.growthValue, 0) : 0);
            (cat.food, cat.money) = (Math.Clamp(cat.food, 0, Full), Math.Max(cat.money, 0));
            (cat.emotion, cat.career) = (Math.Max(cat.emotion, 0), cat.career ?? "");
            cat.bookStage = [.. Enumerable.Range(0, Books).Select(book => Math.Clamp(cat.bookStage?.ElementAtOrDefault(book) ?? 0, 0, Stages))];
            cat.foodInfo = Known(cat.foodInfo, food => Config.FindFoodConfig(food.id) != null);
            cat.foodInfo.count = Math.Min(cat.foodInfo.count, Config.FindFoodConfig(cat.foodInfo.id)?.maxValue ?? 0);
            cat.toyInfo = Known(cat.toyInfo, toy => Config.FindToyConfig(toy.id) != null);
            cat.goOutInfo = Known(cat.goOutInfo, outing => Config.FindGoOutEventConfig(outing.id) != null && outing.count <= Back);
        }
    }

    bool IsKnown(PetCatInfo cat) => Config.FindCatConfig(cat.id) != null;

    static CatEventInfo Known(CatEventInfo? doing, Func<CatEventInfo, bool> isKnown) =>
        doing is { id: >= 0, count: >= 0, time: >= 0 and < Someday, updateTime: >= 0 and < Someday } && isKnown(doing) ? doing : new();

    /// <summary>No clock has ever shown that, and sums with it stay far from where numbers end.</summary>
    const long Someday = 1L << 40;
}
