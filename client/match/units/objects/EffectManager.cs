using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Ties a skill object to its units: the one that carries it, and the owner, with which it is hidden.
/// </summary>
public sealed unsafe class EffectManager : Component
{
    FogOfWarClient? fowClient;

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate()
    {
        fowClient = View.GetComponent<FogOfWarClient>();
        View.Bound += Bind;
        View.Unbound += () =>
        {
            if (IsBall && View.Carrier != null) View.Carrier.IsInside = false;
        };
    }

    void Bind()
    {
        View.Kind = PooledEntityView.KindOf(View.ClipPlayer!.Puppet);
        View.SetSize();
        View.Stretch = Vector2.One;
        View.Height = 0;
        View.Climb = 0;
        View.Rotation = 0;
        View.HasShadow = true;
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null) return;
        View.Carrier = CarrierOf(frame, *item);
        if (item->FireDirection != FpVec2.Zero)
            View.Direction = new(item->FireDirection.X.ToFloat(), item->FireDirection.Y.ToFloat());
        View.FollowCarrier();
        if (IsBall && View.Carrier != null) View.Carrier.IsInside = true;
        Hide(frame, *item);                                     // now, or its first frame would betray the owner
    }

    /// <summary>Whether the hero has turned into a ball, and this object is drawn instead.</summary>
    bool IsBall => View.Prototype?.GetNote("Look") == "furball";

    /// <summary>Returns the unit that carries the object, or null.</summary>
    static EntityView? CarrierOf(Frame frame, in ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
            if (behavior.Field == BehaviorData.FOLLOW && (behavior.Follow.Conditions & BehaviorConditions.Snap) != 0)
                return GameManager.GetEntityTransform(behavior.Follow.Target);
            else if (behavior.Field == BehaviorData.CHAIN) return GameManager.GetEntityTransform(behavior.Chain.Target);
        return null;
    }

    protected override void OnUpdate(float time)
    {
        View.FollowCarrier();
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null) return;
        Hide(frame, *item);
    }

    void Hide(Frame frame, in ItemData item)
    {
        var owner = frame.Find<CharacterData>(item.Owner);
        if (owner == null || fowClient == null) return;
        fowClient.teamID = owner->TeamID;
        fowClient.invisible = owner->Invisible.IsInvisible;
    }
}
