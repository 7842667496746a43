using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Keeps a view for each entity that has a drawing, and moves it smoothly from tick to tick.</summary>
public abstract class EntityViews : Component
{
    /// <summary>Squared distance from which a move counts as a teleport and isn't smoothed.</summary>
    const float TeleportDistanceSquared = 9;

    /// <summary>Share of the remaining correction of a misprediction that a view covers per second.</summary>
    const float CorrectionSpeed = 10;

    /// <summary>
    /// Maximum number of ticks between two rendered frames. After more ticks, views show the new state without
    /// animating the change, because the player hasn't seen what happened.
    /// </summary>
    const int MaxVisibleTicks = 60;

    readonly Dictionary<EntityRef, ViewState> views = [];
    readonly List<ViewState> viewStates = [];
    readonly Stack<ViewState> freeStates = [];
    int tick = -1, ticksPassed;
    EntityRef lastHero;

    static readonly SingletonComponent<EntityViews> instance = new();
    public static EntityViews? Instance { get => instance.Value; private set => instance.Value = value; }

    sealed class ViewState
    {
        public EntityView View = null!;

        /// <summary>
        /// Position in the last tick, movement in that tick, and the rest of a correction that the player hasn't seen
        /// yet.
        /// </summary>
        public Vector2 CurrentPosition, Step, Error;
        public bool IsInFrame, IsVerified;
        public int CreationTick;
    }

    /// <summary>
    /// Whether the match has jumped in time, or the player has switched to another hero. Views then show the new state
    /// without animating the change.
    /// </summary>
    public bool HasJumped { get; private set; }

    /// <summary>
    /// Raised when a view appears, and when its entity has disappeared. To keep a view longer, set
    /// <see cref="EntityView.OutlivesEntity"/> and destroy the view yourself.
    /// </summary>
    public event Action<EntityView>? Bound, Destroyed;

    public EntityView? Find(EntityRef entity) => views.TryGetValue(entity, out var state) ? state.View : null;

    /// <summary>Returns the view of an entity, and creates it if the entity has only appeared in this tick.</summary>
    public EntityView? Show(EntityRef entity)
    {
        if (views.TryGetValue(entity, out var state)) return state.View;
        if (MatchSimulation.Predicted is not { } frame) return null;
        if (!frame.Has<View>(entity) || !frame.Has<Transform2D>(entity)) return null;
        return Add(frame, entity)?.View;
    }

    protected override void OnCreate()
    {
        Instance = this;
        MatchSimulation.Session!.TickVerified += MarkVerified;
        MatchSimulation.Session.ShownTickRepeated += CorrectPositions;
    }

    protected override void OnDestroy()
    {
        if (MatchSimulation.Session is not { } session) return;
        session.TickVerified -= MarkVerified;
        session.ShownTickRepeated -= CorrectPositions;
    }

    /// <summary>Marks the predicted entities that also exist in the verified frame.</summary>
    void MarkVerified(Frame frame)
    {
        foreach (var state in viewStates)
            if (!state.IsVerified) state.IsVerified = ExistsIn(frame, state.View);
    }

    bool ExistsIn(Frame frame, EntityView view) =>
        frame.Exists(view.Entity) && frame.Has<View>(view.Entity) && MatchesEntity(frame, view);

    /// <summary>
    /// Returns whether the entity was mispredicted. A skill object may disappear before the verified frame reaches the
    /// tick in which the object appeared. Such an object doesn't count as mispredicted.
    /// </summary>
    static bool WasMispredicted(ViewState state) =>
        !state.IsVerified
            && (state.View is CharacterEntityView || MatchSimulation.Verified!.Tick >= state.CreationTick);

    /// <summary>
    /// Returns whether a view still fits its entity. After a misprediction, another entity may have the same reference.
    /// </summary>
    protected abstract bool MatchesEntity(Frame frame, EntityView view);

    /// <summary>Returns null for entities that are never visible.</summary>
    protected abstract EntityView? CreateEntityViewInstance(Frame frame, EntityRef entity, EntityPrototype prototype);

