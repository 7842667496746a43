namespace Velmora.Rules;

// Cats grow by reading, and the home grows with them.
public partial class PetHomeRules
{
    public const int BookCount = 4, Stages = 3;

    /// <summary>
    /// Diamonds for a new level. Each entry counts from the level <c>From</c>, where 0 is a cat's first level. Cats
    /// reach level 19 at most today, so only the last two entries count.
    /// </summary>
    static readonly (int From, int Diamonds)[] levelRewards =
        [(300, 100), (200, 90), (150, 80), (100, 70), (50, 60), (40, 50), (30, 40), (20, 30), (10, 20), (0, 10)];

    /// <summary>Reads the next stage of a book.</summary>
    /// <returns>the diamonds that the cat brings if it reaches a new level; otherwise 0</returns>
    public int ReadNextStage(PetCatInfo cat, int book)
    {
        if (GetBookPrice(cat, book) is not { } price)
            throw new CloudException(CloudError.NotAvailable, "the cat has finished this book");
        if (Info.goldfish < price) throw new CloudException(CloudError.InsufficientBalance, "not enough goldfish");
        float growth = PetConfigInfo.FindBookConfig(cat.level).stages[cat.bookStage[book]].values[book];
        Info.goldfish -= price;
        cat.bookStage[book]++;
        Info.homeGrowthValue += growth;
        if (Info.homeGrowthValue > Config.GetHomeNextLevelXP(Info.homeLevel)) Info.homeLevel++;
        return Grow(cat, growth);
    }

    /// <summary>Returns the price of a book's next stage, or null if the book is finished.</summary>
    public static int? GetBookPrice(PetCatInfo cat, int book)
    {
        var stage = PetConfigInfo.FindBookConfig(cat.level).stages.ElementAtOrDefault(cat.bookStage[book]);
        return stage is null ? null : (int)MathF.Round(stage.prices[book]);
    }

    /// <summary>Returns in how many of the cat's books the player can afford the next stage.</summary>
    public static int AffordableBooks(PetCatInfo cat, int goldfish) =>
        Enumerable.Range(0, BookCount).Count(book => GetBookPrice(cat, book) <= goldfish);

    /// <summary>
    /// Ends the level when the cat has finished all books. The growth itself isn't checked: because of rounding, all
    /// books together can give slightly less than the level requires.
    /// </summary>
    int Grow(PetCatInfo cat, float growth)
    {
        cat.growthValue += growth;
        if (cat.bookStage.Exists(static stage => stage < Stages)) return 0;
        cat.growthValue = Math.Max(cat.growthValue - PetConfigInfo.GetCatNextLevelXP(cat.level), 0);
        cat.level++;
        cat.bookStage = [.. new int[BookCount]];
        int reward = Array.Find(levelRewards, entry => cat.level >= entry.From).Diamonds;
        Info.diamond = AddToBalance(Info.diamond, reward);
        return reward;
    }
}
