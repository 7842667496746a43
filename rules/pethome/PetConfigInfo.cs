using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>The data tables of the pet home, and the functions that look something up in them.</summary>
public sealed class PetConfigInfo
{
    const int AnyValue = -1;

    internal static readonly JsonSerializerOptions JsonOptions =
        new() { IncludeFields = true, AllowTrailingCommas = true, ReadCommentHandling = JsonCommentHandling.Skip };

    /// <summary>
    /// The growth that a cat needs in each level. A cat that has completed the last level is grown up.
    /// </summary>
    public static readonly int[] catleveltier =
    [
        1000, 1200, 1400, 1700, 2000, 2800, 3200, 3600, 4000, 4500,
        5000, 5500, 6000, 6600, 7200, 7800, 8500, 9200, 10000
    ];

    /// <summary>The names of the four books.</summary>
    static readonly string[] books = ["智慧之书", "知识之书", "探险之书", "命运之书"];

    /// <summary>
    /// For each stage, how much each book contributes to the growth of a level. All shares add up to 1.
    /// </summary>
    static readonly float[][] shares =
        [[.056f, .067f, .075f, .085f], [.066f, .076f, .09f, .1f], [.078f, .087f, .105f, .115f]];

    /// <summary>Price in goldfish for each point of growth.</summary>
    const int GoldfishPerGrowthPoint = 5;

    static readonly Lazy<PetConfigInfo> ofGame = new(static () =>
    {
        var info = new PetConfigInfo();
        info.ReadConfigInfo(File.ReadAllText(Path.Combine(DataFolder.Find(), "pethome/pethome.json")));
        return info;
    });

    /// <summary>The tables that the game uses.</summary>
    public static PetConfigInfo OfGame => ofGame.Value;

    public PetConfigData petConfigData { get; private set; } = new();

    public void ReadConfigInfo(string json) =>
        petConfigData = JsonSerializer.Deserialize<PetConfigData>(json, JsonOptions) ?? new();

    public PetCat? FindCatConfig(int id) => petConfigData.cats.Find(cat => cat.id == id);
    public PetFood? FindFoodConfig(int id) => petConfigData.foods.Find(food => food.id == id);
    public PetToy? FindToyConfig(int id) => petConfigData.toys.Find(toy => toy.id == id);
    public PetEvent? FindGoOutEventConfig(int id) => petConfigData.events.Find(outing => outing.id == id);

    /// <summary>Returns the books that a cat can read in a level; none for a cat that is grown up.</summary>
    public static PetBook FindBookConfig(int level)
    {
        if (level < 0 || level >= catleveltier.Length) return new([]);
        int growth = catleveltier[level];
        return new([.. shares.Select(stage => new PetBookStage(books,
            [.. stage.Select(share => share * growth)],
            [.. stage.Select(share => GoldfishPerGrowthPoint * growth * share)]))]);
    }

    /// <summary>
    /// Returns the growth that a cat needs in a level. Grown-up cats get the value of the last level, so that their bar
    /// is full.
    /// </summary>
    public static int GetCatNextLevelXP(int level) => catleveltier[Math.Clamp(level, 0, catleveltier.Length - 1)];

    public static bool IsGrownUp(int level) => level >= catleveltier.Length;

    /// <summary>Returns whether a cat meets all conditions.</summary>
    public static bool IsMeetConditions(List<PetEventCondition> conditions, PetCatInfo cat)
    {
        foreach (var condition in conditions)
        {
            int value = condition.key switch
            {
                "CatId" => cat.id,
                "Food" => cat.food,
                "Money" => cat.money,
                "Emotion" => cat.emotion,
                _ => 0
            };
            if (condition.value != AnyValue && value != condition.value) return false;
            if (condition.minValue != AnyValue && value < condition.minValue) return false;
            if (condition.maxValue != AnyValue && value > condition.maxValue) return false;
        }
        return true;
    }

    /// <summary>Returns a random outing that is open to the cat as it is now, or null if there is none.</summary>
    public PetEvent? GetGoOutEvent(PetCatInfo cat, Random random)
    {
        var possibleOutings = petConfigData.events.FindAll(outing => IsMeetConditions(outing.conditions, cat));
        int sum = possibleOutings.Sum(static outing => outing.weight);
        if (sum <= 0) return null;
        int randomWeight = random.Next(sum);
        foreach (var outing in possibleOutings)
        {
            randomWeight -= outing.weight;
            if (randomWeight < 0) return outing;
        }
        return null;
    }

    /// <summary>Returns a random sentence that the cat can say now; null if there is none.</summary>
    public string? GetChatBubblelContent(PetCatInfo cat, Random random)
    {
        var possibleBubbles = petConfigData.chatBubblels.FindAll(bubble => IsMeetConditions(bubble.conditions, cat));
        return possibleBubbles.Count == 0 ? null : possibleBubbles[random.Next(possibleBubbles.Count)].content;
    }

    /// <summary>Returns the growth of the home at which a level ends, counted from the beginning.</summary>
    public int GetHomeNextLevelXP(int homeLevel)
    {
        var levels = petConfigData.homeGrowthValue.growthValue;
        return levels[Math.Clamp(homeLevel, 0, levels.Count - 1)];
    }

    /// <summary>Returns the next piece of furniture, or null if the home has everything.</summary>
    public PetHomeUnlockContent? GetHomeUnlock(int growth) =>
        petConfigData.homeGrowthValue.unlockContent.Find(content => content.value > growth);
}

/// <summary>The four books of a level, by stage.</summary>
public sealed record PetBook(PetBookStage[] stages);

/// <summary>One stage of each book: the names, the growth that it gives, and the price in goldfish.</summary>
public sealed record PetBookStage(string[] names, float[] values, float[] prices);
