namespace Velmora.Client.PetHome;

/// <summary>
/// Face-down cards that move past a frame. After a tap they slow down, and the card that stops under the frame is the
/// prize. Positions depend only on the distance covered, so a delayed frame changes nothing.
/// </summary>
/// <param name="unlockedRarities">which rarities of collection cards can appear</param>
public sealed class CardStrip(bool[] unlockedRarities, Random random)
{
    public const int cardCount = 10;
    public const float cardWidth = 192, spacing = 10;

    /// <summary>Distance between the centres of two neighbouring cards.</summary>
    public const float Pitch = cardWidth + spacing;

    /// <summary>Canvas units per second.</summary>
    const float cardSpeed = 600;

    /// <summary>Seconds from full speed until the cards stand still.</summary>
    const float decelerationDuration = 3;

    /// <summary>Number of cards to the left of the card under the frame.</summary>
    const int CardsLeftOfFrame = (cardCount - 1) / 2;

    readonly int[] rounds = new int[cardCount];
    readonly CardRarityEnum[] kinds = new CardRarityEnum[cardCount];

    /// <summary>How far the cards have moved.</summary>
    double distance;

    /// <summary>The <see cref="distance"/> at which the cards begin to slow down; the maximum before a tap.</summary>
    double DecelerationX;
    float brakingTime;

    /// <summary>Whether the cards move at full speed.</summary>
    public bool IsScrolling { get; private set; }

    /// <summary>Whether the cards slow down after a tap.</summary>
    public bool IsDecelerating { get; private set; }

    /// <summary>Whether the cards have stopped, with the prize under the frame.</summary>
    public bool IsAtRest { get; private set; }

    /// <summary>The index of the card that will stop under the frame; -1 until that card has come into view.</summary>
    public int targetCardIndex { get; private set; } = -1;

    static float CalculateTotalDecelerationDistance() => cardSpeed * decelerationDuration / 2;

    public void Open()
    {
        distance = 0;
        brakingTime = 0;
        targetCardIndex = -1;
        IsScrolling = true;
        IsDecelerating = false;
        IsAtRest = false;
        for (int i = 0; i < cardCount; i++)
            (rounds[i], kinds[i]) = (0, PetHomeRules.GetRandomRarity(unlockedRarities, random));
        DecelerationX = double.MaxValue;
    }

    /// <summary>Returns the distance of a card's centre from the centre of the frame, positive to the right.</summary>
    public float GetOffsetFromFrame(int card) =>
        (float)(Pitch * (card - CardsLeftOfFrame) + distance - Pitch * cardCount * RoundOf(card));
    public CardRarityEnum KindOf(int card) => kinds[card];

    /// <summary>Makes the cards slow down in time for one of them to stop exactly under the frame.</summary>
    public void Stop()
    {
        if (!IsScrolling || DecelerationX != double.MaxValue) return;
        float brakingDistance = CalculateTotalDecelerationDistance();
        // A card is under the frame at each multiple of the pitch. Choose one that leaves room for braking.
        double stopDistance = Math.Ceiling(distance / Pitch) * Pitch + Math.Ceiling(brakingDistance / Pitch) * Pitch;
        DecelerationX = stopDistance - brakingDistance;
    }

    public void Update(float seconds)
    {
        if (IsScrolling)
        {
            distance += cardSpeed * seconds;
            if (distance >= DecelerationX)
            {
                IsScrolling = false;
                IsDecelerating = true;
                seconds = (float)(distance - DecelerationX) / cardSpeed;
            }
        }
        if (IsDecelerating) Brake(seconds);
        for (int i = 0; i < cardCount; i++)
            if (RoundOf(i) is var round && round != rounds[i])
                (rounds[i], kinds[i]) = (round, PetHomeRules.GetRandomRarity(unlockedRarities, random));
    }

    void Brake(float seconds)
    {
        brakingTime += seconds;
        float progress = Math.Min(brakingTime / decelerationDuration, 1);
        float brakingDistance = CalculateTotalDecelerationDistance();
        distance = DecelerationX + brakingDistance * (2 - progress) * progress;
        if (progress == 1)
        {
            IsDecelerating = false;
            IsAtRest = true;
        }
        double stopDistance = DecelerationX + brakingDistance;
        bool isTargetInView = progress == 1 || stopDistance - distance < Pitch * CardsLeftOfFrame;
        if (targetCardIndex >= 0 || !isTargetInView) return;
        int cardsPassed = (int)Math.Round(stopDistance / Pitch % cardCount);
        targetCardIndex = (CardsLeftOfFrame - cardsPassed + cardCount) % cardCount;
    }

    /// <summary>Returns how often a card has left the strip on the right and come back on the left.</summary>
    int RoundOf(int card) =>
        (int)Math.Ceiling((card - CardsLeftOfFrame + distance / Pitch - cardCount / 2) / cardCount);
}
