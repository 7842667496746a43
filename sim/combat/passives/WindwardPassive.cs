/*
 * Adds up the distances between updates in CalDistance while the shield is incomplete, and refills
 * it when the sum exceeds WalkDistance, or at once if PassiveAbility.OnAbilityFired has set
 * IsRefreshImmediately.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Restores the hero's shield after it has walked some distance.</summary>
public partial struct WindwardPassive
{
    const int WalkDistance = 15;

    public void Update(Frame frame, EntityRef owner, ref CharacterData unit)
    {
        // At level 5 the full shield is 400, so with 150 left 250 is missing.
        Fp missingShield = 40 * unit.Level + 200 - unit.GetOwnShield(frame, owner);
        bool isRequested = IsRefreshImmediately;
        IsRefreshImmediately = false;   // if the shield is full, the request is dropped
        if (missingShield <= 0) return;
        if (isRequested)
        {
            Refill(ref unit, missingShield);
            return;
        }

        var position = frame.Get<Transform2D>(owner).Position;
        // Zero means that there is no starting point yet; measuring from it would count the way
        // from the map's origin.
        if (LastPosition != FpVec2.Zero)
        {
            CalDistance += FpVec2.Distance(position, LastPosition);
            LastPosition = position;
            if (CalDistance > WalkDistance) Refill(ref unit, missingShield);
        }
        // Also applies right after the Refill above, so the next walk is measured from here.
        if (LastPosition == FpVec2.Zero) LastPosition = position;
    }

    void Refill(ref CharacterData unit, Fp missingShield)
    {
        unit.BaseStats.Shield.Value += missingShield;
        CalDistance = 0;
        LastPosition = FpVec2.Zero;
    }
}
