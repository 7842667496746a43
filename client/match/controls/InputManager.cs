using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The controls of a match and their current input. <see cref="LocalInputNew"/> reads and resets the input once per
/// tick, and sends it to the simulation.
/// </summary>
public sealed partial class InputManager : Component
{
    /// <summary>IDs of controls: 0 to 2 are the skills, 3 is the attack.</summary>
    public const int Attack = 3, None = -1;
    const float MinWalkInputSquared = .02f, MinDragInputSquared = .1f;

    /// <summary>Seconds between two attacks that a held button requests.</summary>
    const float AttackRequestPause = .3f;

    static readonly SingletonComponent<InputManager> instance = new();
    public static InputManager? Instance { get => instance.Value; private set => instance.Value = value; }

    // ---- the current input

    sealed class PendingInput
    {
        public Vector2 inputUV, skillPos;
        public int skillId = None, levelUpSkillId = None, pressedSkillId = None, cancelSkillId = None,
            portraitLockId = None;
        public bool isBackToCity, isRecovery, isAttackMinion, isAttackTowerBase;

        /// <summary>Presses that wait for the next ticks, because each tick takes only one attack or skill.</summary>
        public readonly Queue<(int Control, Vector2 Aim)> WaitingPresses = [];
    }

    static readonly PerGame<PendingInput> pendingInput = new(static () => new());

    /// <summary>Direction in which the hero walks: x to the right, y up the screen.</summary>
    public static ref Vector2 inputUV => ref pendingInput.Value.inputUV;

    /// <summary>
    /// Where a released skill was aimed, in ground units from the hero: x to the right, y up the screen.
    /// </summary>
    public static ref Vector2 skillPos => ref pendingInput.Value.skillPos;

    /// <summary>The skill or attack that the next tick casts.</summary>
    public static ref int skillId => ref pendingInput.Value.skillId;

    /// <summary>The skill that the player learns or improves.</summary>
    public static ref int levelUpSkillId => ref pendingInput.Value.levelUpSkillId;

    /// <summary>The skill or attack whose button is held.</summary>
    public static ref int pressedSkillId => ref pendingInput.Value.pressedSkillId;

    /// <summary>The skill whose button was released over the cancel area.</summary>
    public static ref int cancelSkillId => ref pendingInput.Value.cancelSkillId;

    /// <summary>The slot of the opponent whose portrait the player has tapped, to attack this opponent.</summary>
    public static ref int portraitLockId => ref pendingInput.Value.portraitLockId;

    /// <summary>Whether the player wants to return to the base.</summary>
    public static ref bool isBackToCity => ref pendingInput.Value.isBackToCity;

    /// <summary>Whether the player wants to heal their hero.</summary>
    public static ref bool isRecovery => ref pendingInput.Value.isRecovery;

    /// <summary>Whether the player only wants to attack minions, or only towers and the palace.</summary>
    public static ref bool isAttackMinion => ref pendingInput.Value.isAttackMinion;
    public static ref bool isAttackTowerBase => ref pendingInput.Value.isAttackTowerBase;

    /// <summary>Clears what the last tick has taken. If another press is waiting, the next tick takes it.</summary>
    public static void ResetInput()
    {
        pressedSkillId = cancelSkillId = portraitLockId = None;
        bool isWaiting = pendingInput.Value.WaitingPresses.TryDequeue(out var nextPress);
        (skillId, skillPos) = isWaiting ? nextPress : (None, Vector2.Zero);
    }

    /// <summary>Drops input that hasn't been sent, because it would no longer do what the player meant.</summary>
    static void DropPendingInput()
    {
        pendingInput.Value.WaitingPresses.Clear();
        ResetInput();
        isBackToCity = isRecovery = false;
    }

    /// <summary>Requests a skill or attack. It is cast in the next free tick.</summary>
    static void Cast(int control, Vector2 aim = default)
    {
        if (skillId == None)
        {
            skillId = control;
            skillPos = aim;
        }
        else if (skillId != control && pendingInput.Value.WaitingPresses.All(press => press.Control != control))
            pendingInput.Value.WaitingPresses.Enqueue((control, aim));
    }

    // ---- the controls

    public AnalogStick inputMove = null!;                                   // the stick for walking
    public UniversalButton[] skillButtons = [], skillLevelUpButtons = [];
    public UniversalButton attackButton = null!, towerBaseAttackButton = null!, minionAttackButton = null!,
        backToCityButton = null!, recoveryButton = null!;
    AnalogStick cornerMove = null!, cornerMove2 = null!;                    // the two buttons for looking around
    SkillCanceller canceller = null!;
    Widget[] portraits = [];
    Widget recoveryButtonMask = null!;

