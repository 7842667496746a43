namespace Velmora.Client.Match;

/// <summary>Where an object stays: above the upper or below the lower edge of its target's health bar.</summary>
public enum HeightPosition { HealthBarUpper, HealthBarLower }

/// <summary>Keeps an object just above or below its target's bar.</summary>
[PartnerApi]
public sealed unsafe class ItemHeight : LookComponent
{
    const float OffsetAboveBar = .5f, OffsetBelowBar = -.4f;

    public HeightPosition heightPosition;

    EntityView? target;

    protected override void Begin()
    {
        target = Item == null ? null : GameManager.GetEntityTransform(Item->Target);
        Follow();
    }

    protected override void End() => target = null;
    protected override void OnUpdate(float time) => Follow();

    void Follow()
    {
        if (target is not { IsDestroyed: false }) return;
        float distance = heightPosition == HeightPosition.HealthBarUpper ? OffsetAboveBar : OffsetBelowBar;
        View.Height = target.Height + target.BarTop / View.World.Unit + distance;
    }
}
