/*
 * Turns input into the state that the match reads, and then shows the hero's state on the
 * controls. OnUpdate first reads keys, walking direction and camera, which need no hero, and goes
 * on to aim, level-ups, cooldowns and portraits only if the predicted frame has the player's hero.
 * The two halves are linked through the buttons: the active and visible states set at the end of
 * one frame decide which keys ReadKeys accepts in the next. LockSkills and UpdateCooldowns both
 * change the active state, so the lock result is passed from the first to the second.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Handles keys, stick and camera for every rendered frame, and updates aim, cooldowns and portraits.
/// </summary>
public sealed partial class InputManager
{
    /// <summary>
    /// The index in both arrays is the skill number, which also selects the skill button, its
    /// effects and its level-up button.
    /// </summary>
    static readonly Key[] skillKeys = [Key.Q, Key.W, Key.E], levelKeys = [Key.D1, Key.D2, Key.D3];

    protected override void OnUpdate(float time)
    {
        if (GameManager.Instance is { IsGameEnded: true })                      // the result screen uses the same keys
        {
            inputUV = Vector2.Zero;
            curPressedSkillId = None;
            Indicator.Instance?.Hide();
            return;
        }
        ReadKeys();
        // Follows ReadKeys, so that requests from keys pressed in this frame are already there
        // when pending input is dropped.
        if (Cloud.Connectivity.IsMatchStalled) DropPendingInput();
        // Each tick clears pressedSkillId, but the button is still held.
        if (pressedSkillId == None) pressedSkillId = curPressedSkillId;
        inputUV = GetWalkDirection();
        if (CustomLayout.isCustomLayout) return;
        MoveCamera();
        // The camera has been moved by now, so it also works for somebody who only watches and has
        // no hero to control.
        if (MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame) return;
        if (!frame.Has<CharacterData>(entity)) return;
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        FadeUnusedControls(time, unit);
        RepeatAttack(frame, time);
        bool areSkillsLocked = LockSkills(frame, unit);
        UpdateAim(frame);
        UpdateIndicator();
        UpdateLevelUps(unit);
        UpdateCooldowns(frame, unit, areSkillsLocked);
        UpdatePortraits(frame, unit);
        canceller.Refresh();
    }

    void ReadKeys()
    {
        if (App.Keys.IsPressed(Key.Space)) OnAttackPressed(attackButton);
        // Compares with Attack first, so that letting go of Space doesn't end a skill that is held
        // at the same time.
        if (App.Keys.IsReleased(Key.Space) && curPressedSkillId == Attack) curPressedSkillId = None;
        for (int i = 0; i < 3; i++)
        {
            // The active state stems from UpdateCooldowns and LockSkills, so a key does nothing
            // for a skill that is unlearned, cooling down or locked.
            if (App.Keys.IsPressed(skillKeys[i]) && skillButtons[i].GetActiveState())
            {
                Cast(i);
                specialEffects[i].ShowActivateEffect();
                ShowMissedRange(i);
            }
            // UpdateLevelUps shows this button only while the skill can be learned, so its
            // visibility serves as the permission for the key too.
            if (App.Keys.IsPressed(levelKeys[i]) && skillLevelUpButtons[i].Node.Visible && !CustomLayout.isCustomLayout)
                OnSkillLevelUpReleased(i);
        }
        if (App.Keys.IsPressed(Key.R) && recoveryButton.GetActiveState()) isRecovery = true;
        if (App.Keys.IsPressed(Key.B)) isBackToCity = true;
    }

    /// <summary>
    /// Requests attacks while an attack button is held, unless the hero keeps attacking by itself. A hero no longer
    /// attacks by itself after it was stunned, was moved away or had no target.
    /// </summary>
    void RepeatAttack(Frame frame, float time)
    {
        // Counts down even if no attack button is held, so a wait that has run out in the meantime
        // doesn't delay the next hold.
        attackRequestWait -= time;
        if (curPressedSkillId != Attack || attackRequestWait > 0 || !frame.Has<Abilities>(entity)) return;
        if (!frame.Get<Abilities>(entity).IsAutoAttack) RequestAttack();
    }

    Vector2 GetWalkDirection()
    {
        if (IgnoresMovement) return Vector2.Zero;
        // A finger on the stick takes precedence over the keys. If it rests near the centre the
        // hero stands still, even while a walking key is down.
        if (inputMove.isFingerDown)
            return inputMove.direction.LengthSquared() > MinWalkInputSquared ? inputMove.direction : Vector2.Zero;
        // Opposite keys cancel each other out. Up and Right give (1, 1), which becomes about (.64,
        // .64); zero is returned as it is, because it has no direction to normalize.
        Vector2 keys = new(GetAxis(Key.Right, Key.Left), GetAxis(Key.Up, Key.Down));
        // Only the direction counts, but the length must be below 1.
        return keys == Vector2.Zero ? keys : Vector2.Normalize(keys) * .9f;
    }

    int GetAxis(Key positive, Key negative) =>
        (App.Keys.IsDown(positive) ? 1 : 0) - (App.Keys.IsDown(negative) ? 1 : 0);

    void MoveCamera()
    {
        if (TopDownCameraController.Instance is not { } camera) return;
        // While the map itself can be dragged, the whole-screen stick replaces the corner sticks,
        // also in a replay.
        if (isScreenView)
        {
            MoveScreen(camera);
            return;
        }
        if (MatchSimulation.Mode == RunMode.Replay) return;
        // The first corner stick wins if both are held. The second is also the fallback when
        // neither is, which then stops the camera below.
        var stick = cornerMove.isFingerDown ? cornerMove : cornerMove2;
        if (!stick.isFingerDown)
        {
            camera.StopMoveCamera(false);
            return;
        }
        var movement = stick.direction * dragFieldSensitivity;
        // On a mirrored map only the horizontal movement changes its sign: (2, 1) becomes (-2, 1).
        camera.StartMoveCamera(GameManager.Instance?.isMirrorFlip == true ? -movement.X : movement.X, movement.Y,
            false);
    }

    /// <summary>
    /// Disables the hero's skills while it is stunned or busy, except for skills that it can then use. Returns whether
    /// it is stunned or busy. A held skill is released without being used.
    /// </summary>
    unsafe bool LockSkills(Frame frame, in CharacterData unit)
    {
        bool isDisabled = unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable
            or PlayerState.Silenced or PlayerState.Disappear;
        bool areSkillsLocked = isDisabled
            || frame.Has<Abilities>(entity) && frame.Get<Abilities>(entity).IsDisableOtherAbility(frame);
        for (int i = 0; i < 3; i++)
        {
            bool isLocked = areSkillsLocked
                && IsLockable(frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Skill_1 + i));
            specialEffects[i].SetNonRelease(isLocked);
            // Only switches buttons off. UpdateCooldowns switches them on again once the lock has
            // ended and no cooldown remains.
            if (isLocked && skillButtons[i].GetActiveState()) skillButtons[i].SetActiveState(false);
        }
        return areSkillsLocked;
    }

    /// <summary>Returns whether the hero can't use this skill while it is stunned or busy.</summary>
    static unsafe bool IsLockable(Ability* ability) => ability != null && !ability->UnControlled;

    void UpdateAim(Frame frame)
    {
        // Neither value is a skill number, so both must be handled before curPressedSkillId is
        // used as an index.
        if (curPressedSkillId is None or Attack)
        {
            curSkillMakerPos = Vector2.Zero;
            return;
        }
        var stickDirection = skillButtons[curPressedSkillId].direction;
        float range = RangeOf(frame, curPressedSkillId);
        if (range == 0)                                 // only the direction of the aim counts
        {
            curSkillMakerPos = stickDirection;
            return;
        }
        // Once the stick has passed the threshold the skill counts as dragged, so moving back
        // towards the centre still aims precisely. Before that the aim stays at zero. With a range
        // of 6, a stick at (.5, 0) aims at (3, 0).
        if (stickDirection.LengthSquared() > MinDragInputSquared) curDragSkillId = curPressedSkillId;
        curSkillMakerPos = curDragSkillId == None ? Vector2.Zero : stickDirection * range;
    }

    unsafe float RangeOf(Frame frame, int skill)
    {
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Skill_1 + skill);
        // A range of 0 makes UpdateAim use the bare stick direction.
        if (ability == null) return 0;
        // A strengthened skill may reach farther.
        return RangeOf(aimedSkillId == skill ? aimedAbility : ability->Data);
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
        // The level is passed plus one, so a hero with Level 0 is looked up as level 1. The
        // results are upper limits: a skill that has reached its limit can't be learned further.
        HeroMovementSystem.GetCurMaxSkillLevel(unit.Level + 1, out int maxLevel1, out int maxLevel2, out int maxLevel3);
        bool canLearn = unit.HasSkillPoint;
        bool canLearnOthers = canLearn && !LearnsOnlyFirstSkill;
        ReadOnlySpan<bool> canLevelUp =
        [
            canLearn && levels.Skill1Level < maxLevel1,
            canLearnOthers && levels.Skill2Level < maxLevel2,
            canLearnOthers && levels.Skill3Level < maxLevel3,
        ];
        for (int i = 0; i < 3; i++) skillLevelUpButtons[i].Node.Visible = canLevelUp[i];
        specialEffects.ShowSkillLevelUpButtonEffects(canLevelUp);
    }

    unsafe void UpdateCooldowns(Frame frame, in CharacterData unit, bool areSkillsLocked)
    {
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        for (int i = 0; i < 3; i++)
        {
            int level = SkillTexts.GetLevel(unit, i);
            // An unlearned skill is treated like a missing ability, and so shows neither cooldown
            // nor duration.
            var ability = level > 0 ? abilities.GetAbility(frame, AbilityType.Skill_1 + i) : null;
            // UpdateButton leaves an active button without cooldown as it is, so a button without
            // an ability must be switched off here.
            if (ability == null && skillButtons[i].GetActiveState()) skillButtons[i].SetActiveState(false);
            Fp remainingCooldown = ability != null ? ability->TimeControl.Time : 0;
            Fp cooldown = remainingCooldown > 0 ? GetFullCooldown(*ability, unit) : 0;
            // Must precede UpdateCooldown, which chooses the ring by the level that is stored
            // here.
            specialEffects[i].SetLevel(level);
            specialEffects[i].UpdateCooldown(remainingCooldown, cooldown, unit.IsDead);
            Fp remainingDuration = 0, duration = 0;
            if (ability != null) remainingDuration = GetRemainingDuration(*ability, out duration);
            specialEffects[i].ShowDuration(remainingDuration, duration);
            bool isUsable = ability != null && !(areSkillsLocked && IsLockable(ability));
            bool isReady = UpdateButton(skillButtons[i], remainingCooldown, isUsable);
            // UpdateButton reports any activation, so the flash also appears when a lock ends or a
            // skill has just been learned.
            if (isReady) specialEffects[i].ShowReadyEffect();
        }
        Fp healCooldown = abilities.Recovery.TimeControl.Time;
        // Passes true because being stunned or busy doesn't disable this button.
        UpdateButton(recoveryButton, healCooldown, true);
        recoveryButtonMask.Visible = healCooldown > 0;
        recoveryButtonMask.Fill = Math.Min(1, Fp.SafeDiv(healCooldown, abilities.Recovery.TimeControl.Cooldown)
            .ToFloat());
    }

    /// <summary>Returns for how many more seconds a skill changes the hero, or 0.</summary>
    static Fp GetRemainingDuration(in Ability ability, out Fp duration)
    {
        var parts = ability.CompositeAnimation;
        duration = parts.StartAnimationTime + parts.LoopAnimationTime;
        if (!parts.IsEnabled || ability.StrengthenAbilityType == AbilityType.None) return 0;
        // AnimationPlayTime counts down within the current part, so the loop still lies ahead
        // during the start. With a start of .5 and a loop of 4 seconds, .2 left in the start means
        // 4.2 of 4.5 seconds.
        return parts.State switch
        {
            CompositeAnimationState.Start => ability.AnimationPlayTime + parts.LoopAnimationTime,
            CompositeAnimationState.Loop => ability.AnimationPlayTime,
            _ => 0,
        };
    }

    /// <summary>Returns the whole cooldown of a skill, as it is directly after use.</summary>
    static Fp GetFullCooldown(in Ability ability, in CharacterData unit)
    {
        var cooldown = ability.TimeControl;             // a copy, so the skill itself stays as it is
        cooldown.Reset(false, ability.ReductionFactor, ability.Type, unit);
        return cooldown.Time;
    }

    /// <summary>
    /// Shows a cooldown on its button, and enables the button at the end. Returns whether this has just happened.
    /// </summary>
    static bool UpdateButton(UniversalButton button, Fp remainingCooldown, bool mayBeActive)
    {
        // Rounds up, so the last .2 seconds still show 1 and the button stays disabled until the
        // cooldown is really over.
        int seconds = remainingCooldown > 0 ? remainingCooldown.CeilToInt : 0;
        if (seconds > 0)
        {
            button.SetText(Numbers.Format(seconds));
            if (button.GetActiveState()) button.SetActiveState(false);
            return false;
        }
        // An active button had its text cleared when it was activated. Returning here also makes
        // the method report an activation for one frame only.
        if (button.GetActiveState()) return false;
        // The number goes even if the button may not become active yet, so a locked skill without
        // cooldown shows no stale time.
        button.SetText("");
        if (mayBeActive) button.SetActiveState(true);
        return mayBeActive;
    }

    void UpdatePortraits(Frame frame, in CharacterData unit)
    {
        ref readonly var abilities = ref frame.Get<Abilities>(entity);
        for (int i = 0; i < portraits.Length; i++)
        {
            var opponent = i < GameManager.EnemyHeroes.Count ? GameManager.EnemyHeroes[i] : EntityRef.None;
            var portrait = portraits[i];
            bool wasVisible = portrait.Visible;
            // Each portrait belongs to the enemy hero with the same index and stays hidden if
            // there is none. The last check ensures that the health can be read below.
            portrait.Visible = isShowPortraitLock && !unit.IsDead && !opponent.IsNone
                && frame.Open(abilities.TargetInView).Contains(opponent) && frame.Has<CharacterData>(opponent);
            if (!portrait.Visible) continue;
            var picture = portrait.Find<Widget>("portraitImgs");
            // The picture is set only when the portrait appears, whereas health and lock are
            // refreshed while it is visible.
            if (!wasVisible) picture.Look = "face/" + HeroLooks.GetDrawing(opponent);
            ref readonly var health = ref frame.Get<CharacterData>(opponent).BaseStats.Health;
            float share = Fp.SafeDiv(health.Value, health.MaxValue).ToFloat();
            bool isLocked = abilities.LockTarget == opponent;
            var bar = portrait.Find<Widget>("portraitHealthBars");
            bar.Fill = share;
            // 150 of 1000 health is a share of .15 and turns the bar red; exactly a fifth is meant
            // to stay blue.
            bar.Look = share < .2f ? "redPortraitHealthBar" : "bluePortraitHealthBar";
            bar.Alpha = isLocked ? 1 : .5f;
            picture.Alpha = isLocked ? 1 : .5f;
            portrait.Find("portraitBgs").Alpha = isLocked ? .8f : .5f;
        }
    }
}
