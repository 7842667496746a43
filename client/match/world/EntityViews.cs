using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps one view for each entity that has a look, and moves them smoothly: each picture shows them between the last two
/// ticks, as far on as the next tick has come.
/// </summary>
public abstract class EntityViews : Component
{
    /// <summary>Nothing moves so far in a tick: it was put there. Squared.</summary>
    const float Jump = 9;

    /// <summary>Nobody has seen what happened when more ticks than these have passed from one picture to the next.</summary>
    const int Missed = 60;

    readonly Dictionary<EntityRef, Shown> views = [];
    readonly List<Shown> all = [];
    readonly Stack<Shown> spare = [];
    int tick = -1, passed;
    EntityRef eyes;

    static readonly Living<EntityViews> own = new();
    public static EntityViews? Instance { get => own.Value; private set => own.Value = value; }

    sealed class Shown
    {
        public EntityView View = null!;
        public Vector2 Before, Now, Step, Error;
        public bool IsSeen, IsReal;
        public int Since;
    }

    /// <summary>
    /// The match has gone on to another time, or the player has turned to another hero: what is different now is so, but nobody sees it
    /// change.
    /// </summary>
    public bool HasJumped { get; private set; }

    /// <summary>
    /// A view has come, or its entity has gone. Whoever keeps a view for a while sets <see cref="EntityView.IsKept"/> and destroys it
    /// itself.
    /// </summary>
    public event Action<EntityView>? Bound, Destroyed;

    public EntityView? Find(EntityRef entity) => views.TryGetValue(entity, out var shown) ? shown.View : null;

    /// <summary>The view of an entity that may have come into being in this very tick.</summary>
    public EntityView? Show(EntityRef entity)
    {
        if (views.TryGetValue(entity, out var shown)) return shown.View;
        return MatchSimulation.Predicted is { } frame && frame.Has<View>(entity) && frame.Has<Transform2D>(entity) ? Add(frame, entity)?.View : null;
    }

    protected override void OnCreate()
    {
        Instance = this;
        MatchSimulation.Session!.TickClosed += Confirm;
    }

    protected override void OnDestroy()
    {
        if (MatchSimulation.Session is { } session) session.TickClosed -= Confirm;
    }

    /// <summary>What was guessed has come.</summary>
    void Confirm(Frame frame)
    {
        foreach (var shown in all)
            if (!shown.IsReal) shown.IsReal = IsIn(frame, shown.View);
    }

    bool IsIn(Frame frame, EntityView view) => frame.Exists(view.Entity) && frame.Has<View>(view.Entity) && IsTrue(frame, view);

    /// <summary>Some objects come and go within the ticks that are guessed: they are believed. No unit is so short-lived.</summary>
    static bool NeverWas(Shown shown) => !shown.IsReal && (shown.View is CharacterEntityView || MatchSimulation.Verified!.Tick >= shown.Since);

    /// <summary>Whether a view still shows its entity. A tick that was guessed wrongly may have had another one in its place.</summary>
    protected abstract bool IsTrue(Frame frame, EntityView view);

    /// <summary>Null for what is never seen.</summary>
    protected abstract EntityView? CreateEntityViewInstance(Frame frame, EntityRef entity, EntityPrototype prototype);

    protected abstract void DestroyEntityView(EntityView view);

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        passed = frame.Tick - tick;
        tick = frame.Tick;
        var hero = GameManager.GetLocalPlayer();
        HasJumped = MatchSimulation.Session!.IsHurrying || passed is < 0 or > Missed || hero != eyes;
        eyes = hero;
        foreach (var shown in all) shown.IsSeen = false;
        // What hangs on a unit looks for its view.
        foreach (var unit in frame.With<View, Transform2D, CharacterData>())
            if (!views.ContainsKey(unit)) Add(frame, unit);
        foreach (var entity in frame.With<View, Transform2D>()) Update(frame, entity);
        for (int i = all.Count - 1; i >= 0; i--)
            if (!all[i].IsSeen) Remove(all[i], i);
    }

    Shown? Add(Frame frame, EntityRef entity)
    {
        var prototype = frame.Assets.Find(frame.Get<View>(entity).Prototype);
        if (prototype == null || CreateEntityViewInstance(frame, entity, prototype) is not { } view) return null;
        var shown = spare.Count > 0 ? spare.Pop() : new();
        shown.View = view;
        (shown.Before, shown.Now) = (PlaceOf(frame, entity), PlaceOf(frame, entity));
        (shown.Step, shown.Error) = (default, default);
        (shown.Since, shown.IsReal) = (frame.Tick, IsIn(MatchSimulation.Verified!, view));
        views[entity] = shown;
        all.Add(shown);
        view.Ground = shown.Now;
        view.OnBound();
        Bound?.Invoke(view);
        return shown;
    }

    static Vector2 PlaceOf(Frame frame, EntityRef entity)
    {
        var at = frame.Get<Transform2D>(entity).Position;
        return new(at.X.ToFloat(), at.Y.ToFloat());
    }

    void Update(Frame frame, EntityRef entity)
    {
        if (views.TryGetValue(entity, out var shown) && passed != 0 && !IsTrue(frame, shown.View))
        {
            Remove(shown, all.IndexOf(shown));
            shown = null;
        }
        shown ??= Add(frame, entity);
        if (shown == null) return;
        shown.IsSeen = true;
        var place = PlaceOf(frame, entity);
        if (passed != 0)
        {
            Correct(shown, place);
            (shown.Before, shown.Now) = (shown.Now, place);
            shown.Step = passed > 0 && Vector2.DistanceSquared(place, shown.Before) < Jump ? (place - shown.Before) / passed : default;
        }
        shown.Error *= .85f;
        // Where it stood a tick ago, and from there on.
        float way = (float)(MatchSimulation.Session?.TickFraction ?? 1);
        shown.View.ApplyTransform(new(shown.Now - shown.Step * (1 - way), place, shown.Error));
        shown.View.Follow();
    }

    /// <summary>A tick that was guessed wrongly moves somebody aside: the view goes there step by step.</summary>
    void Correct(Shown shown, Vector2 place)
    {
        if (MatchSimulation.Session is not { } session || session.Predicted == session.Verified) return;
        var aside = shown.Now + shown.Step * passed - place;
        if (aside.LengthSquared() is > .01f and < 4) shown.Error += aside;
    }

    void Remove(Shown shown, int index)
    {
        var view = shown.View;
        views.Remove(view.Entity);
        all[index] = all[^1];
        all.RemoveAt(all.Count - 1);
        spare.Push(shown);
        Destroyed?.Invoke(view);
        if (NeverWas(shown)) view.Vanish();
        else
        {
            view.OnGone();
            DestroyEntityView(view);
        }
        view.Entity = EntityRef.None;                          // the next one in its place has a view of its own
    }

    public int Count => all.Count;
    public EntityView this[int index] => all[index].View;
}
