using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Restores the hero's shield after it has walked some distance.</summary>
public partial struct WindwardPassive
{
    const int WalkDistance = 15;

    public void Update(Frame frame, EntityRef owner, ref CharacterData unit)
    {
        Fp missing = 40 * unit.Level + 200 - unit.OwnShield(frame, owner);
        bool isRequested = IsRefreshImmediately;
        IsRefreshImmediately = false;   // if the shield is full, the request is dropped
        if (missing <= 0) return;
        if (isRequested)
        {
            Refill(ref unit, missing);
            return;
        }

        var position = frame.Get<Transform2D>(owner).Position;
        if (LastPosition != FpVec2.Zero)
        {
            CalDistance += FpVec2.Distance(position, LastPosition);
            LastPosition = position;
            if (CalDistance > WalkDistance) Refill(ref unit, missing);
        }
        if (LastPosition == FpVec2.Zero) LastPosition = position;
    }

    void Refill(ref CharacterData unit, Fp missing)
    {
        unit.BaseStats.Shield.Value += missing;
        CalDistance = 0;
        LastPosition = FpVec2.Zero;
    }
}
