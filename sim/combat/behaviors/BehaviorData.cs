/*
 * Forwards creation, tick and contact of an object to the one behaviour that Field selects. A kind
 * without a case in a switch does nothing at that moment: TANK and RANDOMINSTANTIATION act only in
 * Init, EJECTION only on contact. An object holds its behaviours as entries of one list, and some
 * of them change their neighbours there: TrailBehavior, for instance, sets the speed of
 * MOVEDIRECTION and the timeout of TIMEDDESTROY. A new kind needs a case in each switch whose
 * moment it uses.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Calls the methods of the behaviour that the union contains.
public partial struct BehaviorData
{
    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner,
        EntityRef sourceItemEntity, FpVec2 direction, FpVec2 skillPos)
    {
        switch (Field)
        {
            case FOLLOW: Follow.Init(frame, entity, ref item, target, owner, direction); break;
            case TIMEDDESTROY: TimedDestroy.Init(frame, ref item, target, direction); break;
            case MOVEDIRECTION:
                MoveDirection.Init(frame, entity, ref item, owner, sourceItemEntity, direction, skillPos);
                break;
            case APPLYONTOUCH: ApplyOnTouch.Init(frame); break;
            case APPLYWHENCLOSE: ApplyWhenClose.Init(target, owner); break;
            case INSTANTIATEONTOUCH: InstantiateOnTouch.Init(direction); break;
            case APPLYONTIME: ApplyOnTime.Init(frame, ref item); break;
            case CHAIN: Chain.Init(frame, entity, ref item, target, owner); break;
            case TRAIL: Trail.Init(frame, entity, ref item, target, owner, direction); break;
            case ROTATION: Rotation.Init(frame, entity); break;
            case DISTANCEINCREASESDAMAGE: DistanceIncreasesDamage.Init(ref item); break;
            // Writes Speed and Direction into the object's MOVEDIRECTION entry. MoveDirection.Init
            // sets Direction too, so the aim only lasts if that entry is initialised before this
            // one.
            case TANK: Tank.Init(frame, ref item, target, owner); break;
            case RANDOMINSTANTIATION: RandomInstantiation.Init(frame, entity, ref item, target, owner); break;
        }
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        switch (Field)
        {
            case FOLLOW: Follow.Update(frame, entity, ref item); break;
            case TIMEDDESTROY: TimedDestroy.Update(frame, entity, ref item); break;
            case MOVEDIRECTION: MoveDirection.Update(frame, entity); break;
            case APPLYWHENCLOSE: ApplyWhenClose.Update(frame, entity, ref item); break;
            case APPLYONTIME: ApplyOnTime.Update(frame, entity, ref item); break;
            // Needs no entity, because Chain.Init has stored it in Item. Init must therefore have
            // run first.
            case CHAIN: Chain.Update(frame, ref item); break;
            case TRAIL: Trail.Update(frame, entity, ref item); break;
            case ROTATION: Rotation.Update(frame, entity); break;
            case DISTANCEINCREASESDAMAGE: DistanceIncreasesDamage.Update(frame, ref item); break;
        }
    }

    /// <summary>
    /// If other is none, the two touch behaviours check for a wall, provided that their Conditions
    /// contain Building.
    /// </summary>
    public void OnTrigger(Frame frame, EntityRef entity, ref ItemData item, EntityRef other, CollisionType type)
    {
        switch (Field)
        {
            case APPLYONTOUCH: ApplyOnTouch.OnTrigger(frame, entity, ref item, other, type); break;
            case INSTANTIATEONTOUCH: InstantiateOnTouch.OnTrigger(frame, entity, ref item, other, type); break;
            case APPLYONTIME: ApplyOnTime.OnTrigger(frame, entity, ref item, other, type); break;
            case EJECTION: Ejection.OnTrigger(frame, ref item, other); break;
        }
    }
}
