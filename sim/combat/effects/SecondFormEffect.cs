using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Switches its owner into the second form, or back.</summary>
public unsafe partial struct SecondFormEffect
{
    public readonly void Apply(Frame frame, EntityRef owner)
    {
        var unit = frame.Find<CharacterData>(owner);
        if (unit != null) unit->IsSecondForm = IsSecondForm;
    }
}
