/*
 * Reacts to contacts by spawning one object per entry of ProjectileDatas. OnTrigger separates
 * walls from units and filters the units by target, type and team, then SpawnAll creates the
 * objects. IsApply records that a spawn has happened: it limits walls to one spawn and ends the
 * exception for buildings, but doesn't stop later contacts with units of an affected team.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Spawns further objects when the object touches a unit or a wall.</summary>
public unsafe partial struct InstantiateOnTouchBehavior
{
    public void Init(FpVec2 direction) => Direction = direction;

    public void OnTrigger(Frame frame, EntityRef entity, ref ItemData item, EntityRef other, CollisionType type)
    {
        if (type != TouchType) return;
        bool hitsBuildings = (Conditions & BehaviorConditions.Building) != 0;
        if (other.IsNone && hitsBuildings)
        {
            // Stays true once a wall was found, so later contacts skip the physics query.
            IsApplyBuilding = IsApplyBuilding || ItemData.IsOnWall(frame, entity);
            if (IsApplyBuilding && !IsApply) SpawnAll(frame, entity, ref item, EntityRef.None);
            return;
        }

        var unit = frame.Find<CharacterData>(other);
        if (unit == null || item.IsLockedOnAnother(Conditions, other) || !item.AffectsType(Conditions, *unit)) return;
        // The first building counts whatever its team, as long as nothing has been spawned yet.
        bool isFirstBuilding = unit->Type is UnitType.Tower or UnitType.Base && hitsBuildings && !IsApply;
        // Once TrailBehavior has reduced Conditions to Destroy, no unit passes this check, and
        // nothing more is spawned.
        if (!item.AffectsTeam(Conditions, *unit) && !isFirstBuilding) return;
        // An object that follows a unit spawns nothing at the others that it meets on its way.
        var homingTarget = item.FindHomingTarget(frame);
        if (!homingTarget.IsNone && homingTarget != other) return;

        SpawnAll(frame, entity, ref item, other);
        if ((Conditions & BehaviorConditions.Destroy) != 0) item.Destroy(frame, entity);
    }

    void SpawnAll(Frame frame, EntityRef entity, ref ItemData item, EntityRef target)
    {
        IsApply = true;
        foreach (ref var data in frame.Open(ProjectileDatas))
            TryInstantiateProjectile(frame, entity, ref item, target, data);
    }

    /// <summary>Spawns an object because of a contact.</summary>
    readonly void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target,
        in ProjectileData data)
    {
        var skillObject = item.CreateSpawnSettings(frame, entity, target, data.IsOwnerAsTarget);
        // Position is read from the target below, so an entry whose target is gone is skipped.
        if (!frame.Exists(skillObject.Target)) return;
        skillObject.Direction = Direction;
        skillObject.AscriptionAbilityLevel = item.AscriptionAbilityLevel;

        var unit = frame.Find<CharacterData>(skillObject.Target);
        // For a building, the new object starts where the contact happened and not at the
        // building's centre.
        bool startsAtObject = !data.IsOwnerAsTarget && unit != null && unit->Type is UnitType.Tower or UnitType.Base;
        skillObject.Position = frame.Get<Transform2D>(startsAtObject ? entity : skillObject.Target).Position;

        var spawned = skillObject.Spawn(frame, data.ProjectilePrototype);
        var spawnedItem = frame.Find<ItemData>(spawned);
        // Clears the flag only on the new object. FollowBehavior, for one, reads it to decide
        // whether a vanished hero is lost as a target.
        if (spawnedItem != null && data.NoAttackExtend) spawnedItem->IsOrdinaryAttack = false;
    }
}
