namespace Velmora.Rules;

/// <summary>A square of the dice board, and what the player gets there.</summary>
public sealed record WheelSlot(CardRarityEnum cardRarity, float baseMultiplier = 1)
{
    const int Diamonds = 2, Silverfish = 100;

    public int GetReward(int homeLevel, Random random) => cardRarity switch
    {
        CardRarityEnum.RandomDraw or CardRarityEnum.Trap => 0,
        CardRarityEnum.Diamond => Diamonds,
        CardRarityEnum.SilverFish => GetRandomReward(Silverfish, random),
        _ => GetRandomReward(CalculateRewardBase(homeLevel) * baseMultiplier, random)
    };

    /// <summary>
    /// Returns the expected number of goldfish on a square with the multiplier 1. It grows with the level of the home.
    /// </summary>
    public static float CalculateRewardBase(int homeLevel) => homeLevel switch
    {
        < 10 => MathF.Pow(1.3f, homeLevel) * 100,
        < 20 => MathF.Pow(1.2f, homeLevel - 9) * 1060.4496f,
        < 50 => MathF.Pow(1.1f, homeLevel - 19) * 6566.0273f,
        < 100 => MathF.Pow(1.05f, homeLevel - 49) * 114573.33f,
        < 200 => MathF.Pow(1.01f, homeLevel - 99) * 1313855.1f,
        _ => 3553730.3f
    };

    /// <summary>
    /// Returns a random amount, up to a fifth above or below the expected one. It is rounded down to a number that is
    /// easy to read.
    /// </summary>
    public static int GetRandomReward(float expected, Random random)
    {
        float amount = expected * (.8f + .4f * random.NextSingle());
        int step = amount switch
        {
            < 1e3f => 10,
            < 1e5f => 100,
            < 1e6f => 1000,
            < 1e7f => 10_000,
            < 1e8f => 100_000,
            < 1e9f => 1_000_000,
            _ => 10_000_000
        };
        return step * (int)MathF.Floor(amount / step);
    }
}
