using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Handles keys, stick and camera for every rendered frame, and updates aim, cooldowns and portraits.
/// </summary>
public sealed partial class InputManager
{
    static readonly Key[] skillKeys = [Key.Q, Key.W, Key.E], levelKeys = [Key.D1, Key.D2, Key.D3];

    protected override void OnUpdate(float time)
    {
        if (GameManager.Instance is { IsGameEnded: true })                      // the result screen uses the keys now
        {
            (inputUV, curPressedSkillId) = (Vector2.Zero, None);
            Indicator.Instance?.Hide();
            return;
        }
        ReadKeys();
        if (Cloud.Connectivity.IsMatchStalled) DropPendingInput();
        if (pressedSkillId == None) pressedSkillId = curPressedSkillId;
        inputUV = Walk();
        if (CustomLayout.isCustomLayout) return;
        MoveCamera();
        if (MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame
            || !frame.Has<CharacterData>(entity)) return;
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        Rest(time, unit);
        RepeatAttack(frame, time);
        bool isControlled = Lock(frame, unit);
        UpdateAim(frame);
        UpdateIndicator();
        UpdateLevelUps(unit);
        UpdateCooldowns(frame, unit, isControlled);
        UpdatePortraits(frame, unit);
        canceller.Refresh();
    }

    void ReadKeys()
    {
        if (App.Keys.IsPressed(Key.Space)) OnAttackPressed(attackButton);
        if (App.Keys.IsReleased(Key.Space) && curPressedSkillId == Attack) curPressedSkillId = None;
        for (int i = 0; i < 3; i++)
        {
            if (App.Keys.IsPressed(skillKeys[i]) && skillButtons[i].GetActiveState())
            {
                Cast(i);
                specialEffects[i].ShowActivateEffect();
                ShowMissedRange(i);
            }
            if (App.Keys.IsPressed(levelKeys[i]) && skillLevelUpButtons[i].Node.Visible && !CustomLayout.isCustomLayout)
                OnSkillLevelUpReleased(i);
        }
        if (App.Keys.IsPressed(Key.R) && recoveryButton.GetActiveState()) isRecovery = true;
        if (App.Keys.IsPressed(Key.B)) isBackToCity = true;
    }

    /// <summary>
    /// Repeats a held attack. The hero may have been moved away, stunned, or without an opponent in the meantime.
    /// </summary>
    void RepeatAttack(Frame frame, float time)
    {
        strikeWait -= time;
        if (curPressedSkillId == Attack && strikeWait <= 0 && frame.Has<Abilities>(entity)
            && !frame.Get<Abilities>(entity).IsAutoAttack) Strike();
    }

    Vector2 Walk()
    {
        if (IgnoresMovement) return Vector2.Zero;
        if (inputMove.isFingerDown) return inputMove.direction.LengthSquared() > WalkFrom
            ? inputMove.direction : Vector2.Zero;
        Vector2 keys = new(Axis(Key.Right, Key.Left), Axis(Key.Up, Key.Down));
        return keys == Vector2.Zero ? keys : Vector2.Normalize(keys) * .9f;
    }

    int Axis(Key more, Key less) => (App.Keys.IsDown(more) ? 1 : 0) - (App.Keys.IsDown(less) ? 1 : 0);

    void MoveCamera()
    {
        if (TopDownCameraController.Instance is not { } camera) return;
        if (isScreenView)
        {
            MoveScreen(camera);
            return;
        }
        if (MatchSimulation.Mode == RunMode.Replay) return;
        var stick = cornerMove.isFingerDown ? cornerMove : cornerMove2.isFingerDown ? cornerMove2 : null;
        if (stick == null)
        {
            camera.StopMoveCamera(false);
            return;
        }
        var movement = stick.direction * dragFieldSensitivity;
        camera.StartMoveCamera(GameManager.Instance?.isMirrorFlip == true ? -movement.X : movement.X, movement.Y,
            false);
    }

