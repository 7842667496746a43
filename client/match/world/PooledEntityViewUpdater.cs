using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Stores views whose entity has disappeared. The next entity with the same prototype reuses them.
/// </summary>
public sealed class ViewPool
{
    readonly Dictionary<long, List<EntityView>> _pool = [];

    public EntityView? GetPooledObject(long prototype)
    {
        if (!_pool.TryGetValue(prototype, out var views)) return null;
        int index = views.FindIndex(static v => !v.Visible);
        if (index < 0) return null;
        var view = views[index];
        views.RemoveAt(index);
        view.Visible = true;
        return view;
    }

    public void StoreObject(EntityView view)
    {
        long prototype = view.AssetId;
        if (!_pool.TryGetValue(prototype, out var views))
        {
            views = [];
            _pool[prototype] = views;
        }
        if (!views.Contains(view)) views.Add(view);
        view.Visible = false;
    }
}

/// <summary>Creates the views of a match. Units get new views. Skill objects reuse views from the pool.</summary>
public sealed class PooledEntityViewUpdater : EntityViews
{
    readonly ViewPool _viewPool = new();
    readonly Dictionary<string, long> effects = [];
    int viewerTeam;

    public static new PooledEntityViewUpdater? Instance => EntityViews.Instance as PooledEntityViewUpdater;

    protected override EntityView? CreateEntityViewInstance(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        bool isUnit = frame.Has<CharacterData>(entity);
        string look = FindDrawing(frame, entity, prototype);
        if (look.Length == 0) return null;
        if (!isUnit && _viewPool.GetPooledObject(prototype.Id) is { } pooledView)
        {
            pooledView.Entity = entity;
            ApplyTeam(frame, pooledView, look);
            return pooledView;
        }
        if (!App.PuppetFiles.Exists(look))
        {
            Log.Error($"{prototype} stays invisible: drawing {look} is missing");
            return null;
        }
        var view = CreateView(frame, entity, prototype, look);
        ApplyTeam(frame, view, look);
        view.LookScale = isUnit ? ScaleOf(frame.Get<CharacterData>(entity).Type) : ScaleOf(look);
        Node.Add(view);
        MatchComponents.AttachTo(view);
        return view;
    }

    static EntityView CreateView(Frame frame, EntityRef entity, EntityPrototype prototype, string look)
    {
        if (frame.Has<CharacterData>(entity)) return new CharacterEntityView(entity, prototype);
        if (look == "battle/fountain") return new FlatView(entity, prototype);
        if (look == "battle/bush") return new BushView(entity, prototype);
        if (!frame.Has<ItemData>(entity)) return new EntityView(entity, prototype);
        if (prototype.Id == frame.Config.Recall.Id) return new RecallEntityView(entity, prototype);
        return new PooledEntityView(entity, prototype);
    }

    protected override bool MatchesEntity(Frame frame, EntityView view) =>
        view.AssetId == frame.Get<View>(view.Entity).Prototype.Id && view.Team == TeamOf(frame, view.Entity);

