using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What the effects that take control of a unit have in common.</summary>
static unsafe class Control
{
    /// <summary>The unit, unless it is a building or one of its abilities frees it from this kind of control; else null.</summary>
    public static CharacterData* Seize(Frame frame, EntityRef target, DamageType kind)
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

    /// <summary>Credits a hero with the time for which he held another.</summary>
    public static void Count(Frame frame, CharacterData* unit, EntityRef owner, Fp time)
    {
        var score = frame.Find<Score>(owner);
        if (score != null && unit->Type == UnitType.Hero) score->TotalControlTime += time;
    }
}
