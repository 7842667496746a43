namespace Velmora.Sim;

/// <summary>Basic attacks hurt less.</summary>
public partial struct FantasyWingPassive
{
    public readonly void Update(ref CharacterData unit) =>
        unit.BaseStats.OrdinaryAttackResistance.Modifier += OrdinaryAttackResistance;
}
