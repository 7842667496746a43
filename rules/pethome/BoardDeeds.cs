namespace Velmora.Rules;

/// <summary>Rolls the die on the board.</summary>
/// <param name="From">where the marker stands, as he sees it</param>
/// <param name="Multiple">the diamonds that he plays for</param>
public sealed record RollDice([Most(1000)] int From, [Most(1000)] int Multiple) : Deed<DiceRoll>(PetInfo.Class)
{
    public override DiceRoll Do(Books books) => Household.In(books, home =>
        home.Info.dicePosition == From && home.Info.draw == 0 ? home.Roll(Multiple)
            : throw new CloudException(Refused.Already, "the board looks otherwise by now"));
}

/// <summary>Draws the card that a roll has led to.</summary>
/// <param name="Unlocked">the rarities of collection cards that may come; these pay nothing</param>
public sealed record DrawCard([Most(5)] bool[] Unlocked) : Deed<CardPrize>(PetInfo.Class)
{
    const int Rarities = 5;

    public override CardPrize Do(Books books) => Household.In(books, home =>
        Unlocked.Length != Rarities ? throw new CloudException(Refused.BadRequest, "there are five rarities")
        : home.Info.draw > 0 ? home.Draw(Unlocked) : throw new CloudException(Refused.Already, "no card waits any more"));
}
