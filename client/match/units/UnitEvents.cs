using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Passes the match's events to the components of the entity's view. Each event is handled once, not by every
/// view. Entities that were created in this tick get their view first.
/// </summary>
public sealed class UnitEvents : Component
{
    EntityViews Views => EntityViews.Instance!;
    EventDelivery Events => MatchSimulation.Session!.Events;

    protected override void OnCreate()
    {
        AnimationSystem.Hear(this);
        CharacterUIMain.Hear(this);
        StateEffects.Hear(this);
        Wince.Hear(this);
        ItemRotation.Hear(this);
        ItemBezierCurve.Hear(this);
        Jump.Hear(this);
        FadeOut.Hear(this);
        ProjectileSize.Hear(this);
        ItemSwitchImage.Hear(this);
        ItemPlayMMFeedback.Hear(this);
        CharacterSound.Hear(this);
        PlayCommonSfx.Hear(this);
        HitSounds.Hear(this);
        ItemPlaySfx.Hear(this);
        GoldEffect.Hear(this);
        RangeWarningUI.Hear(this);
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    internal void To<TPart, TEvent>(Func<TEvent, EntityRef> whose, Action<TPart, TEvent> tell) where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            if (Views.Show(whose(e))?.Component<TPart>() is { } part) tell(part, e);
        });

    internal void ToAll<TPart, TEvent>(Action<TPart, TEvent> tell) where TPart : Component where TEvent : unmanaged, IFrameEvent =>
        Events.Subscribe<TEvent>(this, e =>
        {
            for (int i = 0; i < Views.Count; i++)
                if (Views[i].Component<TPart>() is { } part) tell(part, e);
        });
}
