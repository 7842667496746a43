using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The controls of a match and their current input. <see cref="LocalInputNew"/> reads and resets the
/// input once per tick. Nothing here writes to the simulation.
/// </summary>
public sealed partial class InputManager : Component
{
    public const int Attack = 3, None = -1;
    const float WalkFrom = .02f, DragFrom = .1f;

    /// <summary>Seconds between two attacks that a held button requests.</summary>
    const float StrikePause = .3f;

    static readonly SingletonComponent<InputManager> instance = new();
    public static InputManager? Instance { get => instance.Value; private set => instance.Value = value; }

    // ---- the current input

    sealed class Pressed
    {
        public Vector2 inputUV, skillPos;
        public int skillId = None, levelUpSkillId = None, pressedSkillId = None, cancelSkillId = None,
            portraitLockId = None;
        public bool isBackToCity, isRecovery, isAttackMinion, isAttackTowerBase;

        /// <summary>Presses that wait for the next ticks, because each tick takes only one attack or skill.</summary>
        public readonly Queue<(int Control, Vector2 Aim)> Waiting = [];
    }

    static readonly PerGame<Pressed> pressed = new(static () => new());

    /// <summary>Direction in which the hero walks: x to the right, y up the screen.</summary>
    public static ref Vector2 inputUV => ref pressed.Value.inputUV;

    /// <summary>
    /// Where a released skill was aimed, in ground units from the hero: x to the right, y up the screen.
    /// </summary>
    public static ref Vector2 skillPos => ref pressed.Value.skillPos;

    public static ref int skillId => ref pressed.Value.skillId;
    public static ref int levelUpSkillId => ref pressed.Value.levelUpSkillId;
    public static ref int pressedSkillId => ref pressed.Value.pressedSkillId;
    public static ref int cancelSkillId => ref pressed.Value.cancelSkillId;
    public static ref int portraitLockId => ref pressed.Value.portraitLockId;
    public static ref bool isBackToCity => ref pressed.Value.isBackToCity;
    public static ref bool isRecovery => ref pressed.Value.isRecovery;
    public static ref bool isAttackMinion => ref pressed.Value.isAttackMinion;
    public static ref bool isAttackTowerBase => ref pressed.Value.isAttackTowerBase;

    public static void ResetInput()
    {
        pressedSkillId = cancelSkillId = portraitLockId = None;
        bool isWaiting = pressed.Value.Waiting.TryDequeue(out var next);
        (skillId, skillPos) = isWaiting ? next : (None, Vector2.Zero);
    }

    /// <summary>Drops input that hasn't been sent. It would arrive too late to do what the player meant.</summary>
    static void DropPendingInput()
    {
        pressed.Value.Waiting.Clear();
        ResetInput();
        isBackToCity = isRecovery = false;
    }

    static void Cast(int control, Vector2 aim = default)
    {
        if (skillId == None) (skillId, skillPos) = (control, aim);
        else if (skillId != control && pressed.Value.Waiting.All(press => press.Control != control))
            pressed.Value.Waiting.Enqueue((control, aim));
    }

    // ---- the controls

    public AnalogStick inputMove = null!;
    public UniversalButton[] skillButtons = [], skillLevelUpButtons = [];
    public UniversalButton attackButton = null!, towerBaseAttackButton = null!, minionAttackButton = null!,
        backToCityButton = null!, recoveryButton = null!;
    AnalogStick cornerMove = null!, cornerMove2 = null!;
    SkillCanceller canceller = null!;
    Widget[] portraits = [];
    Widget recoveryButtonMask = null!;

    UniversalButton[] AttackButtons => [attackButton, towerBaseAttackButton, minionAttackButton];

