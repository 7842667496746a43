/*
 * Builds a match and its units out of components, through two entry points. The overload for a
 * GameScene fills the canvas and the world, picks some components by match mode or run mode, and
 * sends many of its steps through ErrorReporter so that one failure doesn't end the setup. The
 * overload for an EntityView picks one kind of view and leaves units and pooled objects to the two
 * private methods. The class keeps no state: it reads the mode from MatchSimulation and the
 * entity's data from the view.
 */
using Velmora.Client.History;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The components of a match and its units, one per line.</summary>
static class MatchComponents
{
    /// <summary>Whether the match has tutorial lessons. A replay of the tutorial has none.</summary>
    public static bool HasLessons =>
        MatchSimulation.ModeType == MatchModeType.NoviceGuidance && !MatchSimulation.IsWatching;

    /// <summary>
    /// Attaches what exists once per match, such as controls, panels and sounds. If a component doesn't find its
    /// widgets, the match runs without that component.
    /// </summary>
    public static void AttachTo(GameScene scene)
    {
        var canvas = scene.Canvas;
        var world = scene.World;
        canvas.Attach(new InputManager());
        canvas.Attach(new LocalInputNew());
        Attach("CanvasHealthBar", new FloatingNumbers());
        Attach("CanvasHealthBar", new BarSpacing());
        Attach("UI", new CountdownUI());
        canvas.Attach(new AnnounceManager());
        canvas.Attach(new LoopPlaybackClip { LobbyBgmClips = [] });
        canvas.Attach(new GUISoundManager());
        canvas.Attach(new StartCountdown(world));
        Add(new MatchSettings());
        canvas.Attach(new ConnectionLostPrompt());
        canvas.Attach(new Setting());
        Add(new CustomLayout());
        canvas.Attach(new SurrenderView());
        // Without a verified frame ModeType reads as Matching, so the view is then left out.
        // GameManager reaches its raise view through null checks and works without one.
        if (MatchSimulation.ModeType == MatchModeType.LadderMatching) Add(new RaiseView());
        canvas.Attach(new SensitiveWordsManager { messagesUI = MessagesUI.AddTo(scene, top: 118) });
        Add(new SignalView());
        Add(new StatisticsView());
        canvas.Attach(new AbilityInfo());
        canvas.Attach(new PushTowerButtonHighlight());
        canvas.Attach(new MessagesGUI());
        canvas.Attach(new TeamUI());
        Add(new Shop(), "shop");
        Attach("minimap", new MinimapUI());
        canvas.Attach(new PalaceAlarm());
        canvas.Attach(new LowHealthWarning());
        Add(new MinimapPins());
        Attach("hangUpPrompt", new ClosableNotice("hangUpClose"));
        // Attached whatever the mode is, because GameManager.ShowPanels makes this widget visible
        // only in Solo matches.
        Attach("SoloRuleView", new ClosableNotice("soloClose", closeAfterSeconds: 15));
        // IsWatching would also be true for spectators, so the run mode itself is tested.
        if (MatchSimulation.Mode == RunMode.Replay) Attach("ReplayControlView", new ReplayControlView());
        world.Attach(new Indicator());
        world.Attach(new ResultUI(scene));
        world.Attach(new CameraListener());
        world.Attach(new MatchPreloader());
        // When catching up is needed, AddPreparation is handed over as a callback and CatchUpView
        // controls when it runs. Otherwise it runs at once.
        if (CatchUpView.IsNeeded) RunGuarded(match => CatchUpView.OpenFor(match, AddPreparation));
        else AddPreparation();
        if (HasLessons) RunGuarded(NoviceGuidanceGameView.AddTo);

        // Guards its two steps separately, so an error in the first still lets the second run.
        void AddPreparation()
        {
            RunGuarded(MatchSucceededView.OpenFor);
            RunGuarded(CharacterSelectionManager.AddTo);
        }
        // Errors are reported under the class that declares the method, so
        // MatchSucceededView.OpenFor is reported as MatchSucceededView.
        void RunGuarded(Action<GameScene> add) =>
            ErrorReporter.RunGuarded(add.Method.DeclaringType!.Name, () => add(scene));
        // The lookup runs inside the guard, so a failed lookup is reported for this component. The
        // component itself is built by the caller, before the guard starts.
        void Attach(string widget, Component component) =>
            ErrorReporter.RunGuarded(component, () => canvas.Find(widget).Attach(component));
        // Panels are attached from the start, because their buttons are on the battle screen. Most panels also react
        // to events while they are closed.
        void Add(Panel panel, string host = "Canvas") =>
            ErrorReporter.RunGuarded(panel, () => Panel.AddTo(scene, panel, canvas.Find(host)));
    }

    /// <summary>Attaches the components of a unit or skill object, whose entity must exist in the frame.</summary>
    public static void AttachTo(EntityView view)
    {
        // The first match wins, so a pooled view is treated as an object whatever data its entity
        // has. Scenery takes what no test recognises.
        if (view is PooledEntityView) AttachToObject(view);
        else if (view.Has<CharacterData>()) AttachToUnit(view);
        else if (view.Has<Fruit>()) view.Attach(new FruitAnimation());
        else if (view.Has<Sim.Grass>()) view.Attach(new Grass());
        else if (view.Has<MovablePassage>()) view.Attach(new Gate());
        else view.Attach(new Scenery());
    }

    /// <summary>
    /// The entity must have CharacterData, because its type is read below without another check.
    /// </summary>
    static void AttachToUnit(EntityView view)
    {
        view.Attach(new FogOfWarClient());
        view.Attach(new AnimationSystem());
        view.Attach(new InvisibleManager());
        view.Attach(new CharacterUIMain());
        view.Attach(new StateEffects());
        view.Attach(new HitReaction());
        view.Attach(new HitSounds());
        if (view.Has<PlayerData>() || view.Has<TowerData>()) view.Attach(new CharacterSound());
        // This tests the unit's type, not TowerData as above. A Base without TowerData or
        // PlayerData would get the range warning but no CharacterSound.
        if (view.Get<CharacterData>().Type is UnitType.Tower or UnitType.Base) view.Attach(new RangeWarningUI());
        // Units without a player, such as towers, are complete here. What follows is for heroes
        // only.
        if (!view.Has<PlayerData>()) return;
        if (GolemGrowView.IsFor(view)) view.Attach(new GolemGrowView());
        view.Attach(new PlayCommonSfx());
        view.Attach(new GoldEffect());
    }

    static void AttachToObject(EntityView view)
    {
        view.Attach(new FogOfWarClient());
        view.Attach(new EffectManager());
        view.Attach(new ItemRotation());
        view.Attach(new ItemBezierCurve());
        view.Attach(new Jump());
        view.Attach(new ChainItem());
        view.Attach(new ItemPlaySfx());
        view.Attach(new FadeOut());
        view.Attach(new ProjectileSize());
        view.Attach(new AutoSwitchAnimation());
        // ClipPlayer must be set by now, since the look of its puppet decides which components are
        // added.
        foreach (var component in LookComponent.CreateFor(view.ClipPlayer!.Puppet)) view.Attach(component);
        bool isArea = PooledEntityView.KindOf(view.ClipPlayer.Puppet) == EffectKind.Area;
        // Has to follow the loop: the look may already have brought a ScaleWithCollider, and an
        // area effect should not get a second one.
        if (isArea && view.GetComponent<ScaleWithCollider>() == null) view.Attach(new ScaleWithCollider());
    }
}
