using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Shows another effect in the place where the object ends.</summary>
[PartnerApi]
public sealed class EffectOnDestroy : LookComponent
{
    /// <summary>Name of the other effect's drawing.</summary>
    public string effect = "";

    public override string ExtraDrawing => effect;

    protected override void End()
    {
        if (View.LookAlpha > 0) PooledEntityViewUpdater.Instance!.ShowEffect(effect, View.Ground, 0);
    }
}

/// <summary>Hides an object after some seconds, even if it exists longer.</summary>
public sealed class Destroy : LookComponent
{
    /// <summary>Seconds until the object is hidden.</summary>
    public float Timeout = 2;

    float secondsLeft;

    protected override void Begin() => secondsLeft = Timeout;

    protected override void OnUpdate(float time)
    {
        secondsLeft -= time;
        if (secondsLeft <= 0) View.ClipPlayer!.Alpha = 0;
    }
}

/// <summary>Shows the shield that its object grants, until the shield breaks.</summary>
public sealed unsafe class BreaksWithShield : LookComponent
{
    const float FadeTime = .15f;

    bool hadShield;

    /// <summary>
    /// After a jump in time, assumes that there was a shield, which may have broken in the skipped ticks.
    /// </summary>
    protected override void Begin() => hadShield = EntityViews.Instance!.HasJumped;

    protected override void OnUpdate(float time)
    {
        if (Item == null || !GrantsShield) return;
        if (View.Carrier is not { } unit || !unit.Has<CharacterData>()) return;
        bool hasShield = unit.Get<CharacterData>().BaseStats.Shield.Value > 0;
        hadShield |= hasShield;
        // If the view appeared just before the shield was granted, it has begun to fade.
        if (hasShield && View.ClipPlayer!.Alpha > 0) View.ClipPlayer.Alpha = 1;
        else if (hadShield && !hasShield) View.ClipPlayer!.Alpha = Math.Max(0, View.ClipPlayer.Alpha - time / FadeTime);
    }

    bool GrantsShield
    {
        get
        {
            foreach (ref var effect in View.Frame!.Open(Item->Active))
                if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Shield) return true;
            return false;
        }
    }
}