    UniversalButton[] AttackButtons => [attackButton, towerBaseAttackButton, minionAttackButton];

    int curPressedSkillId = None;                       // the skill or attack whose button is held
    int curDragSkillId = None;                          // that skill, if the player has aimed it
    Vector2 curSkillMakerPos;                           // where the held skill is aimed, in ground units from the hero
    bool isShowPortraitLock;                            // whether to show portraits of opponents that can be attacked
    bool isShowAttackIndicator = true;                  // whether to show the range while an attack button is held
    float dragFieldSensitivity = 1;
    float attackRequestWait;                            // seconds until a held button requests the next attack
    EntityRef entity;                                   // the local hero

    /// <summary>
    /// Whether the stick and the keys don't move the hero, because the tutorial teaches something else first.
    /// </summary>
    public bool IgnoresMovement { get; set; }

    /// <summary>Whether only the first skill can be learned, because the tutorial explains that skill.</summary>
    public bool LearnsOnlyFirstSkill { get; set; }

    public MobileControllerSpecialEffects specialEffects { get; private set; } = null!;

    protected override void OnCreate()
    {
        Instance = this;
        DropPendingInput();
        inputUV = default;
        levelUpSkillId = None;
        isAttackMinion = isAttackTowerBase = false;
        Node.Attach(new Listener(EventTypeName.CHANGE_PORTRAIT_LOCK, ChangePortraitLock));
        Node.Attach(new Listener(EventTypeName.CHANGE_ATTACK_INDICATOR, ChangeAttackIndicator));
        Node.Attach(new Listener(EventTypeName.CHANGE_ANALOG_MODE, ChangeAnalogMode));
        Node.Attach(new Listener(EventTypeName.CHANGE_DRAG_FIELD_SENSITIVITY, ChangeDragSensitivity));
        Node.Attach(new Listener(EventTypeName.CONTROLLER_TOGGLE, ToggleController));
        specialEffects = Node.Attach(new MobileControllerSpecialEffects());
        CreateControls();
        SubscribeToSkillData();
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void ChangePortraitLock(UEvent e) => isShowPortraitLock = GetNumber(e) == 1;
    void ChangeAttackIndicator(UEvent e) => isShowAttackIndicator = GetNumber(e) == 1;
    void ChangeDragSensitivity(UEvent e) => dragFieldSensitivity = GetNumber(e);
    void ToggleController(UEvent e) => Node.Find("MobileController").Alpha = ((BoolData)e.eventParams!).value ? 1 : 0;

    void ChangeAnalogMode(UEvent e)
    {
        if (GetNumber(e) is 0 or 1 or 2) inputMove.analogMode = (AnalogMode)GetNumber(e);
    }

    static float GetNumber(UEvent e) => ((FloatData)e.eventParams!).value;

    /// <param name="configure">sets the fields that the control already needs in OnCreate</param>
    T CreateControl<T>(string id, int index, Action<T>? configure = null) where T : UniversalButton, new()
    {
        var control = new T { btnIndex = index };
        configure?.Invoke(control);
        return Node.Find(id).Attach(control);
    }

    void CreateControls()
    {
        canceller = Node.Find("SkillCancel").Attach(new SkillCanceller());
        void MakeAimable(UniversalButton button, string aimer)
        {
            button.isAimable = true;
            button.aimer = Node.Find(aimer);
            button.pointer = button.aimer.Find("pointer");
            button.skillCanceller = canceller;
            canceller.associateBtns.Add(button);
        }

        inputMove = CreateControl<AnalogStick>("DPadOuter", 0, stick =>
        {
            stick.aimer = Node.Find("stickAimer");
            stick.pointer = stick.aimer.Find("pointer");
            stick.directionalPointer = Node.Find<Widget>("directionalPointer");
            stick.dpadInner = Node.Find("dpadInner");
            stick.dpadCosmetic = Node.Find("DPadInner");
        });
        cornerMove = CreateControl<AnalogStick>("cameraCornerMove", 0);
        cornerMove2 = CreateControl<AnalogStick>("cameraCornerMove2", 0);
        skillButtons = [.. Enumerable.Range(0, 3)
            .Select(i => CreateControl<UniversalButton>("Skill" + i, i, b => MakeAimable(b, "skillAimer" + i)))];
        skillLevelUpButtons = [.. Enumerable.Range(0, 3)
            .Select(i => CreateControl<UniversalButton>("LevelUpSkill" + i, i))];
        attackButton = CreateControl<UniversalButton>("Atk0", Attack);
        towerBaseAttackButton = CreateControl<UniversalButton>("Atk1", Attack);
        minionAttackButton = CreateControl<UniversalButton>("Atk2", Attack);
        // These two buttons also get a cancel area, because a button without one never reports its activation.
        backToCityButton = CreateControl<UniversalButton>("Optional0", 0, b => MakeAimable(b, "optionalAimer0"));
        recoveryButton = CreateControl<UniversalButton>("Optional1", 0, b => MakeAimable(b, "optionalAimer1"));
        recoveryButtonMask = Node.Find<Widget>("recoveryButtonMask");
        portraits = [.. Enumerable.Range(0, 3).Select(i => Node.Find<Widget>("Portrait" + i))];
        if (MatchSimulation.IsWatching)
        {
            UniversalButton[] buttons =
                [.. skillButtons, .. skillLevelUpButtons, .. AttackButtons, backToCityButton, recoveryButton];
            foreach (var button in buttons) button.Node.Visible = false;
            return;
        }

        foreach (var button in skillButtons)
        {
            button.onPointerDown = OnSkillButtonPressed;
            button.onActivateSkill = OnActivateSkill;
            button.onCancelSkill = i => cancelSkillId = i;
            button.onPointerUp = OnSkillButtonReleased;
            button.SetActiveState(false);
            button.SetText("");
        }
        foreach (var button in skillLevelUpButtons) button.onPointerUp = OnSkillLevelUpReleased;
        foreach (var button in AttackButtons)
        {
            button.onPointerDown = _ => OnAttackPressed(button);
            button.onPointerUp = _ => curPressedSkillId = None;
        }
        backToCityButton.onActivateSkill = _ => isBackToCity = true;
        recoveryButton.onActivateSkill = _ => isRecovery = true;
        for (int i = 0; i < portraits.Length; i++)
        {
            int index = i;
            portraits[i].Visible = false;
            portraits[i].Clicked += () => OnPortraitClick(index);
        }
    }

    // ---- presses

    void OnSkillButtonPressed(int i)
    {
        ReleaseOtherButtons(skillButtons[i]);         // must come first, because it clears curPressedSkillId
        curPressedSkillId = pressedSkillId = i;
        specialEffects.SkillButtonPressed(i);
    }

    /// <summary>Releases all other buttons, because only one can be held at a time.</summary>
    void ReleaseOtherButtons(UniversalButton pressedButton)
    {
        foreach (var button in (UniversalButton[])[.. skillButtons, .. AttackButtons])
            if (button != pressedButton) button.Cancel();
    }

    void OnActivateSkill(int i)
    {
        Cast(i, curSkillMakerPos);
        specialEffects[i].ShowActivateEffect();
        ShowMissedRange(i);
    }

    void OnSkillButtonReleased(int i)
    {
        curPressedSkillId = curDragSkillId = None;
        skillButtons[i].direction = Vector2.Zero;
        specialEffects.SkillButtonReleased(i);
    }

    void OnSkillLevelUpReleased(int i)
    {
        levelUpSkillId = i;
        specialEffects[i].ShowLvlupEffect();
    }

    void OnAttackPressed(UniversalButton pressedButton)
    {
        ReleaseOtherButtons(pressedButton);
        curPressedSkillId = pressedSkillId = Attack;
        isAttackMinion = pressedButton == minionAttackButton;
        isAttackTowerBase = pressedButton == towerBaseAttackButton;
        if (isAttackMinion) specialEffects.MinionAttackPressed();
        else if (isAttackTowerBase) specialEffects.TowerBaseAttackPressed();
        else specialEffects.AttackPressed();
        RequestAttack();
        ShowMissedRange(Attack);
    }

    void RequestAttack()
    {
        Cast(Attack);
        attackRequestWait = AttackRequestPause;
    }

    public unsafe void OnPortraitClick(int index)
    {
        if (CustomLayout.isCustomLayout) return;
        Cast(Attack);
        (isAttackMinion, isAttackTowerBase) = (false, false);
        if (index >= GameManager.EnemyHeroes.Count || MatchSimulation.Predicted is not { } frame) return;
        var player = frame.Find<PlayerData>(GameManager.EnemyHeroes[index]);
        if (player != null) portraitLockId = player->Player.Slot;
    }

    /// <summary>Called when the view of the local hero has appeared.</summary>
    public void Init(EntityRef hero)
    {
        entity = hero;
        specialEffects.SetHero(hero);
    }
}
