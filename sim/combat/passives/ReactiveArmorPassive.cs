using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Gives the hero a layer of armour with each heavy hit that it takes, up to eight layers. Each layer regenerates
/// health. All layers end 4 seconds after the last heavy hit.
/// </summary>
public partial struct ReactiveArmorPassive
{
    public void Update(Frame frame, ref CharacterData unit)
    {
        var hits = frame.Open(unit.SufferDamages);
        Fp minTick = frame.Tick - frame.TicksOf(4);
        if (Time < minTick) Layers = 0;
        foreach (int tick in hits)
        {
            if (tick < minTick) continue;
            if (Layers < 8) Layers += 1;
            Time = frame.Tick;
        }
        hits.Clear();
        unit.BaseStats.HealthRegen.Modifier += Layers * (2 * unit.Level + 12);
    }
}
