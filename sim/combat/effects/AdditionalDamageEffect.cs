using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Adds damage to each hit of the unit for a time.</summary>
public unsafe partial struct AdditionalDamageEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null) return;
        ref var bonus = ref unit->AdditionalDamage;
        bonus.IsEnabled = true;
        bonus.DamageType = DamageType;
        bonus.Time = Time;
        bonus.Value = Value;
    }
}
