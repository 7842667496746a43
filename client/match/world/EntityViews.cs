using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Keeps a view for each entity that has a drawing, and moves it smoothly from tick to tick.</summary>
public abstract class EntityViews : Component
{
    /// <summary>Squared distance from which a move counts as a teleport and isn't smoothed.</summary>
    const float Jump = 9;

    /// <summary>
    /// Maximum number of ticks between two rendered frames. With more ticks, the player has missed what happened.
    /// </summary>
    const int Missed = 60;

    readonly Dictionary<EntityRef, Shown> views = [];
    readonly List<Shown> all = [];
    readonly Stack<Shown> spare = [];
    int tick = -1, passed;
    EntityRef eyes;

    static readonly SingletonComponent<EntityViews> instance = new();
    public static EntityViews? Instance { get => instance.Value; private set => instance.Value = value; }

    sealed class Shown
    {
        public EntityView View = null!;
        public Vector2 Before, Now, Step, Error;
        public bool IsSeen, IsReal;
        public int Since;
    }

    /// <summary>
    /// Whether the match has jumped in time, or the player has switched to another hero. Views then show the new state
    /// without animating the change.
    /// </summary>
    public bool HasJumped { get; private set; }

    /// <summary>
    /// Raised when a view appears, and when its entity has disappeared. To keep a view longer, set
    /// <see cref="EntityView.IsKept"/> and destroy the view yourself.
    /// </summary>
    public event Action<EntityView>? Bound, Destroyed;

    public EntityView? Find(EntityRef entity) => views.TryGetValue(entity, out var shown) ? shown.View : null;

    /// <summary>Returns the view of an entity, and creates it if the entity has only appeared in this tick.</summary>
    public EntityView? Show(EntityRef entity)
    {
        if (views.TryGetValue(entity, out var shown)) return shown.View;
        if (MatchSimulation.Predicted is not { } frame) return null;
        if (!frame.Has<View>(entity) || !frame.Has<Transform2D>(entity)) return null;
        return Add(frame, entity)?.View;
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

    /// <summary>Marks the predicted entities that also exist in the verified frame.</summary>
    void Confirm(Frame frame)
    {
        foreach (var shown in all)
            if (!shown.IsReal) shown.IsReal = IsIn(frame, shown.View);
    }

    bool IsIn(Frame frame, EntityView view) =>
        frame.Exists(view.Entity) && frame.Has<View>(view.Entity) && IsTrue(frame, view);

    /// <summary>
    /// Returns whether the entity was mispredicted. Skill objects may disappear before the verified frame reaches the
    /// tick in which they appeared. Until then, they don't count as mispredicted.
    /// </summary>
    static bool WasMispredicted(Shown shown) =>
        !shown.IsReal && (shown.View is CharacterEntityView || MatchSimulation.Verified!.Tick >= shown.Since);

    /// <summary>
    /// Returns whether a view still fits its entity. After a misprediction, another entity may have the same reference.
    /// </summary>
    protected abstract bool IsTrue(Frame frame, EntityView view);

    /// <summary>Returns null for entities that are never visible.</summary>
    protected abstract EntityView? CreateEntityViewInstance(Frame frame, EntityRef entity, EntityPrototype prototype);

    protected abstract void DestroyEntityView(EntityView view);

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        passed = frame.Tick - tick;
        tick = frame.Tick;
        var hero = GameManager.GetLocalPlayer();
        HasJumped = MatchSimulation.Session!.IsFastForwarding || passed is < 0 or > Missed || hero != eyes;
        eyes = hero;
        foreach (var shown in all) shown.IsSeen = false;
        // Units come first, because the effects on them look for their views.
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
        shown.Now = PlaceOf(frame, entity);
        shown.Before = shown.Now;
        shown.Step = default;
        shown.Error = default;
        shown.Since = frame.Tick;
        shown.IsReal = IsIn(MatchSimulation.Verified!, view);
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
            shown.Step = passed > 0 && Vector2.DistanceSquared(place, shown.Before) < Jump
                ? (place - shown.Before) / passed : default;
        }
        shown.Error *= .85f;
        // Interpolates between the positions of the last tick and of this one.
        float tickFraction = (float)(MatchSimulation.Session?.TickFraction ?? 1);
        shown.View.ApplyTransform(new(shown.Now - shown.Step * (1 - tickFraction), place, shown.Error));
        shown.View.Follow();
    }

    /// <summary>Spreads the correction of a misprediction over several frames, so that the view doesn't jump.</summary>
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
        if (WasMispredicted(shown)) view.Vanish();
        else
        {
            view.OnGone();
            DestroyEntityView(view);
        }
        view.Entity = EntityRef.None;                          // the next entity with this reference gets its own view
    }

    public int Count => all.Count;
    public EntityView this[int index] => all[index].View;
}
