/*
 * Starts a drift of the owner's ability that covers the distance to the skill object at MoveSpeed.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Makes the owner dash to the skill object.</summary>
public unsafe partial struct TriggerAbilityEffect
{
    public readonly void Apply(Frame frame, EntityRef owner, EntityRef itemEntity)
    {
        var ownerBody = frame.Find<Transform2D>(owner);
        var itemBody = frame.Find<Transform2D>(itemEntity);
        var abilities = frame.Find<Abilities>(owner);
        var ability = abilities == null ? null : abilities->GetAbility(frame, Type);
        if (ownerBody == null || itemBody == null || ability == null) return;

        var offset = itemBody->Position - ownerBody->Position;
        // The time follows from the distance: 6 units at speed 12 take 0.5. Drift, animation and
        // event share this value, so they end together.
        var time = Fp.SafeDiv(offset.Length, MoveSpeed);
        ability->Drift.Start(offset, time);
        ability->AnimationTime = time;
        frame.Events.AbilityTriggered(owner, Type, 0, time, 0, FpVec2.Zero);
    }
}
