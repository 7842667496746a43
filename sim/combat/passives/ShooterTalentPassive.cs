namespace Velmora.Sim;

/// <summary>Faster and stronger basic attacks.</summary>
public partial struct ShooterTalentPassive
{
    public readonly void Update(ref CharacterData unit)
    {
        unit.BaseStats.AttackSpeedAddition.Modifier += AttackSpeedAddition;
        unit.BaseStats.PhysicalDamage.Modifier += PhysicsDamage;
    }
}
