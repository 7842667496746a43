using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Magic penetration for each of the last hits on heroes, five at most.</summary>
    void Twilight()
    {
        int hits = 0;
        Fp since = frame.Tick - frame.TicksOf(4);
        foreach (int tick in frame.Open(inventory.CauseDamageFrameNumber))
            if (tick > since) hits++;
        Stats.MagicPierceThrough.Modifier += Math.Min(hits, 5) * (Level + 14) * 2;
    }
}
