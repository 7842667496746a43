/*
 * Puts together the components of a match and of each entity view in it. The overload for a
 * GameScene attaches controls, panels and sounds to the canvas, its named widgets and the world,
 * then opens the views that start the match. The overload for an EntityView sorts the view by its
 * class and its entity's data, and passes units and pooled objects on to the private methods.
 * Nothing is stored here; choices depend on MatchSimulation and on the entity when the call is
 * made.
 */
using Velmora.Client.Core;
using Velmora.Client.Settings;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Which components a match and its units are made of: one line for each.</summary>
static class MatchParts
{
    /// <summary>What exists once: controls, panels, sounds of the whole match.</summary>
    public static void AttachTo(GameScene scene)
    {
        scene.Canvas.Attach(new InputManager());
        scene.Canvas.Attach(new LocalInputNew());
        scene.Canvas.Find("CanvasHealthBar").Attach(new FloatingNumbers());
        scene.Canvas.Find("CanvasHealthBar").Attach(new BarSpacing());
        scene.Canvas.Find("UI").Attach(new CountdownUI());
        scene.Canvas.Attach(new AnnounceManager());
        scene.Canvas.Attach(new LoopPlaybackClip { LobbyBgmClips = [] });
        scene.Canvas.Attach(new GUISoundManager());
        scene.Canvas.Attach(new StartCountdown(scene.World));
        // Leave is chosen once, while attaching: viewers of a replay or another player's match get
        // an action that leaves through GameManager, and players get null.
        scene.Canvas.Attach(new SettingView("matchsettings", scene.Canvas.Find<Widget>("settingBtn")) { Leave = MatchSimulation.IsWatching ? () => GameManager.Leave(scene.App) : null });
        scene.Canvas.Attach(new Setting());
        scene.Canvas.Attach(new CustomLayout());
        scene.Canvas.Attach(new SurrenderView());
        // Attached in all modes. GameManager calls Offer only in a ladder match that the player
        // isn't watching, and Hide once the time for raising has passed.
        scene.Canvas.Attach(new RaiseView());
        // MessagesUI is added to the scene first, because the manager receives it as it is
        // created.
        scene.Canvas.Attach(new SensitiveWordsManager { messagesUI = MessagesUI.AddTo(scene) });
        scene.Canvas.Attach(new SignalView());
        scene.Canvas.Attach(new StatisticsView());
        scene.Canvas.Attach(new AbilityInfo());
        scene.Canvas.Attach(new PushTowerButtonHighlight());
        scene.Canvas.Attach(new MessagesGUI());
        scene.Canvas.Attach(new TeamUI());
        scene.Canvas.Find("shop").Attach(new Shop());
        scene.Canvas.Find("minimap").Attach(new MinimapUI());
        scene.Canvas.Attach(new MinimapPins());
        scene.World.Attach(new Indicator());
        scene.World.Attach(new ResultUI(scene));
        scene.World.Attach(new Ear());
        scene.World.Attach(new Preparation());
        MatchSucceededView.OpenFor(scene);
        // ModeType falls back to Matching while there is no verified frame, so the lessons are
        // added only if the match's config can already be read.
        if (MatchSimulation.ModeType == MatchModeType.NoviceGuidance) NoviceGuidanceGameView.AddTo(scene);
    }

    /// <summary>What a unit or skill object shows and plays. Its frame and components exist when this is called.</summary>
    public static void AttachTo(EntityView view)
    {
        // The order matters: the pooled class is tested before any entity data, and CharacterData
        // before the more special kinds. An entity that fits no test becomes Scenery.
        if (view is PooledEntityView) AttachToObject(view);
        else if (view.Has<CharacterData>()) AttachToUnit(view);
        else if (view.Has<Fruit>()) view.Attach(new FruitAnimation());
        else if (view.Has<Sim.Grass>()) view.Attach(new Grass());
        else if (view.Has<MovablePassage>()) view.Attach(new Gate());
        else view.Attach(new Scenery());
    }

    /// <summary>
    /// Runs from general to special: components for all units, then those for towers and bases,
    /// then those for heroes. CharacterData must exist, because the unit's type is read from it.
    /// </summary>
    static void AttachToUnit(EntityView view)
    {
        view.Attach(new FogOfWarClient());
        view.Attach(new AnimationSystem());
        view.Attach(new InvisibleManager());
        view.Attach(new CharacterUIMain());
        view.Attach(new StateEffects());
        view.Attach(new HitSounds());
        // A unit with neither a player nor tower data, as a minion might be, stays without this
        // component.
        if (view.Has<PlayerData>() || view.Has<TowerData>()) view.Attach(new CharacterSound());
        if (view.Get<CharacterData>().Type is UnitType.Tower or UnitType.Base) view.Attach(new RangeWarningUI());
        // Ends the setup for units that no player owns, so GolemGrowView.IsFor is only asked about
        // heroes.
        if (!view.Has<PlayerData>()) return;
        if (GolemGrowView.IsFor(view)) view.Attach(new GolemGrowView());
        view.Attach(new PlayCommonSfx());
        view.Attach(new GoldEffect());
    }

    static void AttachToObject(EntityView view)
    {
        view.Attach(new FogOfWarClient());
        view.Attach(new EffectManager());
        // Only area effects are scaled with their collider. Player must already be set, both for
        // this test and for the look components at the end.
        if (PooledEntityView.KindOf(view.Player!.Look) == EffectKind.Area) view.Attach(new ScaleWithCollider());
        view.Attach(new ItemRotation());
        view.Attach(new ItemBezierCurve());
        view.Attach(new Jump());
        view.Attach(new ChainItem());
        view.Attach(new ItemPlaySfx());
        view.Attach(new FadeOut());
        view.Attach(new ProjectileSize());
        view.Attach(new AutoSwitchAnimation());
        // The number of components added here depends on the look, and may be zero.
        foreach (var component in LookComponent.Of(view.Player.Look)) view.Attach(component);
    }
}
