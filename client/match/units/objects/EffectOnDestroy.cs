using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Leaves another effect where its object has ended.</summary>
[ForPartners]
public sealed class EffectOnDestroy : LookComponent
{
    /// <summary>The look of what is left.</summary>
    public string effect = "";

    public override string Shows => effect;

    protected override void End()
    {
        if (View.LookAlpha > 0) PooledEntityViewUpdater.Instance!.ShowEffect(effect, View.Ground, 0);
    }
}

/// <summary>Is seen for a while only, however long its object lives.</summary>
public sealed class Destroy : LookComponent
{
    public float Timeout = 2;

    float left;

    protected override void Begin() => left = Timeout;

    protected override void OnUpdate(float time)
    {
        if ((left -= time) <= 0) View.Player!.Alpha = 0;
    }
}

/// <summary>Stands for the shield that its object lends, and is gone when that is broken.</summary>
public sealed unsafe class BreaksWithShield : LookComponent
{
    const float Time = .15f;

    bool isUp;

    /// <summary>Who comes when it has been there for a while may find it broken.</summary>
    protected override void Begin() => isUp = EntityViews.Instance!.HasJumped;

    protected override void OnUpdate(float time)
    {
        if (Item == null || !IsLent || View.Carrier is not { } unit || !unit.Has<CharacterData>()) return;
        bool stands = unit.Get<CharacterData>().BaseStats.Shield.Value > 0;
        isUp |= stands;
        // Whoever came in the moment in which it was lent saw it begin to go.
        if (stands && View.Player!.Alpha > 0) View.Player.Alpha = 1;
        else if (isUp && !stands) View.Player!.Alpha = Math.Max(0, View.Player.Alpha - time / Time);
    }

    bool IsLent
    {
        get
        {
            foreach (ref var effect in View.Frame!.Open(Item->Active))
                if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Shield) return true;
            return false;
        }
    }
}