    static int TeamOf(Frame frame, EntityRef entity)
    {
        if (frame.Has<CharacterData>(entity)) return frame.Get<CharacterData>(entity).TeamID;
        return frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity).TeamID : -1;
    }

    static float ScaleOf(UnitType type) => type switch
    {
        UnitType.Hero or UnitType.NPC => EntityView.HeroScale,
        UnitType.Minion => .26f,
        _ => .5f,
    };

    static float ScaleOf(string look) => look switch
    {
        "battle/bush" => .44f,
        "battle/fruit" or "battle/honey" or "battle/feather" => .34f,
        _ => .5f,
    };

    static string GetUnitDrawing(UnitType type, string look) => type switch
    {
        UnitType.Tower => "battle/tower",
        UnitType.Base => "battle/base",
        _ => "puppets/" + look,
    };

    /// <summary>
    /// Returns the drawing and the scale of a building, a minion, a creature or an object of the map; null for other
    /// prototypes.
    /// </summary>
    internal static unsafe (string Look, float Scale)? FindMapDrawing(EntityPrototype prototype,
        PuppetFiles puppetFiles)
    {
        string look = prototype.GetNote("Look");
        if (look.Length == 0) return null;
        var unit = prototype.Find<CharacterData>();
        string drawing = unit == null ? "battle/" + look : GetUnitDrawing(unit->Type, look);
        if (!puppetFiles.Exists(drawing)) return null;
        return (drawing, unit == null ? ScaleOf(drawing) : ScaleOf(unit->Type));
    }

    /// <summary>
    /// Updates the team colours of all views when the viewer's team changes, for example because the local hero has
    /// just been created.
    /// </summary>
    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        if (MatchSimulation.Predicted is not { } frame) return;
        if (ForOfWar.Instance is not { } fog || fog.teamID == viewerTeam) return;
        viewerTeam = fog.teamID;
        for (int i = 0; i < Count; i++)
            if (this[i] is { ClipPlayer: { } clip } view) ApplyTeam(frame, view, clip.Puppet.Name.TrimEnd('!'));
    }

    /// <summary>
    /// Sets the drawing for the entity's team. Drawings of opponents are red, except those of heroes. A "!" after its
    /// name makes a drawing red.
    /// </summary>
    void ApplyTeam(Frame frame, EntityView view, string look)
    {
        int team = TeamOf(frame, view.Entity);
        view.Team = team;
        bool isRed = team >= 0 && team != viewerTeam && !frame.Has<PlayerData>(view.Entity);
        var puppet = App.PuppetFiles.Get(isRed ? look + "!" : look);
        if (view.ClipPlayer == null) view.ClipPlayer = new SpriteClipPlayer(puppet);
        else view.ClipPlayer.Puppet = puppet;
    }

    protected override void DestroyEntityView(EntityView view)
    {
        if (!view.OutlivesEntity) view.Destroy();
    }

    /// <summary>
    /// Shows an effect that has no entity in the match, such as for a state, a hit or a kill. To end the effect, call
    /// <see cref="AutoSwitchAnimation.PlayClosingClip"/>.
    /// </summary>
    /// <param name="seconds">
    /// seconds until the effect ends by itself; 0 plays only its opening and closing clips
    /// </param>
    public PooledEntityView ShowEffect(string look, EntityView carrier, float seconds = float.PositiveInfinity)
    {
        var view = ShowEffect(look, carrier.Ground, seconds);
        view.Carrier = carrier;
        view.FollowCarrier();
        return view;
    }

    public PooledEntityView ShowEffect(string look, Vector2 position, float seconds)
    {
        if (!effects.TryGetValue(look, out long id))
        {
            id = AssetId.Of("fx/" + look);
            effects[look] = id;
        }
        var view = (PooledEntityView?)_viewPool.GetPooledObject(id);
        if (view == null)
        {
            var clip = new SpriteClipPlayer(App.PuppetFiles.Get("fx/" + look));
            view = new(EntityRef.None, null) { AssetId = id, ClipPlayer = clip };
            Node.Add(view);
            MatchComponents.AttachTo(view);
        }
        view.OnBound();
        view.Ground = position;
        view.GetComponent<AutoSwitchAnimation>()!.loopTime = seconds;
        return view;
    }

    /// <summary>Shows an effect in the air.</summary>
    /// <param name="offset">offset from the ground point: sideways and up, in ground units</param>
    /// <param name="size">size relative to an effect on a hero</param>
    public void ShowEffectInAir(string look, Vector2 ground, Vector2 offset, float size)
    {
        var view = ShowEffect(look, ground + new Vector2(offset.X, 0), 0);
        view.Height = offset.Y;
        view.LookScale = EntityView.HeroScale * size;
    }

    public void StoreOnPool(EntityView view) => _viewPool.StoreObject(view);

    /// <summary>
    /// Returns the name of the drawing in data/art that shows a prototype; empty if it is never visible.
    /// </summary>
    string FindDrawing(Frame frame, EntityRef entity, EntityPrototype prototype)
    {
        if (frame.Has<PlayerData>(entity)) return "puppets/" + (HeroLooks.FindDrawing(prototype.Id) ?? "cat");
        string look = prototype.GetNote("Look");
        if (look.Length == 0) return "";
        if (frame.Has<CharacterData>(entity))
            return GetUnitDrawing(frame.Get<CharacterData>(entity).Type, look);
        var item = frame.Has<ItemData>(entity) ? frame.Get<ItemData>(entity) : default;
        if (HasNoEffect(frame, item)) return "";
        return App.PuppetFiles.Exists("fx/" + look) ? "fx/" + GetSkinVariant(look, item.Owner) : "battle/" + look;
    }

    /// <summary>
    /// Returns whether an effect shouldn't be shown, because it does nothing to its unit. Examples are slowing a tower,
    /// or the part of an area attack that follows the attacker.
    /// </summary>
    static bool HasNoEffect(Frame frame, in ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field != BehaviorData.FOLLOW) continue;
            var unit = behavior.Follow.Target;
            bool isAttached = (behavior.Follow.Conditions & BehaviorConditions.Snap) != 0;
            if (!isAttached) return item.IsOrdinaryAttack && unit == item.Owner;
            return frame.Has<CharacterData>(unit) && !item.CanReach(frame.Get<CharacterData>(unit).Type);
        }
        return false;
    }

    /// <summary>Returns the variant of an effect that matches its owner's skin, if there is one.</summary>
    public string GetSkinVariant(string effect, EntityRef owner)
    {
        string skin = HeroLooks.GetSkinSuffix(HeroLooks.GetDrawing(owner));
        return skin != "" && App.PuppetFiles.Exists("fx/" + effect + skin) ? effect + skin : effect;
    }
}
