using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Increases attack and speed for each hit taken recently, up to five hits.</summary>
    void Fearless()
    {
        foreach (ref var hit in frame.Open(inventory.SufferDamages))
        {
            if (hit.FrameNumber < frame.Tick) continue;                 // only hits of this tick
            if (inventory.FearlessSufferDamagesNumber < 5) inventory.FearlessSufferDamagesNumber += 1;
            inventory.FearlessTime = 3;
        }
        Fp share = inventory.FearlessSufferDamagesNumber * (Fp)0.02;
        Stats.PhysicalDamage.Modifier += Stats.PhysicalDamage.Value * share;
        Stats.MagicDamage.Modifier += Stats.MagicDamage.Value * share;
        Stats.Speed.Modifier += Stats.Speed.Value * share;
        Stats.Speed.PassiveModifier = Stats.Speed.Modifier;             // kept when effects recalculate the speed
    }
}
