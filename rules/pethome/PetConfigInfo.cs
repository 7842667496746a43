using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>The tables of the pet home, and every question that is asked of them.</summary>
public sealed class PetConfigInfo
{
    const int Any = -1;

    internal static readonly JsonSerializerOptions Json =
        new() { IncludeFields = true, AllowTrailingCommas = true, ReadCommentHandling = JsonCommentHandling.Skip };

    /// <summary>The growth that each level of a cat takes. After the last one she has grown up.</summary>
    public static readonly int[] catleveltier =
        [1000, 1200, 1400, 1700, 2000, 2800, 3200, 3600, 4000, 4500, 5000, 5500, 6000, 6600, 7200, 7800, 8500, 9200, 10000];

    static readonly string[] books = ["智慧之书", "知识之书", "探险之书", "命运之书"];

    /// <summary>A book's share of its level, by stage. All together are the whole level.</summary>
    static readonly float[][] shares = [[.056f, .067f, .075f, .085f], [.066f, .076f, .09f, .1f], [.078f, .087f, .105f, .115f]];

    const int GoldfishForGrowth = 5;

    static readonly Lazy<PetConfigInfo> ofGame = new(static () =>
    {
        var info = new PetConfigInfo();
        info.ReadConfigInfo(File.ReadAllText(Path.Combine(DataFolder.Find(), "pethome/pethome.json")));
        return info;
    });

    /// <summary>The game's own tables.</summary>
    public static PetConfigInfo OfGame => ofGame.Value;

    public PetConfigData petConfigData { get; private set; } = new();

    public void ReadConfigInfo(string json) => petConfigData = JsonSerializer.Deserialize<PetConfigData>(json, Json) ?? new();

    public PetCat? FindCatConfig(int id) => petConfigData.cats.Find(cat => cat.id == id);
    public PetFood? FindFoodConfig(int id) => petConfigData.foods.Find(food => food.id == id);
    public PetToy? FindToyConfig(int id) => petConfigData.toys.Find(toy => toy.id == id);
    public PetEvent? FindGoOutEventConfig(int id) => petConfigData.events.Find(outing => outing.id == id);

    /// <summary>What there is to read in a level; a cat who has grown up has read it all.</summary>
    public static PetBook FindBookConfig(int level) => new(level < 0 || level >= catleveltier.Length ? [] :
        [.. shares.Select(stage => new PetBookStage(books, [.. stage.Select(share => share * catleveltier[level])],
            [.. stage.Select(share => GoldfishForGrowth * catleveltier[level] * share)]))]);

    /// <summary>The growth that ends a level; behind the last one still that of the last, so that her bar is full.</summary>
    public static int GetCatNextLevelXP(int level) => catleveltier[Math.Clamp(level, 0, catleveltier.Length - 1)];

    public static bool IsGrownUp(int level) => level >= catleveltier.Length;

    public static bool IsMeetConditions(List<PetEventCondition> conditions, PetCatInfo cat)
    {
        foreach (var condition in conditions)
        {
            int has = condition.key switch { "CatId" => cat.id, "Food" => cat.food, "Money" => cat.money, "Emotion" => cat.emotion, _ => 0 };
            if (condition.value != Any && has != condition.value || condition.minValue != Any && has < condition.minValue
                || condition.maxValue != Any && has > condition.maxValue)
                return false;
        }
        return true;
    }

    /// <summary>Where a cat as she is now would go; null when there is nothing for her.</summary>
    public PetEvent? GetGoOutEvent(PetCatInfo cat, Random chance)
    {
        var open = petConfigData.events.FindAll(outing => IsMeetConditions(outing.conditions, cat));
        int sum = open.Sum(static outing => outing.weight);
        if (sum <= 0) return null;
        int drawn = chance.Next(sum);
        return open.Find(outing => (drawn -= outing.weight) < 0);
    }

    public string? GetChatBubblelContent(PetCatInfo cat, Random chance)
    {
        var fitting = petConfigData.chatBubblels.FindAll(bubble => IsMeetConditions(bubble.conditions, cat));
        return fitting.Count == 0 ? null : fitting[chance.Next(fitting.Count)].content;
    }

    public int GetHomeNextLevelXP(int homeLevel)
    {
        var levels = petConfigData.homeGrowthValue.growthValue;
        return levels[Math.Clamp(homeLevel, 0, levels.Count - 1)];
    }

    /// <summary>What the home grows into next; null when it has everything.</summary>
    public PetHomeUnlockContent? GetHomeUnlock(int growth) => petConfigData.homeGrowthValue.unlockContent.Find(content => content.value > growth);
}

/// <summary>The four books of a level.</summary>
public sealed record PetBook(PetBookStage[] stages);

/// <summary>One reading of each: what they are called, the growth they give, and what they cost in goldfish.</summary>
public sealed record PetBookStage(string[] names, float[] values, float[] prices);
