namespace Velmora.Client.Match;

/// <summary>Leaves another effect where its object has ended.</summary>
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
