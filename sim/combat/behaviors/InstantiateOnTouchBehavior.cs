using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Spawns further objects when the object touches a unit.</summary>
public unsafe partial struct InstantiateOnTouchBehavior
{
    public void Init(FpVec2 direction) => Direction = direction;

    public void OnTrigger(Frame frame, EntityRef entity, ref ItemData item, EntityRef other, CollisionType type)
    {
        if (type != TouchType) return;
        bool hitsBuildings = (Conditions & BehaviorConditions.Building) != 0;
        if (other.IsNone && hitsBuildings)
        {
            IsApplyBuilding = IsApplyBuilding || ItemData.IsOnWall(frame, entity);
            if (IsApplyBuilding && !IsApply) SpawnAll(frame, entity, ref item, EntityRef.None);
            return;
        }

        var unit = frame.Find<CharacterData>(other);
        if (unit == null || item.IsLockedOnAnother(Conditions, other) || !item.AcceptsKind(Conditions, *unit)) return;
        bool isAdmitted = unit->Type is UnitType.Tower or UnitType.Base && hitsBuildings && !IsApply;
        if (!item.AcceptsSide(Conditions, *unit) && !isAdmitted) return;
        var homing = item.HomingTarget(frame);
        if (!homing.IsNone && homing != other) return;

        SpawnAll(frame, entity, ref item, other);
        if ((Conditions & BehaviorConditions.Destroy) != 0) item.Destroy(frame, entity);
    }

    void SpawnAll(Frame frame, EntityRef entity, ref ItemData item, EntityRef target)
    {
        IsApply = true;
        foreach (ref var order in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, target, order);
    }

    readonly void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        in ProjectileData data)
    {
        var order = item.CreateSpawnSettings(frame, entity, target, data.IsOwnerAsTarget);
        if (!frame.Exists(order.Target)) return;
        order.Direction = Direction;
        order.AscriptionAbilityLevel = item.AscriptionAbilityLevel;

        var unit = frame.Find<CharacterData>(order.Target);
        bool startsHere = !data.IsOwnerAsTarget && unit != null && unit->Type is UnitType.Tower or UnitType.Base;
        order.Position = frame.Get<Transform2D>(startsHere ? entity : order.Target).Position;

        var spawned = order.Spawn(frame, data.ProjectilePrototype);
        var created = frame.Find<ItemData>(spawned);
        if (created != null && data.NoAttackExtend) created->IsOrdinaryAttack = false;
    }
}
