/*
 * Brings a pet home's data into the ranges that the rules rely on, changing it in place. The
 * player's lists and numbers come first, then each cat, whose food, toy and outing are checked
 * against the config tables. Numbers are clamped or reset, while an unusable activity is replaced
 * as a whole.
 */
namespace Velmora.Rules;

/// <summary>
/// Repairs rows that another version has written, or that clients wrote when they could change rows directly. Invalid
/// values count as missing.
/// </summary>
static class PetDataRepair
{
    /// <summary>Maximum plausible Unix time in seconds. Sums with it can't overflow.</summary>
    const long MaxTime = 1L << 40;

    static PetConfigInfo Config => PetConfigInfo.OfGame;

    public static void Repair(PetInfo info)
    {
        info.petCatInfos.RemoveAll(static cat => cat == null);
        if (info.Cats.Count == 0) info.petCatInfos.Add(new() { emotion = 100 });
        info.collections.RemoveAll(static find => find?.code == null);
        info.homeLevel = Math.Max(info.homeLevel, 0);
        info.homeGrowthValue = RepairGrowth(info.homeGrowthValue);
        info.diamond = Math.Max(info.diamond, 0);
        info.goldfish = Math.Max(info.goldfish, 0);
        info.silverfish = Math.Max(info.silverfish, 0);
        if (info.dicePosition < 0 || info.dicePosition >= DiceRuleManager.wheelSlots.Length) info.dicePosition = 0;
        foreach (var cat in info.Cats) Repair(cat);
    }

    static void Repair(PetCatInfo cat)
    {
        // The upper limit is one past the last index of the table, because that level marks a
        // grown-up cat.
        cat.level = Math.Clamp(cat.level, 0, PetConfigInfo.catleveltier.Length);
        cat.growthValue = RepairGrowth(cat.growthValue);
        cat.food = Math.Clamp(cat.food, 0, PetHomeRules.FullBowl);
        cat.money = Math.Max(cat.money, 0);
        cat.emotion = Math.Max(cat.emotion, 0);
        cat.career ??= "";
        // Rebuilds the list with exactly one stage per book, so [5, -1] becomes [3, 0, 0, 0], and
        // a null list becomes four zeros.
        cat.bookStage = [.. Enumerable.Range(0, PetHomeRules.BookCount)
            .Select(book => Math.Clamp(cat.bookStage?.ElementAtOrDefault(book) ?? 0, 0, PetHomeRules.Stages))];
        cat.foodInfo = ClearIfInvalid(cat.foodInfo, static food => Config.FindFoodConfig(food.id) != null);
        // Needs the line above, which ensures that foodInfo isn't null; without a known food, the
        // limit is 0.
        cat.foodInfo.count = Math.Min(cat.foodInfo.count, Config.FindFoodConfig(cat.foodInfo.id)?.maxValue ?? 0);
        cat.toyInfo = ClearIfInvalid(cat.toyInfo, static toy => Config.FindToyConfig(toy.id) != null);
        cat.goOutInfo = ClearIfInvalid(cat.goOutInfo,
            static outing => Config.FindGoOutEventConfig(outing.id) != null
                && outing.count <= PetHomeRules.ReturnedWithLetter);
    }

    /// <summary>
    /// The check for finite numbers is needed because Math.Max would pass NaN on.
    /// </summary>
    static float RepairGrowth(float growth) => float.IsFinite(growth) ? Math.Max(growth, 0) : 0;

    /// <summary>
    /// A null activity fails the pattern, so isKnown only sees one whose numbers are in range.
    /// </summary>
    static CatEventInfo ClearIfInvalid(CatEventInfo? activity, Func<CatEventInfo, bool> isKnown) =>
        activity is { id: >= 0, count: >= 0, time: >= 0 and < MaxTime, updateTime: >= 0 and < MaxTime }
            && isKnown(activity)
            ? activity : new();
}
