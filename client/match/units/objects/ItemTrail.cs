using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Leaves a trail of pieces behind a moving object. Each piece stays for a while.</summary>
public unsafe class ItemTrail : LookComponent
{
    const float LongPicture = .03f;

    /// <summary>
    /// Seconds before the first piece and between pieces. Each piece adds intervalPerAdd to the pause, which never gets
    /// shorter than minInterval.
    /// </summary>
    public float startInterval, interval, intervalPerAdd, minInterval;

    /// <summary>Seconds for which a piece stays. The misspelt name is used in data files.</summary>
    public float teailExistTime = .3f;

    /// <summary>Distance of new pieces behind the object, in ground units.</summary>
    public float offsetFactor;

    /// <summary>Name of a piece's drawing.</summary>
    public string trailPrototype = "";

    private protected readonly Queue<(PooledEntityView View, float Born)> trails = [];
    private protected float lived;
    float timed, pause;

    public override string Shows => trailPrototype;

    protected override void Begin()
    {
        trails.Clear();
        lived = 0;
        timed = startInterval;
        pause = interval;
        if (timed <= 0) InstantiateTrail(View.Ground);
    }

    protected override void OnUpdate(float time)
    {
        if (!View.IsAlive) return;
        lived += time;
        while (trails.TryPeek(out var oldest) && lived - oldest.Born >= teailExistTime) trails.Dequeue();
        UpdateData(time);
    }

    private protected virtual void UpdateData(float time)
    {
        if (timed <= 0) InstantiateTrail(View.Ground - Direction * offsetFactor);
        else timed -= time;
    }

    private protected Vector2 Direction => View.Direction == default ? default : Vector2.Normalize(View.Direction);

    private protected void InstantiateTrail(Vector2 at)
    {
        var piece = PooledEntityViewUpdater.Instance!.ShowEffect(trailPrototype, at, teailExistTime);
        piece.Height = View.Height;
        piece.Direction = View.Direction;
        piece.Climb = View.Climb;
        if (Item != null && piece.GetComponent<FogOfWarClient>() is { } fog) fog.teamID = Item->TeamID;
        trails.Enqueue((piece, lived));
        pause = Math.Max(minInterval, pause + intervalPerAdd);
        // At low frame rates, a short pause means one piece in every rendered frame.
        timed = App.FrameTime > LongPicture && pause < App.FrameTime / 2 ? 0 : pause;
    }
}

/// <summary>A trail that is pulled back to its start. The newest pieces disappear first.</summary>
public sealed unsafe class ItemTrailTakeBack : ItemTrail
{
    const float Speedup = 1.5f, Piece = .8f, Gap = .5f;

    public bool isApplyTakeBack = true;
    bool isExecuteOnlyOnce;

    protected override void Begin()
    {
        isExecuteOnlyOnce = false;
        base.Begin();
        if (Item == null || GameManager.GetEntityTransform(Item->Owner) is not { } owner) return;
        // If the object appears at a distance from its owner, the trail fills the gap.
        float distance = Vector2.Distance(View.Ground, owner.Ground);
        if (trails.Count * Piece + Gap >= distance) return;
        for (int i = 0; i < (int)(distance / Piece); i++)
            InstantiateTrail(View.Ground - Direction * (Piece * i + offsetFactor));
    }

    private protected override void UpdateData(float time)
    {
        if (Item == null) return;
        foreach (ref var behavior in View.Frame!.Open(Item->BehaviorData))
        {
            if (behavior.Field != BehaviorData.TRAIL) continue;
            ref readonly var trail = ref behavior.Trail;
            float left = trail.TakeBack.Time.ToFloat();
            if (!isExecuteOnlyOnce && (trail.IsApply || left < 0)) TakeBack(trail, time);
            if (left >= 0 && !isExecuteOnlyOnce) base.UpdateData(time);
            return;
        }
    }

    void TakeBack(in TrailBehavior trail, float time)
    {
        isExecuteOnlyOnce = true;
        float stop = trail.TakeBack.StopTime.ToFloat();
        foreach (var (piece, born) in trails)
        {
            float age = lived - born;
            float left = !trail.IsApply || isApplyTakeBack ? stop + age / Speedup - time
                : (trail.TakeBack.Timer.ToFloat() - age - stop) / Speedup;
            Hide(piece, left);
        }
        trails.Clear();
    }

    protected override void End()
    {
        foreach (var (piece, _) in trails) Hide(piece, 0);
        trails.Clear();
    }

    static void Hide(PooledEntityView piece, float after) =>
        piece.GetComponent<AutoSwitchAnimation>()!.loopTime = after;
}
