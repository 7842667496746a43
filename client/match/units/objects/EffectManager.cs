using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Attaches a skill object to the unit that carries it. The object is hidden while the unit that created it is hidden.
/// </summary>
public sealed unsafe class EffectManager : Component
{
    FogOfWarClient? fowClient;                          // the object's fog-of-war component

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate()
    {
        fowClient = View.GetComponent<FogOfWarClient>();
        View.Bound += Bind;
        View.Unbound += () =>
        {
            if (IsBall && View.Carrier != null) View.Carrier.IsReplacedByEffect = false;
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
        if (View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item == null) return;
        View.Carrier = CarrierOf(frame, *item);
        if (item->FireDirection != FpVec2.Zero)
            View.Direction = new(item->FireDirection.X.ToFloat(), item->FireDirection.Y.ToFloat());
        View.FollowCarrier();
        if (IsBall && View.Carrier != null) View.Carrier.IsReplacedByEffect = true;
        ApplyOwnersVisibility(frame, *item);            // at once, so that the object reveals no hidden owner
    }

    /// <summary>Whether the hero has turned into a ball, and this object is drawn instead.</summary>
    bool IsBall => View.Prototype?.GetNote("Look") == "furball";

    /// <summary>Returns the unit that carries the object, or null.</summary>
    static EntityView? CarrierOf(Frame frame, in ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field == BehaviorData.FOLLOW && (behavior.Follow.Conditions & BehaviorConditions.Snap) != 0)
                return GameManager.GetEntityTransform(behavior.Follow.Target);
            if (behavior.Field == BehaviorData.CHAIN) return GameManager.GetEntityTransform(behavior.Chain.Target);
        }
        return null;
    }

    protected override void OnUpdate(float time)
    {
        View.FollowCarrier();
        if (View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item != null) ApplyOwnersVisibility(frame, *item);
    }

    /// <summary>Copies the owner's team and invisibility, so that the object is as visible as its owner.</summary>
    void ApplyOwnersVisibility(Frame frame, in ItemData item)
    {
        var owner = frame.Find<CharacterData>(item.Owner);
        if (owner == null || fowClient == null) return;
        fowClient.teamID = owner->TeamID;
        fowClient.invisible = owner->Invisible.IsInvisible;
    }
}
