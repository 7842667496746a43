namespace Velmora.Rules;

/// <summary>Rolls the die on the board.</summary>
/// <param name="From">the marker's position that the player saw</param>
/// <param name="Multiple">the stake in diamonds</param>
public sealed record RollDice([Most(1000)] int From, [Most(1000)] int Multiple) : Deed<DiceRoll>(PetInfo.Class)
{
    public override DiceRoll Do(Books books) => Household.In(books, home =>
        home.Info.dicePosition == From && home.Info.draw == 0 ? home.Roll(Multiple)
            : throw new CloudException(Refused.Already, "the board has changed"));
}

/// <summary>Draws the card that a roll has led to.</summary>
/// <param name="Unlocked">the rarities of collection cards that can appear; these pay nothing</param>
public sealed record DrawCard([Most(5)] bool[] Unlocked) : Deed<CardPrize>(PetInfo.Class)
{
    const int Rarities = 5;

    public override CardPrize Do(Books books) => Household.In(books, home =>
        Unlocked.Length != Rarities ? throw new CloudException(Refused.BadRequest, "there must be five rarities")
        : home.Info.draw > 0 ? home.Draw(Unlocked) : throw new CloudException(Refused.Already, "there is no card to draw"));
}
