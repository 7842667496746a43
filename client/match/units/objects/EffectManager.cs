using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>What a skill object belongs to: on whom it hangs, how large it is, and that it is as hidden as its owner.</summary>
public sealed unsafe class EffectManager : Component
{
    FogOfWarClient? fowClient;

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate()
    {
        fowClient = View.Component<FogOfWarClient>();
        View.Bound += Bind;
        View.Gone += () =>
        {
            if (IsBall && View.Carrier != null) View.Carrier.IsInside = false;
        };
    }

    void Bind()
    {
        View.Kind = PooledEntityView.KindOf(View.Player!.Look);
        View.SetSize();
        View.Stretch = Vector2.One;
        (View.Height, View.Climb, View.Turn, View.HasShadow) = (0, 0, 0, true);
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null) return;
        View.Carrier = CarrierOf(frame, *item);
        if (item->FireDirection != FpVec2.Zero) View.Way = new(item->FireDirection.X.ToFloat(), item->FireDirection.Y.ToFloat());
        View.FollowCarrier();
        if (IsBall && View.Carrier != null) View.Carrier.IsInside = true;
        Hide(frame, *item);                                     // its first picture would betray him
    }

    /// <summary>The hero himself is the ball.</summary>
    bool IsBall => View.Prototype?.Note("Look") == "furball";

    /// <summary>Whatever snaps to a unit hangs on it.</summary>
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
