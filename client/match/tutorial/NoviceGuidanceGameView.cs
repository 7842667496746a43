using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Sim.TutorialLesson;

namespace Velmora.Client.Match;

/// <summary>
/// The tutorial, a player's first match. Its eleven lessons lead from the first purchase to the fall of the palace.
/// Each lesson shows what to do and waits until the player has done it. For most lessons, the match reports a milestone
/// when this has happened.
/// </summary>
public sealed partial class NoviceGuidanceGameView : Component
{
    /// <summary>
    /// How far a pointing paw moves, in canvas units. The teacher avoids this whole area. Otherwise it would have to
    /// move whenever a paw does.
    /// </summary>
    const float PawMovement = 20;

    Node tipsObj = null!;                               // the line at the top that says what to do
    Widget tipsTxt = null!;
    Node softMask = null!;                              // darkens the screen, except for the button of the lesson
    Node arrow = null!, skipTutorialObj = null!, killMessage = null!;

    /// <summary>Groups of paws, which show where to tap or in which direction to swipe.</summary>
    Node handClick = null!, handMoveRight = null!, handMoveLeft = null!;

    /// <summary>Let players swipe anywhere on the screen: to walk, and to look around.</summary>
    SwipeMask step3Mask = null!, step7Mask = null!;
    AnalogStick cameraStick = null!;
    TutorialEmergencyButtons emergencyButtons = null!;
    StatisticsView statisticsView = null!;
    InputManager controls = null!;
    EntityRef localEntity;

    static TutorialController Teacher => TutorialController.instance!;

    /// <summary>Adds the tutorial to a match, hidden until play begins.</summary>
    public static void AddTo(GameScene scene)
    {
        var screen = scene.Root.Add(scene.App.Screens.Build("tutorial"));
        screen.Attach(new TutorialLoader());
        screen.Attach(new TutorialController());
        var view = screen.Find("noviceGuidanceView");
        view.Visible = false;
        view.Attach(new NoviceGuidanceGameView());
        scene.App.Prerenderer.PreparePanel(screen);
    }

    protected override void OnCreate()
    {
        controls = InputManager.Instance!;
        var screen = Node.Parent!;
        arrow = Node.Find("arrow");
        tipsObj = Node.Find("tipsObj");
        tipsTxt = Node.Find<Widget>("tipsTxt");
        handClick = Node.Find("handClick");
        handMoveRight = Node.Find("handMoveRight");
        handMoveLeft = Node.Find("handMoveLeft");
        foreach (var hand in Node.FindAll<Widget>("tap")) GestureHints.Tap(hand);
        foreach (var hand in Node.FindAll<Node>("swipe")) GestureHints.Swipe(hand);
        GestureHints.Drift(arrow);
        softMask = screen.Find("softMask");
        softMask.Visible = false;
        step3Mask = screen.Find("step3Mask").Attach(new SwipeMask(controls.inputMove));
        cameraStick = Scene.Root.Find("cameraCornerMove").GetComponent<AnalogStick>()!;
        step7Mask = screen.Find("step7Mask").Attach(new SwipeMask(cameraStick));
        killMessage = Scene.Root.Find("KillMessage");
        emergencyButtons = new(controls.recoveryButton.Node, controls.backToCityButton.Node,
            Scene.Root.Find("settingBtn"));
        screen.Find("hiddenBtn").AddBehind(emergencyButtons);
        statisticsView = Scene.Root.GetComponentInChildren<StatisticsView>()!;
        skipTutorialObj = Node.Find("skipTutorialObj");
        ((Widget)skipTutorialObj).Clicked += OnSkipTutorial;
        // The mask has a hole above the button of a lesson. The hole only passes on clicks, so touches never reach the
        // button.
        Scene.Root.Find<Widget>("Atk0").Clicked += OnStepAttack;
        Scene.Root.Find<Widget>("Skill0").Clicked += OnStepReleaseSkill;
        Scene.Root.Find<Widget>("LevelUpSkill0").Clicked += OnStepSkillLevelUp;
        Scene.Root.Find<Widget>("lessonSpot").Clicked += Scene.Root.GetComponentInChildren<Shop>()!.BuyOffered;
    }

    protected override void OnStart()
    {
        localEntity = GameManager.GetLocalPlayer();
        MatchSimulation.Session!.Events.Subscribe<EventNoviceGuidanceStep>(this, e => OnNoviceGuidanceStep(e));
        MatchSimulation.Session.Events.Subscribe<EventChangesHealth>(this, e => OnChangesHealth(e));
        TutorialEvents.OnTutorialNext += OnTutorialNext;
        Teacher.AreasToKeepVisible = () =>
        {
            var hints = Node.FindAll<Node>("tap").Concat(Node.FindAll<Node>("swipe")).Append(skipTutorialObj);
            return hints.Where(static hint => hint.IsShown)
                .Select(static hint => hint.Bounds.Enlarge(PawMovement)).Append(GetHeroArea());
        };
        TutorialLoader.instance!.Load("NoviceGuidanceGame", sendLoadedEvent: true);
    }

    protected override void OnDestroy()
    {
        TutorialEvents.OnTutorialNext -= OnTutorialNext;
        MatchSimulation.Session?.Events.Unsubscribe(this);
    }

    protected override void OnShow()
    {
        step = Buy;
        ShowPaws(NoLesson);
        ShowStepAfter(2);
        DisableBots(true);
    }

    /// <summary>Returns the area of the screen with the hero and the units around it.</summary>
    Box GetHeroArea()
    {
        const float halfWidth = 2.4f, heightBelowFeet = .5f;
        if (GameManager.GetEntityTransform(localEntity) is not { } hero) return default;
        var world = hero.World;
        var feet = world.Bounds.Position + world.ToCanvas(hero.Ground);
        return new(feet.X - halfWidth * world.Unit, feet.Y - hero.BarTop, halfWidth * 2 * world.Unit,
            hero.BarTop + heightBelowFeet * world.Unit);
    }

    void DisableBots(bool areDisabled)
    {
        var toggle = new UEvent(EventTypeName.AI_DISABLE_TOGGLE, new BoolData(areDisabled));
        ObjectEventDispatcher.dispatcher.DispatchEvent(toggle, this);
    }

    void OnSkipTutorial() => LocalInputNew.SendCommand(new NoviceGuidanceCommand());

    /// <summary>Called when the player has tapped the attack button through the hole in the mask.</summary>
    void OnStepAttack()
    {
        if (!isTutorial) return;
        controls.attackButton.onPointerDown!(InputManager.Attack);
        controls.attackButton.onPointerUp!(InputManager.Attack);
    }

    void OnStepReleaseSkill()
    {
        if (isTutorial) controls.skillButtons[0].onActivateSkill!(0);
    }

    void OnStepSkillLevelUp()
    {
        if (isTutorial) controls.skillLevelUpButtons[0].onPointerUp!(0);
    }
}
