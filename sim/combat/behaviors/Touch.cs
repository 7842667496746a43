using Velmora.Engine;

namespace Velmora.Sim;

// Checks of contacts, for several behaviours. "other" is the unit that the object touches.
public unsafe partial struct ItemData
{
    /// <summary>Distance within which the object touches a wall.</summary>
    internal static readonly Fp WallRadius = Fp.FromRaw(21845);   // 1 / 3

    /// <summary>
    /// Whether the object only affects its target, and the touched unit is another one. The object then passes through
    /// that unit.
    /// </summary>
    public readonly bool IsLockedOnAnother(BehaviorConditions conditions, EntityRef other) =>
        (conditions & (BehaviorConditions.Destroy | BehaviorConditions.SingleTarget)) != 0 && !Target.IsNone
            && Target != other;

    /// <summary>Whether the object only affects its owner, and the touched unit is another one.</summary>
    public readonly bool IsReservedForOwner(BehaviorConditions conditions, EntityRef other) =>
        (conditions & BehaviorConditions.InitOwnerAsTarget) != 0 && other != Owner;

    /// <summary>Whether the object affects the touched unit's type.</summary>
    public readonly bool AffectsType(BehaviorConditions conditions, in CharacterData other) =>
        other.Type == UnitType.Minion ? (conditions & BehaviorConditions.IgnoreMinion) == 0 : CanReach(other.Type);

    /// <summary>Whether the object affects the touched unit's team.</summary>
    public readonly bool AffectsTeam(BehaviorConditions conditions, in CharacterData other) =>
        (conditions & (other.TeamID == TeamID ? BehaviorConditions.SameTeam : BehaviorConditions.EnemyTeam)) != 0;

    /// <summary>Returns the unit that the object homes in on, or none.</summary>
    public readonly EntityRef FindHomingTarget(Frame frame)
    {
        foreach (ref var behavior in frame.Open(BehaviorData))
            if (behavior.Field == Sim.BehaviorData.FOLLOW) return behavior.Follow.Target;
        return EntityRef.None;
    }

    /// <summary>Whether the object touches a wall.</summary>
    public static bool IsOnWall(Frame frame, EntityRef entity)
    {
        var place = frame.Get<Transform2D>(entity).Position;
        var hits = frame.Physics.OverlapCircle(place, WallRadius, -1, QueryKinds.All | QueryKinds.Triggers);
        foreach (ref readonly var hit in hits)
            if (!frame.Exists(hit.Entity)) return true;
        return false;
    }
}
