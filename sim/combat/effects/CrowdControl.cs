using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Helpers for effects such as stuns, which take control of a unit away from its player.</summary>
static unsafe class CrowdControl
{
    /// <summary>Returns the unit, or null if it is a building or currently immune to this kind of control.</summary>
    public static CharacterData* FindControllable(Frame frame, EntityRef target, DamageType kind)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || unit->Type is UnitType.Tower or UnitType.Base) return null;
        var abilities = frame.Find<Abilities>(target);
        if (abilities == null) return unit;
        bool isExempt = kind switch
        {
            DamageType.Magic => abilities->IsMagicExemptionControl(frame),
            DamageType.Physical => abilities->IsPhysicsExemptionControl(frame),
            _ => false,
        };
        return isExempt ? null : unit;
    }

    /// <summary>Adds the time for which a hero was controlled to the score of the hero who controlled it.</summary>
    public static void AddControlTime(Frame frame, CharacterData* unit, EntityRef owner, Fp time)
    {
        var score = frame.Find<Score>(owner);
        if (score != null && unit->Type == UnitType.Hero) score->TotalControlTime += time;
    }
}
