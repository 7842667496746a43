namespace Velmora.Sim;

/// <summary>Reduces the damage taken from basic attacks.</summary>
public partial struct FantasyWingPassive
{
    public readonly void Update(ref CharacterData unit) =>
        unit.BaseStats.OrdinaryAttackResistance.Modifier += OrdinaryAttackResistance;
}
