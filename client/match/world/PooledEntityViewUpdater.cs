using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Views whose entity has gone, by the prototype that they show. The next entity of the same kind reuses them.
/// </summary>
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

/// <summary>Creates the views of a match. Each unit gets a new one, skill objects reuse old ones.</summary>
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
        if (!App.PuppetFiles.Exists(look)) { Log.Error($"{prototype} stays invisible: drawing {look} is missing"); return null; }
        EntityView view = isUnit ? new CharacterEntityView(entity, prototype)
            : look == "battle/fountain" ? new FlatView(entity, prototype)
                : look == "battle/bush" ? new BushView(entity, prototype)
            : !frame.Has<ItemData>(entity) ? new EntityView(entity, prototype)
            : prototype.Id == frame.Config.Recall.Id ? new RecallEntityView(entity, prototype)
                : new PooledEntityView(entity, prototype);
        SetSide(frame, view, look);
        view.LookScale = isUnit
            ? frame.Get<CharacterData>(entity).Type switch { UnitType.Hero or UnitType.NPC => EntityView.HeroScale,
                UnitType.Minion => .26f, _ => .5f }
            : look.StartsWith("battle/", StringComparison.Ordinal) ? ScaleOf(look) : .5f;
        Node.Add(view);
        MatchComponents.AttachTo(view);
        return view;
    }

    protected override bool IsTrue(Frame frame, EntityView view) =>
        view.AssetId == frame.Get<View>(view.Entity).Prototype.Id && view.Team == TeamOf(frame, view.Entity);

    static int TeamOf(Frame frame, EntityRef entity) =>
        frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).TeamID
            : frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity).TeamID : -1;

    static float ScaleOf(string look) => look switch { "battle/bush" => .44f, "battle/fruit" => .34f, _ => .5f };

    /// <summary>
    /// Updates the team colours of all views when the viewer's team changes. It is only known once the local hero
    /// exists.
    /// </summary>
    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        if (MatchSimulation.Predicted is not { } frame || ForOfWar.Instance is not { } fog || fog.teamID == side)
            return;
        side = fog.teamID;
        for (int i = 0; i < Count; i++)
            if (this[i] is { ClipPlayer: { } clip } view) SetSide(frame, view, clip.Puppet.Name.TrimEnd('!'));
    }

    /// <summary>
    /// Sets the drawing for the entity's team: what belongs to the opponents is red, except their heroes.
    /// </summary>
    void SetSide(Frame frame, EntityView view, string look)
    {
        int team = view.Team = TeamOf(frame, view.Entity);
        var puppet = App.PuppetFiles.Get(team >= 0 && team != side && !frame.Has<PlayerData>(view.Entity)
            ? look + "!" : look);
        if (view.ClipPlayer == null) view.ClipPlayer = new SpriteClipPlayer(puppet);
        else view.ClipPlayer.Puppet = puppet;
    }

    protected override void DestroyEntityView(EntityView view)
    {
        if (!view.IsKept) view.Destroy();
    }

    /// <summary>
    /// Shows an effect that isn't an object of the match, such as for a state, a hit or a kill. <see
    /// cref="AutoSwitchAnimation.PlayClosingClip"/> ends it.
    /// </summary>
    /// <param name="seconds">seconds until it ends by itself; 0 plays only its closing clip</param>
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
            view = new(EntityRef.None, null) { AssetId = id,
                ClipPlayer = new SpriteClipPlayer(App.PuppetFiles.Get("fx/" + look)) };
            Node.Add(view);
            MatchComponents.AttachTo(view);
        }
        view.OnBound();
        view.Ground = at;
        view.GetComponent<AutoSwitchAnimation>()!.loopTime = seconds;
        return view;
    }

    /// <summary>Shows an effect in the air.</summary>
    /// <param name="at">offset from the ground point: sideways and up, in ground units</param>
    /// <param name="size">size relative to that of an effect on a hero</param>
    public void ShowPuff(string look, Vector2 ground, Vector2 at, float size)
    {
        var view = ShowEffect(look, ground + new Vector2(at.X, 0), 0);
        view.Height = at.Y;
        view.LookScale = EntityView.HeroScale * size;
        view.HasShadow = false;
    }

    public void StoreOnPool(EntityView view) => _viewPool.StoreObject(view);

    /// <summary>
    /// Returns the name of the drawing in data/art that shows a prototype; empty if it is never visible.
    /// </summary>
    string LookOf(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        if (frame.Has<PlayerData>(entity)) return "puppets/" + (HeroLooks.FindDrawing(prototype.Id) ?? "cat");
        string look = prototype.GetNote("Look");
        if (look.Length == 0) return "";
        if (frame.Has<CharacterData>(entity))
            return frame.Get<CharacterData>(entity).Type switch { UnitType.Tower => "battle/tower",
                UnitType.Base => "battle/base", _ => "puppets/" + look };
        var item = frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity) : default;
        if (HasNoEffect(frame, item)) return "";
        return App.PuppetFiles.Exists("fx/" + look) ? "fx/" + InSkin(look, item.Owner) : "battle/" + look;
    }

    /// <summary>
    /// Returns whether an attached effect does nothing to its unit and would only confuse, such as slowing a tower,
    /// or the part of an attack on everybody nearby that hits the attacker.
    /// </summary>
    static bool HasNoEffect(Frame frame, in ItemData item)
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

    /// <summary>Returns the variant of an effect that matches its owner's skin, if there is one.</summary>
    public string InSkin(string effect, EntityRef owner) =>
        HeroLooks.SkinOf(HeroLooks.FolderOf(owner)) is { Length: > 0 } skin
            && App.PuppetFiles.Exists("fx/" + effect + skin) ? effect + skin : effect;
}
