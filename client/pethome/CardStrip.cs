namespace Velmora.Client.PetHome;

/// <summary>
/// Face-down cards that pass under a frame. After a tap they slow down, one comes to rest there and is the prize. Where a card is
/// follows from the way alone, so a picture that comes late changes nothing.
/// </summary>
/// <param name="unlocked">the rarities of collection cards that may come</param>
public sealed class CardStrip(bool[] unlocked, Random chance)
{
    public const int cardCount = 10;
    public const float cardWidth = 192, spacing = 10, Pitch = cardWidth + spacing;

    const float cardSpeed = 600, decelerationDuration = 3;

    /// <summary>Cards before and behind the frame when one is under it.</summary>
    const int Before = (cardCount - 1) / 2;

    readonly int[] rounds = new int[cardCount];
    readonly CardRarityEnum[] kinds = new CardRarityEnum[cardCount];
    double way, DecelerationX;
    float braked;

    /// <summary>Nothing was tapped yet; it slows down; the prize lies under the frame.</summary>
    public bool IsScrolling { get; private set; }
    public bool IsDecelerating { get; private set; }
    public bool IsAtRest { get; private set; }

    /// <summary>The card that will rest under the frame, as soon as it is in sight; before, -1.</summary>
    public int targetCardIndex { get; private set; } = -1;

    static float CalculateTotalDecelerationDistance() => cardSpeed * decelerationDuration / 2;

    public void Open()
    {
        (way, braked, targetCardIndex) = (0, 0, -1);
        (IsScrolling, IsDecelerating, IsAtRest) = (true, false, false);
        for (int i = 0; i < cardCount; i++) (rounds[i], kinds[i]) = (0, Household.GetRandomRarity(unlocked, chance));
        DecelerationX = double.MaxValue;
    }

    /// <summary>Where the middle of a card is, to the right of the frame's; and what it is while nobody sees its face.</summary>
    public float PlaceOf(int card) => (float)(Pitch * (card - Before) + way - Pitch * cardCount * RoundOf(card));
    public CardRarityEnum KindOf(int card) => kinds[card];

    /// <summary>The cards slow down in time for one of them to rest in the middle.</summary>
    public void Stop()
    {
        if (!IsScrolling || DecelerationX != double.MaxValue) return;
        float brakingWay = CalculateTotalDecelerationDistance();
        DecelerationX = Math.Ceiling(way / Pitch) * Pitch + Math.Ceiling(brakingWay / Pitch) * Pitch - brakingWay;
    }

    public void Update(float seconds)
    {
        if (IsScrolling)
        {
            way += cardSpeed * seconds;
            if (way >= DecelerationX) (IsScrolling, IsDecelerating, seconds) = (false, true, (float)(way - DecelerationX) / cardSpeed);
        }
        if (IsDecelerating) Brake(seconds);
        for (int i = 0; i < cardCount; i++)
            if (RoundOf(i) is var round && round != rounds[i]) (rounds[i], kinds[i]) = (round, Household.GetRandomRarity(unlocked, chance));
    }

    void Brake(float seconds)
    {
        braked += seconds;
        float share = Math.Min(braked / decelerationDuration, 1), brakingWay = CalculateTotalDecelerationDistance();
        way = DecelerationX + brakingWay * (2 - share) * share;
        if (targetCardIndex < 0 && (share == 1 || DecelerationX + brakingWay - way < Pitch * Before))
            targetCardIndex = (Before - (int)Math.Round((DecelerationX + brakingWay) / Pitch % cardCount) + 2 * cardCount) % cardCount;
        if (share == 1) (IsDecelerating, IsAtRest) = (false, true);
    }

    /// <summary>How often a card has come in again at the left.</summary>
    int RoundOf(int card) => (int)Math.Ceiling((card - Before + way / Pitch - cardCount / 2) / cardCount);
}