    int curPressedSkillId = None, curDragSkillId = None;
    Vector2 curSkillMakerPos;
    bool isShowPortraitLock, isShowAttackIndicator = true;
    float dragFieldSensitivity = 1, strikeWait;
    EntityRef entity;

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
        Wire();
        SubscribeToSkillData();
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void ChangePortraitLock(UEvent e) => isShowPortraitLock = Value(e) == 1;
    void ChangeAttackIndicator(UEvent e) => isShowAttackIndicator = Value(e) == 1;
    void ChangeDragSensitivity(UEvent e) => dragFieldSensitivity = Value(e);
    void ToggleController(UEvent e) => Node.Find("MobileController").Alpha = ((BoolData)e.eventParams!).value ? 1 : 0;

    void ChangeAnalogMode(UEvent e)
    {
        if (Value(e) is 0 or 1 or 2) inputMove.analogMode = (AnalogMode)Value(e);
    }

    static float Value(UEvent e) => ((FloatData)e.eventParams!).value;

    T Control<T>(string id, int index, Action<T>? set = null) where T : UniversalButton, new()
    {
        var control = new T { btnIndex = index };
        set?.Invoke(control);
        return Node.Find(id).Attach(control);
    }

    void Wire()
    {
        canceller = Node.Find("SkillCancel").Attach(new SkillCanceller());
        void Aimed(UniversalButton button, string aimer)
        {
            button.isAimable = true;
            button.aimer = Node.Find(aimer);
            button.pointer = button.aimer.Find("pointer");
            button.skillCanceller = canceller;
            canceller.associateBtns.Add(button);
        }

        inputMove = Control<AnalogStick>("DPadOuter", 0, stick =>
        {
            stick.aimer = Node.Find("stickAimer");
            stick.pointer = stick.aimer.Find("pointer");
            stick.directionalPointer = Node.Find<Widget>("directionalPointer");
            stick.dpadInner = Node.Find("dpadInner");
            stick.dpadCosmetic = Node.Find("DPadInner");
        });
        cornerMove = Control<AnalogStick>("cameraCornerMove", 0);
        cornerMove2 = Control<AnalogStick>("cameraCornerMove2", 0);
        skillButtons = [.. Enumerable.Range(0, 3)
            .Select(i => Control<UniversalButton>("Skill" + i, i, b => Aimed(b, "skillAimer" + i)))];
        skillLevelUpButtons = [.. Enumerable.Range(0, 3).Select(i => Control<UniversalButton>("LevelUpSkill" + i, i))];
        attackButton = Control<UniversalButton>("Atk0", Attack);
        towerBaseAttackButton = Control<UniversalButton>("Atk1", Attack);
        minionAttackButton = Control<UniversalButton>("Atk2", Attack);
        // These two buttons also get a cancel area, because a button without one never reports its activation.
        backToCityButton = Control<UniversalButton>("Optional0", 0, b => Aimed(b, "optionalAimer0"));
        recoveryButton = Control<UniversalButton>("Optional1", 0, b => Aimed(b, "optionalAimer1"));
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
        ReleaseOthers(skillButtons[i]);         // must come first, because it clears curPressedSkillId
        curPressedSkillId = pressedSkillId = i;
        specialEffects.SkillButtonPressed(i);
    }

    /// <summary>Releases all other buttons, because only one can be held at a time.</summary>
    void ReleaseOthers(UniversalButton pressed)
    {
        foreach (var button in (UniversalButton[])[.. skillButtons, .. AttackButtons])
            if (button != pressed) button.Cancel();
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

    void OnAttackPressed(UniversalButton pressed)
    {
        ReleaseOthers(pressed);
        curPressedSkillId = pressedSkillId = Attack;
        (isAttackMinion, isAttackTowerBase) = (pressed == minionAttackButton, pressed == towerBaseAttackButton);
        if (isAttackMinion) specialEffects.MinionAttackPressed();
        else if (isAttackTowerBase) specialEffects.TowerBaseAttackPressed();
        else specialEffects.AttackPressed();
        Strike();
        ShowMissedRange(Attack);
    }

    void Strike()
    {
        Cast(Attack);
        strikeWait = StrikePause;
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
