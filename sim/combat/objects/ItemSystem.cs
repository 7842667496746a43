/*
 * Drives abilities and skill objects frame by frame and passes collisions on to the objects.
 * Abilities go first, so an object that they spawn can be updated in the same frame. Both trigger
 * signals end in Touch and differ only in the type that reaches ItemData.OnTrigger. The OnAdded
 * methods create the lists of a new component, so that later code can open them.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Updates the abilities of all units, then all skill objects.</summary>
public sealed class ItemSystem : GameSystem,
    ISignalOnTrigger2D, ISignalOnTriggerEnter2D,
    ISignalOnComponentAdded<ItemData>, ISignalOnComponentAdded<Abilities>
{
    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<Abilities>().SkipCulled()) frame.Get<Abilities>(entity).Update(frame, entity);
        foreach (var entity in frame.With<ItemData>().SkipCulled()) Update(frame, entity);
    }

    /// <summary>
    /// Init copies TeamID from the owner, so an object without CharacterData that owns itself keeps
    /// the team it has.
    /// </summary>
    static unsafe void Update(Frame frame, EntityRef entity)
    {
        ref var item = ref frame.Get<ItemData>(entity);
        // Objects of the map, such as those in the fountains, belong to themselves.
        if (!item.Initialized) item.Init(frame, entity, EntityRef.None, entity, EntityRef.None, false, 1);
        item.Update(frame, entity);

        // Looked up only after item.Update, which can destroy the entity.
        var growing = frame.Find<GrowCollider>(entity);
        var collider = frame.Find<PhysicsCollider2D>(entity);
        if (growing != null && collider != null) growing->Update(frame, ref *collider);
    }

    public void OnTrigger2D(Frame frame, in TriggerInfo2D info) => Touch(frame, info, CollisionType.Trigger);

    public void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info) => Touch(frame, info, CollisionType.TriggerEnter);

    static unsafe void Touch(Frame frame, in TriggerInfo2D info, CollisionType type)
    {
        var item = frame.Find<ItemData>(info.Entity);
        if (item != null) item->OnTrigger(frame, info.Entity, info.Other, type);
    }

    /// <summary>
    /// ItemData.Feedback opens MMFeedbackTargets without creating it, so the list must exist before
    /// SkillObject.SetUp runs.
    /// </summary>
    public void OnAdded(Frame frame, EntityRef entity, ref ItemData item)
    {
        item.Items = frame.NewList<EntityRef>();
        item.LoopApplyTargets = frame.NewList<EntityRef>();
        item.MMFeedback.MMFeedbackTargets = frame.NewList<EntityRef>();
        item.EjectionApplyEntity = frame.NewList<EntityRef>();
    }

    public void OnAdded(Frame frame, EntityRef entity, ref Abilities abilities)
    {
        abilities.ReleaseAbilityList = frame.NewList<ReleaseAbilityData>();
        abilities.TargetInView = frame.NewList<EntityRef>();
    }
}
