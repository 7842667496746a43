using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps one view for each entity that has a look, and moves them smoothly between ticks: each picture shows them on the
/// way from where they stood a tick ago to where they stand now.
/// </summary>
public sealed class EntityViews : Component
{
    readonly Dictionary<EntityRef, Shown> views = [];
    readonly List<EntityRef> gone = [];
    int tick = -1;
    double sinceTick;

    public static EntityViews? Instance { get; private set; }

    sealed class Shown(EntityView view)
    {
        public readonly EntityView View = view;
        public Vector2 Before, Now;
        public bool IsSeen;
    }

    /// <summary>A view has come, or its entity has gone. Whoever keeps a view for a while sets <see cref="EntityView.Visible"/> and destroys it itself.</summary>
    public event Action<EntityView>? Bound, Destroyed;

    public EntityView? Find(EntityRef entity) => views.GetValueOrDefault(entity)?.View;

    protected override void OnCreate() => Instance = this;

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        sinceTick += time;
        if (frame.Tick != tick) (tick, sinceTick) = (frame.Tick, 0);
        foreach (var shown in views.Values) shown.IsSeen = false;
        foreach (var entity in frame.With<View, Transform2D>()) Update(frame, entity);
        gone.Clear();
        foreach (var (entity, shown) in views)
            if (!shown.IsSeen) gone.Add(entity);
        foreach (var entity in gone) Remove(entity);
    }

    void Update(Frame frame, EntityRef entity)
    {
        var at = frame.Get<Transform2D>(entity).Position;
        Vector2 place = new(at.X.ToFloat(), at.Y.ToFloat());
        if (!views.TryGetValue(entity, out var shown))
        {
            if (Make(frame, entity) is not { } view) return;
            views[entity] = shown = new(view) { Before = place, Now = place };
            view.Ground = place;
            Node.Add(view);
            MatchParts.AttachTo(view);
            Bound?.Invoke(view);
        }
        shown.IsSeen = true;
        if (place != shown.Now && sinceTick == 0) (shown.Before, shown.Now) = (shown.View.Ground, place);
        bool jumps = frame.Has<CharacterData>(entity) && frame.Get<CharacterData>(entity).IsTeleport || Vector2.DistanceSquared(shown.Before, place) > 9;
        if (jumps) shown.Before = shown.Now = place;
        float way = (float)Math.Min(1, (sinceTick + 1.0 / 120) * 60);
        shown.View.Ground = Vector2.Lerp(shown.Before, shown.Now, way);
        shown.View.Follow();
    }

    void Remove(EntityRef entity)
    {
        var view = views[entity].View;
        views.Remove(entity);
        Destroyed?.Invoke(view);
        if (!view.IsKept) view.Destroy();
    }

    EntityView? Make(Frame frame, EntityRef entity)
    {
        var prototype = frame.Assets.Find(frame.Get<View>(entity).Prototype);
        if (prototype == null) return null;
        string look = LookOf(frame, entity, prototype);
        if (look.Length == 0) return null;
        bool isFoe = frame.Has<CharacterData>(entity) && frame.Get<CharacterData>(entity) is { Type: not UnitType.Hero, TeamID: >= 0 } unit && unit.TeamID != GameManager.GetLocalEntityTeamID()
            || frame.Has<ItemData>(entity) && frame.Get<ItemData>(entity).TeamID != GameManager.GetLocalEntityTeamID();
        if (!App.Looks.Exists(look)) { Log.Error($"there is no look {look} for {prototype}"); return null; }
        return new(entity, prototype)
        {
            Player = new SpriteClipPlayer(App.Looks.Get(isFoe ? look + "!" : look)),
            LookScale = frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).Type switch
            {
                UnitType.Hero => .3f, UnitType.Minion => .26f, UnitType.NPC => .3f, _ => .5f,
            } : .5f,
        };
    }

    /// <summary>The file in data/art that shows a prototype.</summary>
    string LookOf(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        if (frame.Has<PlayerData>(entity)) return "puppets/" + (HeroLooks.Of(prototype.Id) ?? "cat");
        string look = prototype.Note("Look");
        if (frame.Has<CharacterData>(entity))
            return frame.Get<CharacterData>(entity).Type switch { UnitType.Tower => "battle/tower", UnitType.Base => "battle/base", _ => "puppets/" + look };
        return look.Length == 0 ? "" : App.Looks.Exists("fx/" + look) ? "fx/" + look : App.Looks.Exists("battle/" + look) ? "battle/" + look : "puppets/" + look;
    }
}
