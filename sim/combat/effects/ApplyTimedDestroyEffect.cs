using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Ends the skill object of an ability early, and triggers everything that happens at its end.</summary>
public unsafe partial struct ApplyTimedDestroyEffect
{
    public readonly void Apply(Frame frame, EntityRef target)
    {
        var abilities = frame.Find<Abilities>(target);
        var ability = abilities == null ? null : abilities->GetAbility(frame, Type);
        var item = ability == null ? null : frame.Find<ItemData>(ability->CurrentProjectile);
        if (item != null) item->SetLifetime(frame, frame.DeltaTime);
    }
}
