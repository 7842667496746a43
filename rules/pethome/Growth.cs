namespace Velmora.Rules;

/// <summary>Cats grow by what they read, and the home grows with them.</summary>
public partial class Household
{
    public const int BookCount = 4, Stages = 3;

    /// <summary>What a level brings, by the first stored level that brings it.</summary>
    static readonly (int From, int Diamonds)[] presents =
        [(300, 100), (200, 90), (150, 80), (100, 70), (50, 60), (40, 50), (30, 40), (20, 30), (10, 20), (0, 10)];

    /// <summary>She reads a book one stage further.</summary>
    /// <returns>the diamonds that she brings if that makes her grow up a level</returns>
    public int Study(PetCatInfo cat, int book)
    {
        if (Price(cat, book) is not { } price) throw new CloudException(Refused.NotAvailable, "she has read that");
        if (Info.goldfish < price) throw new CloudException(Refused.TooLittle, "there are too few goldfish");
        float growth = PetConfigInfo.FindBookConfig(cat.level).stages[cat.bookStage[book]].values[book];
        Info.goldfish -= price;
        cat.bookStage[book]++;
        Info.homeGrowthValue += growth;
        if (Info.homeGrowthValue > Tables.GetHomeNextLevelXP(Info.homeLevel)) Info.homeLevel++;
        return Grow(cat, growth);
    }

    /// <summary>What the next stage of a book costs; null when it is finished.</summary>
    public static int? Price(PetCatInfo cat, int book) =>
        PetConfigInfo.FindBookConfig(cat.level).stages.ElementAtOrDefault(cat.bookStage[book]) is { } stage ? (int)MathF.Round(stage.prices[book]) : null;

    /// <summary>How many of her books so many goldfish could pay.</summary>
    public static int AffordableBooks(PetCatInfo cat, int goldfish) => Enumerable.Range(0, BookCount).Count(book => Price(cat, book) <= goldfish);

    /// <summary>
    /// The level is done when its books are. Their growth makes just as much, but sums of fractions end a hair below that,
    /// depending on their order, and then there would be nothing left to read.
    /// </summary>
    int Grow(PetCatInfo cat, float growth)
    {
        cat.growthValue += growth;
        if (cat.bookStage.Exists(static stage => stage < Stages)) return 0;
        cat.growthValue = Math.Max(cat.growthValue - PetConfigInfo.GetCatNextLevelXP(cat.level), 0);
        cat.level++;
        cat.bookStage = [.. new int[BookCount]];
        int present = Array.Find(presents, present => cat.level >= present.From).Diamonds;
        Info.diamond = Sum(Info.diamond, present);
        return present;
    }
}
