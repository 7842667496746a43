using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Passes each event of an entity to the components of the entity's view, so that views needn't subscribe themselves.
/// If the entity has appeared in this tick, its view is created first.
/// </summary>
public sealed class UnitEvents : Component
{
    EntityViews Views => EntityViews.Instance!;
    EventDelivery Events => MatchSimulation.Session!.Events;

    protected override void OnCreate()
    {
        AnimationSystem.Subscribe(this);
        CharacterUIMain.Subscribe(this);
        StateEffects.Subscribe(this);
        HitReaction.Subscribe(this);
        ItemRotation.Subscribe(this);
        ItemBezierCurve.Subscribe(this);
        Jump.Subscribe(this);
        FadeOut.Subscribe(this);
        ProjectileSize.Subscribe(this);
        ItemSwitchImage.Subscribe(this);
        ItemPlayMMFeedback.Subscribe(this);
        CharacterSound.Subscribe(this);
        PlayCommonSfx.Subscribe(this);
        HitSounds.Subscribe(this);
        ItemPlaySfx.Subscribe(this);
        GoldEffect.Subscribe(this);
        RangeWarningUI.Subscribe(this);
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    /// <summary>Passes events of a type to one component of the view of the entity that getEntity returns.</summary>
    internal void Route<TPart, TEvent>(Func<TEvent, EntityRef> getEntity, Action<TPart, TEvent> handle)
        where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            if (Views.Show(getEntity(e))?.GetComponent<TPart>() is { } component) handle(component, e);
        });

    /// <summary>Passes events of a type to this component of all views.</summary>
    internal void RouteToAll<TPart, TEvent>(Action<TPart, TEvent> handle)
        where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            for (int i = 0; i < Views.Count; i++)
                if (Views[i].GetComponent<TPart>() is { } component) handle(component, e);
        });
}
