namespace Velmora.Rules;

/// <summary>Rolls the die on the board.</summary>
/// <param name="From">the marker's position that the player saw</param>
/// <param name="Multiple">the stake in diamonds</param>
public sealed record RollDice([MaxSize(1000)] int From, [MaxSize(1000)] int Multiple)
    : PlayerAction<DiceRoll>(PetInfo.Class)
{
    public override DiceRoll Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        bool hasChanged = home.Info.dicePosition != From || home.Info.draw != 0;
        if (hasChanged) throw new CloudException(CloudError.AlreadyDone, "the board has changed");
        return home.Roll(Multiple);
    });
}

/// <summary>
/// Draws a card. The player can do this once after the die has led to a slot of the kind
/// <see cref="CardRarityEnum.RandomDraw"/>.
/// </summary>
/// <param name="Unlocked">
/// for each rarity, whether its collection cards can appear; these cards pay nothing, so the server trusts the client
/// </param>
public sealed record DrawCard([MaxSize(5)] bool[] Unlocked) : PlayerAction<CardPrize>(PetInfo.Class)
{
    const int Rarities = 5;

    public override CardPrize Apply(ActionContext context) => PetHomeRules.Update(context, home =>
    {
        if (Unlocked.Length != Rarities) throw new CloudException(CloudError.BadRequest, "there must be five rarities");
        if (home.Info.draw <= 0) throw new CloudException(CloudError.AlreadyDone, "there is no card to draw");
        return home.Draw(Unlocked);
    });
}
