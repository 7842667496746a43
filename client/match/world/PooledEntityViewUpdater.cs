using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Views whose entity has gone, by the prototype that they show: the next one of its kind takes them over.</summary>
public sealed class ViewPool
{
    readonly Dictionary<long, List<EntityView>> _pool = [];

    public EntityView? GetPooledObject(long prototype)
    {
        if (!_pool.TryGetValue(prototype, out var views)) return null;
        int free = views.FindIndex(static v => !v.Visible);
        if (free < 0) return null;
        var view = views[free];
        views.RemoveAt(free);
        view.Visible = true;
        return view;
    }

    public void StoreObject(EntityView view)
    {
        long prototype = view.AssetId;
        if (!_pool.TryGetValue(prototype, out var views)) _pool[prototype] = views = [];
        if (!views.Contains(view)) views.Add(view);
        view.Visible = false;
    }
}

/// <summary>Makes the views of a match: units get one of their own, skill objects use those of earlier ones again.</summary>
public sealed class PooledEntityViewUpdater : EntityViews
{
    readonly ViewPool _viewPool = new();
    readonly Dictionary<string, long> effects = [];
    int side;

    public static new PooledEntityViewUpdater? Instance => EntityViews.Instance as PooledEntityViewUpdater;

    protected override EntityView? CreateEntityViewInstance(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        bool isUnit = frame.Has<CharacterData>(entity);
        string look = LookOf(frame, entity, prototype);
        if (look.Length == 0) return null;
        if (!isUnit && _viewPool.GetPooledObject(prototype.Id) is { } known)
        {
            known.Entity = entity;
            SetSide(frame, known, look);
            return known;
        }
        if (!App.Looks.Exists(look)) { Log.Error($"there is no look {look} for {prototype}"); return null; }
        EntityView view = isUnit ? new CharacterEntityView(entity, prototype)
            : look == "battle/fountain" ? new FlatView(entity, prototype) : look == "battle/bush" ? new BushView(entity, prototype)
            : !frame.Has<ItemData>(entity) ? new EntityView(entity, prototype)
            : prototype.Id == frame.Config.Recall.Id ? new RecallEntityView(entity, prototype) : new PooledEntityView(entity, prototype);
        SetSide(frame, view, look);
        view.LookScale = isUnit
            ? frame.Get<CharacterData>(entity).Type switch { UnitType.Hero or UnitType.NPC => EntityView.HeroScale, UnitType.Minion => .26f, _ => .5f }
            : look.StartsWith("battle/", StringComparison.Ordinal) ? ScaleOf(look) : .5f;
        Node.Add(view);
        MatchParts.AttachTo(view);
        return view;
    }

    protected override bool IsTrue(Frame frame, EntityView view) =>
        view.AssetId == frame.Get<View>(view.Entity).Prototype.Id && view.Team == TeamOf(frame, view.Entity);

    static int TeamOf(Frame frame, EntityRef entity) =>
        frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).TeamID : frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity).TeamID : -1;

    static float ScaleOf(string look) => look switch { "battle/bush" => .44f, "battle/fruit" => .34f, _ => .5f };

    /// <summary>Whose eyes it is seen with is known only when the local hero has come.</summary>
    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        if (MatchSimulation.Predicted is not { } frame || ForOfWar.Instance is not { } fog || fog.teamID == side) return;
        side = fog.teamID;
        for (int i = 0; i < Count; i++)
            if (this[i] is { Player: { } clip } view) SetSide(frame, view, clip.Look.Name.TrimEnd('!'));
    }

    /// <summary>What belongs to the other side is red.</summary>
    void SetSide(Frame frame, EntityView view, string look)
    {
        int team = view.Team = TeamOf(frame, view.Entity);
        var puppet = App.Looks.Get(team >= 0 && team != side && !frame.Has<PlayerData>(view.Entity) ? look + "!" : look);
        if (view.Player == null) view.Player = new SpriteClipPlayer(puppet);
        else view.Player.Look = puppet;
    }

    protected override void DestroyEntityView(EntityView view)
    {
        if (!view.IsKept) view.Destroy();
    }

    /// <summary>An effect that no object of the match stands for: of a state, a blow, a kill. It goes out when it is told to.</summary>
    /// <param name="seconds">until it goes out by itself; 0: it is over at once and only its end is seen</param>
    public PooledEntityView ShowEffect(string look, EntityView on, float seconds = float.PositiveInfinity)
    {
        var view = ShowEffect(look, on.Ground, seconds);
        view.Carrier = on;
        view.FollowCarrier();
        return view;
    }

    public PooledEntityView ShowEffect(string look, Vector2 at, float seconds)
    {
        if (!effects.TryGetValue(look, out long id)) effects[look] = id = AssetId.Of("fx/" + look);
        var view = (PooledEntityView?)_viewPool.GetPooledObject(id);
        if (view == null)
        {
            view = new(EntityRef.None, null) { AssetId = id, Player = new SpriteClipPlayer(App.Looks.Get("fx/" + look)) };
            Node.Add(view);
            MatchParts.AttachTo(view);
        }
        view.OnBound();
        view.Ground = at;
        view.Component<AutoSwitchAnimation>()!.loopTime = seconds;
        return view;
    }

    /// <summary>An effect in the air.</summary>
    /// <param name="at">beside that place on the ground, and above it</param>
    /// <param name="size">times that of a hero's</param>
    public void ShowPuff(string look, Vector2 ground, Vector2 at, float size)
    {
        var view = ShowEffect(look, ground + new Vector2(at.X, 0), 0);
        (view.Height, view.LookScale, view.HasShadow) = (at.Y, EntityView.HeroScale * size, false);
    }

    public void StoreOnPool(EntityView view) => _viewPool.StoreObject(view);

    /// <summary>The file in data/art that shows a prototype.</summary>
    string LookOf(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        if (frame.Has<PlayerData>(entity)) return "puppets/" + (HeroLooks.Of(prototype.Id) ?? "cat");
        string look = prototype.Note("Look");
        if (look.Length == 0) return "";
        if (frame.Has<CharacterData>(entity))
            return frame.Get<CharacterData>(entity).Type switch { UnitType.Tower => "battle/tower", UnitType.Base => "battle/base", _ => "puppets/" + look };
        var item = frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity) : default;
        if (IsInVain(frame, item)) return "";
        return App.Looks.Exists("fx/" + look) ? "fx/" + InSkin(look, item.Owner) : "battle/" + look;
    }

    /// <summary>Nothing slows a tower, and who throws fire at everybody around throws some at himself, where it would burst in his face.</summary>
    static bool IsInVain(Frame frame, in ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field != BehaviorData.FOLLOW) continue;
            var (follow, unit) = (behavior.Follow, behavior.Follow.Target);
            return (follow.Conditions & BehaviorConditions.Snap) == 0 ? item.IsOrdinaryAttack && unit == item.Owner
                : frame.Has<CharacterData>(unit) && !item.CanReach(frame.Get<CharacterData>(unit).Type);
        }
        return false;
    }

    /// <summary>An effect as it goes with what its owner wears.</summary>
    public string InSkin(string effect, EntityRef owner) =>
        HeroLooks.SkinOf(HeroLooks.FolderOf(owner)) is { Length: > 0 } skin && App.Looks.Exists("fx/" + effect + skin) ? effect + skin : effect;
}
