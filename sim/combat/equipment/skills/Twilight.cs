using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic penetration for each recent hit on a hero, up to five.</summary>
    void Twilight()
    {
        int hits = 0;
        Fp minTick = frame.Tick - frame.TicksOf(4);
        foreach (int tick in frame.Open(inventory.CauseDamageFrameNumber))
            if (tick > minTick) hits++;
        Stats.MagicPierceThrough.Modifier += Math.Min(hits, 5) * (Level + 14) * 2;
    }
}
