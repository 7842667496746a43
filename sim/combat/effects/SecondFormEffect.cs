using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Switches the owner to its second form or back.</summary>
public unsafe partial struct SecondFormEffect
{
    public readonly void Apply(Frame frame, EntityRef owner)
    {
        var unit = frame.Find<CharacterData>(owner);
        if (unit != null) unit->IsSecondForm = IsSecondForm;
    }
}
