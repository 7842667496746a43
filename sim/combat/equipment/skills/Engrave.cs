using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>
    /// Increases physical and magic attack by 2 % for each second in which the owner keeps hitting heroes, up to 16 %.
    /// </summary>
    void Engrave()
    {
        var hits = frame.Open(inventory.CauseDamageFrameNumber);
        if (hits.Count == 0) return;
        int seconds = (int)((frame.Tick - hits[0]) * frame.DeltaTime);
        Fp share = Math.Min(seconds, 8) * (Fp)0.02;
        Stats.PhysicalDamage.Modifier += Stats.PhysicalDamage.Value * share;
        Stats.MagicDamage.Modifier += Stats.MagicDamage.Value * share;
    }
}