    protected abstract void DestroyEntityView(EntityView view);

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        ticksPassed = frame.Tick - tick;
        tick = frame.Tick;
        var hero = GameManager.GetLocalPlayer();
        HasJumped = MatchSimulation.Session!.IsFastForwarding || ticksPassed is < 0 or > MaxVisibleTicks
            || hero != lastHero;
        lastHero = hero;
        foreach (var state in viewStates) state.IsInFrame = false;
        // Views of units are created first, because effects attach themselves to them.
        foreach (var unit in frame.With<View, Transform2D, CharacterData>())
            if (!views.ContainsKey(unit)) Add(frame, unit);
        foreach (var entity in frame.With<View, Transform2D>()) Update(frame, entity);
        bool hasEnded = frame.Global.Status == GamePlayStatus.Finished;
        for (int i = viewStates.Count - 1; i >= 0; i--)
            if (!viewStates[i].IsInFrame && !(hasEnded && viewStates[i].View.BelongsToMap)) Remove(viewStates[i], i);
    }

    ViewState? Add(Frame frame, EntityRef entity)
    {
        var prototype = frame.Assets.Find(frame.Get<View>(entity).Prototype);
        if (prototype == null || CreateEntityViewInstance(frame, entity, prototype) is not { } view) return null;
        var state = freeStates.Count > 0 ? freeStates.Pop() : new();
        state.View = view;
        state.CurrentPosition = GetPosition(frame, entity);
        state.Step = default;
        state.Error = default;
        state.CreationTick = frame.Tick;
        state.IsVerified = ExistsIn(MatchSimulation.Verified!, view);
        views[entity] = state;
        viewStates.Add(state);
        view.Ground = state.CurrentPosition;
        view.OnBound();
        Bound?.Invoke(view);
        return state;
    }

    static Vector2 GetPosition(Frame frame, EntityRef entity)
    {
        var position = frame.Get<Transform2D>(entity).Position;
        return new(position.X.ToFloat(), position.Y.ToFloat());
    }

    void Update(Frame frame, EntityRef entity)
    {
        if (views.TryGetValue(entity, out var state) && ticksPassed != 0 && !MatchesEntity(frame, state.View))
        {
            Remove(state, viewStates.IndexOf(state));
            state = null;
        }
        state ??= Add(frame, entity);
        if (state == null) return;
        state.IsInFrame = true;
        var place = GetPosition(frame, entity);
        if (ticksPassed != 0)
        {
            var movement = place - state.CurrentPosition;
            bool hasWalked = ticksPassed > 0 && movement.LengthSquared() < TeleportDistanceSquared;
            state.Step = hasWalked ? movement / ticksPassed : default;
            state.CurrentPosition = place;
        }
        state.Error *= MathF.Exp(-CorrectionSpeed * App.FrameTime);
        // Interpolates between the positions in the last two ticks.
        float tickFraction = (float)(MatchSimulation.Session?.TickFraction ?? 1);
        state.View.ApplyTransform(new(state.CurrentPosition - state.Step * (1 - tickFraction), place, state.Error));
        state.View.UpdatePosition();
    }

    /// <summary>
    /// Moves the views to where their entities really were in the tick that the player saw last. The correction is
    /// spread over several rendered frames, so that nothing jumps.
    /// </summary>
    void CorrectPositions(Frame frame)
    {
        foreach (var state in viewStates)
        {
            if (!ExistsIn(frame, state.View) || !frame.Has<Transform2D>(state.View.Entity)) continue;
            var place = GetPosition(frame, state.View.Entity);
            var error = state.CurrentPosition - place;
            if (error.LengthSquared() < TeleportDistanceSquared) state.Error += error;
            state.CurrentPosition = place;
        }
    }

    void Remove(ViewState state, int index)
    {
        var view = state.View;
        views.Remove(view.Entity);
        viewStates[index] = viewStates[^1];
        viewStates.RemoveAt(viewStates.Count - 1);
        freeStates.Push(state);
        Destroyed?.Invoke(view);
        if (WasMispredicted(state)) view.Vanish();
        else
        {
            view.OnUnbound();
            DestroyEntityView(view);
        }
        view.Entity = EntityRef.None;                          // another entity may get the same reference later
    }

    public int Count => viewStates.Count;
    public EntityView this[int index] => viewStates[index].View;
}
