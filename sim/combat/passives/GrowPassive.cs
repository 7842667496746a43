/*
 * Turns maximum health into a number of layers and derives the attack range and four stat bonuses
 * from it on each update, whereas the event goes out only when the number changes.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Makes the hero larger and stronger for every 100 points of maximum health.</summary>
public unsafe partial struct GrowPassive
{
    public void Update(Frame frame, EntityRef owner, ref CharacterData unit)
    {
        ref var stats = ref unit.BaseStats;
        // The cast comes first, so the division drops the remainder: 1250 health gives 12 layers,
        // and an attack range of 2.2 + 0.12 = 2.32 below.
        int layers = (int)stats.Health.MaxValue / 100;
        var abilities = frame.Find<Abilities>(owner);
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        if (attack != null && attack->Data.Field == AbilityData.SKILLSHOT)
            attack->Data.SkillShot.AttackRange = (Fp)2.2 + (Fp)0.01 * layers;

        stats.PhysicalDamage.Modifier += layers * PhysicalAttackAddition;
        stats.PhysicalResistance.Modifier += layers * PhysicalResistanceAddition;
        stats.MagicResistance.Modifier += layers * MagicResistanceAddition;
        stats.Speed.Modifier += layers * SpeedAddition;
        stats.Speed.PassiveModifier = stats.Speed.Modifier;             // kept when effects recalculate the speed
        if (layers == Layers) return;
        Layers = layers;
        frame.Events.GolemGrow(owner, ShapeAddition, layers);
    }
}
