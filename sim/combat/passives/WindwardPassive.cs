using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Walking renews a shield.</summary>
public partial struct WindwardPassive
{
    const int Walk = 15;

    public void Update(Frame frame, EntityRef owner, ref CharacterData unit)
    {
        ref var shield = ref unit.BaseStats.Shield;
        Fp full = 40 * unit.Level + 200;
        if (IsRefreshImmediately) Refill(ref shield, full);
        if (shield.Value >= full) return;

        var position = frame.Get<Transform2D>(owner).Position;
        if (LastPosition != FpVec2.Zero)
        {
            CalDistance += FpVec2.Distance(position, LastPosition);
            LastPosition = position;
            if (CalDistance > Walk) Refill(ref shield, full);
        }
        if (LastPosition == FpVec2.Zero) LastPosition = position;
    }

    void Refill(ref StatsData shield, Fp full)
    {
        shield.Value = full;
        CalDistance = 0;
        LastPosition = FpVec2.Zero;
        IsRefreshImmediately = false;
    }
}
