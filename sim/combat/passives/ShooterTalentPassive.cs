/*
 * Adds both bonuses to the modifiers on each update, with no condition or state of its own.
 */
namespace Velmora.Sim;

/// <summary>Increases attack speed and attack.</summary>
public partial struct ShooterTalentPassive
{
    public readonly void Update(ref CharacterData unit)
    {
        unit.BaseStats.AttackSpeedAddition.Modifier += AttackSpeedAddition;
        unit.BaseStats.PhysicalDamage.Modifier += PhysicsDamage;
    }
}
