using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Applies the effects to units that touch the object.</summary>
public unsafe partial struct ApplyOnTouchBehavior
{
    public void Init(Frame frame) => CreationTime = frame.Tick;

    public void OnTrigger(Frame frame, EntityRef entity, ref ItemData item, EntityRef other, CollisionType type)
    {
        if (type != TouchType) return;
        bool hitsBuildings = (Conditions & BehaviorConditions.Building) != 0;
        if (other.IsNone && hitsBuildings)
        {
            IsApplyBuilding = IsApplyBuilding || ItemData.IsOnWall(frame, entity);
            if (!IsApplyBuilding) return;
            // From now on the object deals no damage. Only its other effects act, such as a dash to the wall.
            item.SetDamage(frame, 0);
            item.Apply(frame, EntityRef.None, entity);
            StopTrail(frame, entity, ref item, switchesImage: true);
            return;
        }

        var unit = frame.Find<CharacterData>(other);
        if (unit == null || item.IsLockedOnAnother(Conditions, other) || item.IsReservedForOwner(Conditions, other)
            || !item.AffectsType(Conditions, *unit)) return;

        bool isBuilding = unit->Type is UnitType.Tower or UnitType.Base;
        if (!item.AffectsTeam(Conditions, *unit) && !(isBuilding && hitsBuildings)) return;
        if (isBuilding && hitsBuildings) item.SetDamage(frame, 0);

        // An object that flies to an enemy doesn't hit others on its way.
        if ((Conditions & BehaviorConditions.EnemyTeam) != 0 && unit->TeamID != item.TeamID)
        {
            var homingTarget = item.FindHomingTarget(frame);
            if (!homingTarget.IsNone && homingTarget != item.Owner && homingTarget != other) return;
        }
        if ((Conditions & BehaviorConditions.SingleTarget) != 0 && item.Target.IsNone) item.Target = other;

        item.Apply(frame, other, entity);
        if (frame.Global.Status == GamePlayStatus.Finished) return;     // the palace was destroyed

        var abilities = frame.Find<Abilities>(other);
        bool isCaught = abilities != null && !abilities->IsMagicExemptionControl(frame);
        StopTrail(frame, entity, ref item, switchesImage: isCaught);
        if ((Conditions & BehaviorConditions.Destroy) != 0) item.Destroy(frame, entity);
    }

    /// <summary>Stops a retractable trail where it has hit something.</summary>
    static void StopTrail(Frame frame, EntityRef entity, ref ItemData item, bool switchesImage)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field != BehaviorData.TRAIL || !behavior.Trail.TakeBack.IsEnabled) continue;
            behavior.Trail.Stop(frame);
            if (switchesImage) frame.Events.SwitchImage(entity);
        }
    }
}
