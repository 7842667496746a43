using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Leaves a trail of pieces behind a moving object. Each piece stays for a while.</summary>
public unsafe class ItemTrail : LookComponent
{
    const float LongFrameTime = .03f;

    /// <summary>
    /// Seconds before the first piece, and seconds between two pieces. Each piece adds intervalPerAdd to the pause,
    /// which is at least minInterval.
    /// </summary>
    public float startInterval, interval, intervalPerAdd, minInterval;

    /// <summary>Seconds for which a piece stays. The misspelt name is used in data files.</summary>
    public float teailExistTime = .3f;

    /// <summary>Distance of new pieces behind the object, in ground units.</summary>
    public float offsetFactor;

    /// <summary>Name of a piece's drawing.</summary>
    public string trailPrototype = "";

    /// <summary>The pieces, and the age that the object had when each appeared.</summary>
    private protected readonly Queue<(PooledEntityView View, float CreationTime)> trails = [];
    private protected float secondsAlive;
    float timed;                                        // seconds until the next piece
    float pause;                                        // seconds between that piece and the one after it

    public override string ExtraDrawing => trailPrototype;

    protected override void Begin()
    {
        trails.Clear();
        secondsAlive = 0;
        timed = startInterval;
        pause = interval;
        if (timed <= 0) InstantiateTrail(View.Ground);
    }

    protected override void OnUpdate(float time)
    {
        if (!View.IsAlive) return;
        secondsAlive += time;
        while (trails.TryPeek(out var oldest) && secondsAlive - oldest.CreationTime >= teailExistTime) trails.Dequeue();
        UpdateData(time);
    }

    private protected virtual void UpdateData(float time)
    {
        if (timed <= 0) InstantiateTrail(View.Ground - Direction * offsetFactor);
        else timed -= time;
    }

    private protected Vector2 Direction => View.Direction == default ? default : Vector2.Normalize(View.Direction);

    private protected void InstantiateTrail(Vector2 position)
    {
        var piece = PooledEntityViewUpdater.Instance!.ShowEffect(trailPrototype, position, teailExistTime);
        piece.Height = View.Height;
        piece.Direction = View.Direction;
        piece.Climb = View.Climb;
        if (Item != null && piece.GetComponent<FogOfWarClient>() is { } fog) fog.teamID = Item->TeamID;
        trails.Enqueue((piece, secondsAlive));
        pause = Math.Max(minInterval, pause + intervalPerAdd);
        // At low frame rates, a short pause means one piece in every rendered frame.
        timed = App.FrameTime > LongFrameTime && pause < App.FrameTime / 2 ? 0 : pause;
    }
}

/// <summary>A trail that is pulled back to its start. The newest pieces disappear first.</summary>
public sealed unsafe class ItemTrailTakeBack : ItemTrail
{
    const float Speedup = 1.5f, PieceLength = .8f, Gap = .5f;

    /// <summary>Whether a trail that has hit a unit is pulled back like any other trail.</summary>
    public bool isApplyTakeBack = true;
    bool isExecuteOnlyOnce;                             // whether the trail has begun to be pulled back

    protected override void Begin()
    {
        isExecuteOnlyOnce = false;
        base.Begin();
        if (Item == null || GameManager.GetEntityTransform(Item->Owner) is not { } owner) return;
        // If the object appears at a distance from its owner, the trail fills the gap.
        float distance = Vector2.Distance(View.Ground, owner.Ground);
        if (trails.Count * PieceLength + Gap >= distance) return;
        for (int i = 0; i < (int)(distance / PieceLength); i++)
            InstantiateTrail(View.Ground - Direction * (PieceLength * i + offsetFactor));
    }

    private protected override void UpdateData(float time)
    {
        if (Item == null) return;
        foreach (ref var behavior in View.Frame!.Open(Item->BehaviorData))
        {
            if (behavior.Field != BehaviorData.TRAIL) continue;
            ref readonly var trail = ref behavior.Trail;
            float secondsLeft = trail.TakeBack.Time.ToFloat();
            if (!isExecuteOnlyOnce && (trail.IsApply || secondsLeft < 0)) TakeBack(trail, time);
            if (secondsLeft >= 0 && !isExecuteOnlyOnce) base.UpdateData(time);
            return;
        }
    }

    void TakeBack(in TrailBehavior trail, float time)
    {
        isExecuteOnlyOnce = true;
        float stopTime = trail.TakeBack.StopTime.ToFloat();
        foreach (var (piece, creationTime) in trails)
        {
            float age = secondsAlive - creationTime;
            // If the trail is pulled back, its newest pieces disappear first, otherwise its oldest.
            bool isPulledBack = !trail.IsApply || isApplyTakeBack;
            float secondsLeft = isPulledBack ? stopTime + age / Speedup - time
                : (trail.TakeBack.Timer.ToFloat() - age - stopTime) / Speedup;
            Hide(piece, secondsLeft);
        }
        trails.Clear();
    }

    protected override void End()
    {
        foreach (var (piece, _) in trails) Hide(piece, 0);
        trails.Clear();
    }

    static void Hide(PooledEntityView piece, float seconds) =>
        piece.GetComponent<AutoSwitchAnimation>()!.loopTime = seconds;
}
