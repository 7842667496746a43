using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Arms a unit for a while: each of its blows hurts more.</summary>
public unsafe partial struct AdditionalDamageEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null) return;
        ref var armed = ref unit->AdditionalDamage;
        armed.IsEnabled = true;
        (armed.DamageType, armed.Time, armed.Value) = (DamageType, Time, Value);
    }
}
