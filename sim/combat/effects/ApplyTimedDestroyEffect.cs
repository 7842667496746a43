using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Lets the skill object of an ability end early, with all that its end brings.</summary>
public unsafe partial struct ApplyTimedDestroyEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var abilities = frame.Find<Abilities>(target);
        var ability = abilities == null ? null : abilities->GetAbility(frame, Type);
        var item = ability == null ? null : frame.Find<ItemData>(ability->CurrentProjectile);
        if (item != null) item->SetLife(frame, frame.DeltaTime);
    }
}