    /// <summary>
    /// Disables the skills of a hero that is stunned or busy. A skill that is held is dropped with its aim.
    /// </summary>
    unsafe bool Lock(Frame frame, in CharacterData unit)
    {
        bool isControlled = unit.PlayerState
            is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable or PlayerState.Silenced or PlayerState.Disappear
            || frame.Has<Abilities>(entity) && frame.Get<Abilities>(entity).IsDisableOtherAbility(frame);
        for (int i = 0; i < 3; i++)
        {
            var ability = isControlled ? frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Skill_1 + i) : null;
            bool isLocked = ability != null && !ability->UnControlled;
            specialEffects[i].SetNonRelease(isLocked);
            if (isLocked && skillButtons[i].GetActiveState()) skillButtons[i].SetActiveState(false);
        }
        return isControlled;
    }

    void UpdateAim(Frame frame)
    {
        if (curPressedSkillId is None or Attack)
        {
            curSkillMakerPos = Vector2.Zero;
            return;
        }
        var stick = skillButtons[curPressedSkillId].direction;
        float range = RangeOf(frame, curPressedSkillId);
        if (range == 0)
        {
            curSkillMakerPos = stick;
            return;
        }
        if (stick.LengthSquared() > DragFrom) curDragSkillId = curPressedSkillId;
        curSkillMakerPos = curDragSkillId == None ? Vector2.Zero : stick * range;
    }

    unsafe float RangeOf(Frame frame, int skill)
    {
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Skill_1 + skill);
        if (ability == null) return 0;
        return RangeOf(aimedSkillId == skill ? aimed : ability->Data);      // its strengthened form may reach farther
    }

    static float RangeOf(in AbilityData data) => data.Field switch
    {
        AbilityData.SKILLSHOT => data.SkillShot.AttackRange.ToFloat(),
        AbilityData.RANGESKILL => data.RangeSkill.AttackRange.ToFloat(),
        _ => 0,
    };

    void UpdateLevelUps(in CharacterData unit)
    {
        ref readonly var levels = ref unit.InputInfo;
        HeroMovementSystem.GetCurMaxSkillLevel(unit.Level + 1, out int most1, out int most2, out int most3);
        bool canLearn = unit.HasSkillPoint;
        bool canLearnOthers = canLearn && !LearnsOnlyFirstSkill;
        ReadOnlySpan<bool> shown =
            [canLearn && levels.Skill1Level < most1, canLearnOthers && levels.Skill2Level < most2,
                canLearnOthers && levels.Skill3Level < most3];
        for (int i = 0; i < 3; i++) skillLevelUpButtons[i].Node.Visible = shown[i];
        specialEffects.ShowSkillLevelUpButtonEffects(shown);
    }

    unsafe void UpdateCooldowns(Frame frame, in CharacterData unit, bool isControlled)
    {
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        for (int i = 0; i < 3; i++)
        {
            int level = i == 0 ? unit.InputInfo.Skill1Level
                : i == 1 ? unit.InputInfo.Skill2Level : unit.InputInfo.Skill3Level;
            var ability = level > 0 ? abilities.GetAbility(frame, AbilityType.Skill_1 + i) : null;
            if (ability == null && skillButtons[i].GetActiveState()) skillButtons[i].SetActiveState(false);
            Fp left = ability != null ? ability->TimeControl.Time : 0;
            specialEffects[i].SetLevel(level);
            specialEffects[i].UpdateCooldown(left, left > 0 ? WholeCooldown(*ability, unit) : 0, unit.IsDead);
            Fp whole = 0, lasts = ability != null ? Lasts(*ability, out whole) : 0;
            specialEffects[i].ShowDuration(lasts, whole);
            if (UpdateButton(skillButtons[i], left, ability != null && !isControlled))
                specialEffects[i].ShowReadyEffect();
        }
        Fp heal = abilities.Recovery.TimeControl.Time;
        UpdateButton(recoveryButton, heal, true);
        recoveryButtonMask.Visible = heal > 0;
        recoveryButtonMask.Fill = Math.Min(1, Fp.SafeDiv(heal, abilities.Recovery.TimeControl.Cooldown).ToFloat());
    }

    /// <summary>Returns the seconds for which a skill still changes the hero, or 0.</summary>
    static Fp Lasts(in Ability ability, out Fp whole)
    {
        var parts = ability.CompositeAnimation;
        whole = parts.StartAnimationTime + parts.LoopAnimationTime;
        return !parts.IsEnabled || ability.StrengthenAbilityType == AbilityType.None ? 0
            : parts.State == CompositeAnimationState.Start ? ability.AnimationPlayTime + parts.LoopAnimationTime
            : parts.State == CompositeAnimationState.Loop ? ability.AnimationPlayTime : 0;
    }

    /// <summary>Returns the cooldown that the skill would have if it had just been used.</summary>
    static Fp WholeCooldown(in Ability ability, in CharacterData unit)
    {
        var cooldown = ability.TimeControl;
        cooldown.Reset(false, ability.ReductionFactor, ability.Type, unit);
        return cooldown.Time;
    }

    /// <summary>Returns whether the button has just become ready.</summary>
    static bool UpdateButton(UniversalButton button, Fp left, bool mayBeActive)
    {
        int seconds = left > 0 ? left.CeilToInt : 0;
        if (seconds > 0)
        {
            button.SetText(Numbers.Format(seconds));
            if (button.GetActiveState()) button.SetActiveState(false);
            return false;
        }
        if (button.GetActiveState()) return false;
        button.SetText("");
        if (mayBeActive) button.SetActiveState(true);
        return mayBeActive;
    }

    void UpdatePortraits(Frame frame, in CharacterData unit)
    {
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        for (int i = 0; i < portraits.Length; i++)
        {
            var portrait = portraits[i];
            bool wasVisible = portrait.Visible;
            portrait.Visible = isShowPortraitLock && !unit.IsDead && i < GameManager.EnemyHeroes.Count
                && frame.Open(abilities.TargetInView).Contains(GameManager.EnemyHeroes[i])
                && frame.Has<CharacterData>(GameManager.EnemyHeroes[i]);
            if (!portrait.Visible) continue;
            if (!wasVisible) portrait.Find<Widget>("portraitImgs").Look = "face/"
                + HeroLooks.FolderOf(GameManager.EnemyHeroes[i]);
            ref readonly var health = ref frame.Get<CharacterData>(GameManager.EnemyHeroes[i]).BaseStats.Health;
            float share = Fp.SafeDiv(health.Value, health.MaxValue).ToFloat();
            bool isLocked = abilities.LockTarget == GameManager.EnemyHeroes[i];
            var bar = portrait.Find<Widget>("portraitHealthBars");
            (bar.Fill, bar.Look) = (share, share < .2f ? "redPortraitHealthBar" : "bluePortraitHealthBar");
            portrait.Find("portraitBgs").Alpha = isLocked ? .8f : .5f;
            portrait.Find("portraitImgs").Alpha = bar.Alpha = isLocked ? 1 : .5f;
        }
    }
}
