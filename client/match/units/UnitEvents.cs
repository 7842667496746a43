using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Passes the events of the match to the components of the entity's view, so that views needn't subscribe themselves.
/// Creates the view first if the entity has only appeared in this tick.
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

    internal void Route<TPart, TEvent>(Func<TEvent, EntityRef> getEntity, Action<TPart, TEvent> handle)
        where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            if (Views.Show(getEntity(e))?.GetComponent<TPart>() is { } component) handle(component, e);
        });

    internal void RouteToAll<TPart, TEvent>(Action<TPart, TEvent> handle)
        where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            for (int i = 0; i < Views.Count; i++)
                if (Views[i].GetComponent<TPart>() is { } component) handle(component, e);
        });
}
