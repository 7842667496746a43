using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Sim.TutorialLesson;

namespace Velmora.Client.Match;

/// <summary>Recognises what the player does for lessons that don't end with a tap on a button.</summary>
public sealed partial class NoviceGuidanceGameView
{
    /// <summary>X position where the minions of both teams meet. No tower reaches it.</summary>
    const float MinionMeetingX = -12;

    /// <summary>Ticks without damage after which a fight is over.</summary>
    const int FightEndTicks = 120;

    /// <summary>
    /// Maximum seconds for which a fight delays the next lesson. Players who have just learned to attack may not stop
    /// fighting.
    /// </summary>
    const float MaxDelay = 5;

    /// <summary>Seconds after a fight or an announcement before a lesson may darken the screen.</summary>
    const float PauseAfterFight = 1.5f;

    /// <summary>Seconds after which the lesson about skills is skipped if the player wins without them.</summary>
    const float CastLessonTime = 8;

    /// <summary>Distance in ground units within which an opponent is near.</summary>
    const float OpponentNearDistance = 9;

    /// <summary>
    /// A lesson about moving is over when the hero has walked this far from the start, or along a path of this length,
    /// in ground units. The last two values are for the camera.
    /// </summary>
    const float MinWalkDistance = 8, MinWalkPath = 12, MinCameraDistance = 20, MinCameraPath = 30;

    /// <summary>
    /// How far the player must move the camera stick for a swipe, 0 to 1. A swipe also completes the lesson at the edge
    /// of the map, where the camera can't move.
    /// </summary>
    const float MinSwipe = .05f;

    /// <summary>Share of full health below which the tutorial points out the healing button.</summary>
    const float HealHintHealth = .5f;

    /// <summary>Seconds for which the tutorial shows that it has prevented a deadly hit.</summary>
    const float SurvivalNoticeTime = 4;

    double survivalNoticeEnd, busyEnd;

    /// <summary>Where the hero began to walk, its last position, and the length of its path.</summary>
    Vector2 beginMovePos, movePos;
    float moveDis;

    /// <summary>
    /// Where the player began to look around, the camera's last position, and the length of its path in all swipes.
    /// </summary>
    Vector2 beginMoveCameraPos, moveCameraPos;
    float moveCameraDis;

    /// <summary>
    /// Whether, in the last rendered frame, the hero walked, the player looked around, and the scoreboard was open.
    /// </summary>
    bool isWalking, isLookingAround, isScoreShown;

    /// <summary>Whether the hero is near an opponent of the current lesson, near a tower, and in its range.</summary>
    bool isOpponentNear, isTowerNear, isUnderTower;

    /// <summary>Whether the hero is in danger, and whether it has reached the place where the minions meet.</summary>
    bool isInDanger, isInMiddle;

    /// <summary>Whether the line at the top has a text, and whether the player may skip the rest.</summary>
    bool hasTip, maySkip;

    protected override void OnUpdate(float time)
    {
        softMask.Visible = TutorialController.IsTutorialActive && !step3Mask.IsOpen && !step7Mask.IsOpen;
        controls.IgnoresMovement = softMask.Visible && step is Buy or Learn;
        controls.LearnsOnlyFirstSkill = !Progress.LearningSkill;
        ReadKeys();
        if ((isTutorial || isShownAsTip) && step == Cast && IsTutorialNext() && App.Time > stepTime + CastLessonTime)
            ContinueWith(Farm, 0);
        // Lets attacks hit the minions of the lesson, not the neutral creature that sleeps beside them.
        if (step is >= Attack and < DestroyTower) InputManager.isAttackMinion = true;
        bool isCovered = Panel.IsAnyOpen(Scene);
        tipsObj.Visible = (hasTip || !isTutorial && IsSurvivalNoticeShown) && !isCovered;
        skipTutorialObj.Visible = maySkip && !isCovered;
        emergencyButtons.Visible = TutorialController.IsTutorialActive && !isCovered;
        if (MatchSimulation.Predicted is { } frame && frame.Has<Transform2D>(localEntity)) WatchHero(frame, isCovered);
        WatchCamera();
        if (statisticsView.IsShown != isScoreShown)
        {
            isScoreShown = !isScoreShown;
            if (isScoreShown) OnNoviceGuidanceStepViewMatchInfo();
            else OnCloseStatisticsViewEvent();
        }
        if (isTutorial && IsBusy) ContinueAsTip();
    }

    /// <summary>Watches where the hero is and whether it is in danger.</summary>
    void WatchHero(Frame frame, bool isCovered)
    {
        var place = GetPosition(frame, localEntity);
        WatchWalk(place);
        isTowerNear = IsOpponentNear(frame, place, buildings: true);
        isUnderTower = IsUnderTower(frame, place);
        isOpponentNear = step >= DestroyTower ? isTowerNear : IsOpponentNear(frame, place, buildings: false);
        WatchMiddle(place);
        ref readonly var localHero = ref frame.Get<CharacterData>(localEntity);
        bool isStruck = localHero.InjuredFrame > 0 && frame.Tick - localHero.InjuredFrame < FightEndTicks;
        isInDanger = isOpponentNear || isTowerNear || isStruck;
        if (killMessage.IsShown || isStruck || isInDanger && step > Cast) busyEnd = App.Time + PauseAfterFight;
        ref readonly var health = ref localHero.BaseStats.Health;
        emergencyButtons.IsHealingNeeded = health.Value < health.MaxValue * (Fp)HealHintHealth;
        bool isOnWay = step >= DestroyTower || !isInMiddle;
        arrow.Visible = isOnWay && !isCovered && !isOpponentNear && !IsSurvivalNoticeShown
            && (step == Move || tipsObj.Visible);
    }

    /// <summary>Lets players complete a lesson with the key of its button instead of a tap.</summary>
    void ReadKeys()
    {
        Key? key = step switch { Learn => Key.D1, Attack => Key.Space, Cast => Key.Q, _ => null };
        if (isTutorial && key is { } lessonKey && App.Keys.IsPressed(lessonKey)) Teacher.PressNext();
    }

    /// <summary>Whether the player fights or an announcement is shown. Lessons must not cover either.</summary>
    bool IsBusy => step >= Attack && App.Time < busyEnd;

    /// <summary>
    /// Whether the current lesson has to wait. General lessons wait until the hero is safe. Lessons about attacking
    /// wait until no tower can hit the hero.
    /// </summary>
    bool MustWait =>
        (step is >= BuyMore and <= Scoreboard && isInDanger && !isShownAsTip || step is Attack or Cast && isUnderTower)
            && App.Time < stepTime + MaxDelay;

    /// <summary>Whether an opponent is near and the skill to practise is ready.</summary>
    bool CanTry => isOpponentNear && (step != Cast || controls.skillButtons[0].GetActiveState());

    bool IsSurvivalNoticeShown => App.Time < survivalNoticeEnd;

    /// <summary>
    /// Heroes don't die in the tutorial. After a hit that would have killed the hero, a message warns the player, who
    /// might otherwise think that towers are harmless.
    /// </summary>
    void OnChangesHealth(in EventChangesHealth e)
    {
        if (e.Target != localEntity || !e.IsImmunity) return;
        survivalNoticeEnd = App.Time + SurvivalNoticeTime;
        tipsTxt.Text = MenuManager.Localization(SurvivalNotice);
        App.Scheduler.Cancel(tipsTxt);
        App.Scheduler.After(tipsTxt, SurvivalNoticeTime, () => tipsTxt.Text = MenuManager.Localization(tip));
    }

    static Vector2 GetPosition(Frame frame, EntityRef unit)
    {
        ref readonly var position = ref frame.Get<Transform2D>(unit).Position;
        return new(position.X.ToFloat(), position.Y.ToFloat());
    }

    /// <summary>
    /// Returns whether a living opponent is near: either towers and palaces, or all other units. Neutral creatures
    /// don't count.
    /// </summary>
    static bool IsOpponentNear(Frame frame, Vector2 place, bool buildings)
    {
        foreach (var unit in frame.With<Transform2D, CharacterData>())
        {
            ref readonly var opponent = ref frame.Get<CharacterData>(unit);
            bool isBuilding = opponent.Type is UnitType.Tower or UnitType.Base;
            if (opponent.TeamID != 1 || opponent.IsDead || isBuilding != buildings) continue;
            if (Vector2.DistanceSquared(GetPosition(frame, unit), place) < OpponentNearDistance * OpponentNearDistance)
                return true;
        }
        return false;
    }

    static unsafe bool IsUnderTower(Frame frame, Vector2 place)
    {
        foreach (var unit in frame.With<TowerData, CharacterData>())
        {
            ref readonly var tower = ref frame.Get<CharacterData>(unit);
            if (tower.TeamID != 1 || tower.IsDead || !frame.Has<Abilities>(unit)) continue;
            var attack = frame.Get<Abilities>(unit).GetAbility(frame, AbilityType.Attack);
            if (attack == null) continue;
            float range = attack->Data.AutoAbility.Range.ToFloat();
            if (Vector2.Distance(GetPosition(frame, unit), place) < range) return true;
        }
        return false;
    }

    /// <summary>
    /// Stops a hero that reaches the middle of the lane before the minions. Behind the middle stands a tower, and the
    /// player hasn't learned to fight.
    /// </summary>
    void WatchMiddle(Vector2 place)
    {
        bool wasInMiddle = isInMiddle;
        isInMiddle = place.X > MinionMeetingX;
        if (!isInMiddle || wasInMiddle || isOpponentNear || step is not (Move or Attack)) return;
        controls.inputMove.Release();
        ContinueWith(Attack, 0);
    }

    // Movements complete a lesson before the player lifts their finger.

    void WatchWalk(Vector2 place)
    {
        bool hasWalkInput = InputManager.inputUV != Vector2.Zero;
        if (hasWalkInput && !isWalking) OnStepBeginMove(place);
        if (hasWalkInput || isWalking) OnStepEndMove(place);
        isWalking = hasWalkInput;
    }

    /// <summary>Called when the hero begins to walk.</summary>
    void OnStepBeginMove(Vector2 place)
    {
        beginMovePos = place;
        movePos = place;
        moveDis = 0;
    }

    /// <summary>Called while the hero walks, and when it stops. Checks whether it has walked far enough.</summary>
    void OnStepEndMove(Vector2 place)
    {
        moveDis += Vector2.Distance(movePos, place);
        movePos = place;
        if (!isTutorial || step != Move || !step3Mask.IsOpen) return;
        if (Progress.Move) ContinueWith(Attack, 0);                   // the hero has met the minions
        else if (Vector2.Distance(beginMovePos, place) > MinWalkDistance || moveDis > MinWalkPath)
        {
            HideTutorial();
            ShowTip(WalkTip);
        }
    }

    void WatchCamera()
    {
        var place = ((GameScene)Scene).World.Center;
        bool isCameraFree = TopDownCameraController.Instance is { followCharacter: false };
        if (isCameraFree && !isLookingAround)
        {
            beginMoveCameraPos = place;
            moveCameraPos = place;
        }
        if (isCameraFree || isLookingAround) OnStepEndMoveCamera(place);
        isLookingAround = isCameraFree;
    }

    /// <summary>
    /// Called while the player looks around, and when they stop. Checks whether the camera has moved far enough.
    /// </summary>
    void OnStepEndMoveCamera(Vector2 place)
    {
        moveCameraDis += Vector2.Distance(moveCameraPos, place);
        moveCameraPos = place;
        bool isAsked = step7Mask.IsOpen || isShownAsTip && step == LookAround;
        bool hasSwiped = Math.Max(step7Mask.MaxDeflection, cameraStick.direction.Length()) >= MinSwipe;
        bool hasLooked = Vector2.Distance(beginMoveCameraPos, place) > MinCameraDistance
            || moveCameraDis > MinCameraPath;
        if (!hasLooked && !(isAsked && hasSwiped)) return;
        isNoviceGuidanceMoveCamera = true;
        if (isAsked) ContinueWith(Scoreboard, 3);
    }

    void ContinueWith(int nextStep, float delay)
    {
        HideTutorial();
        step = nextStep;
        ShowStepAfter(delay);
    }

    /// <summary>Called when the player has opened the scoreboard.</summary>
    void OnNoviceGuidanceStepViewMatchInfo()
    {
        isNoviceGuidanceViewMatchInfo = true;
        if (step != Scoreboard) return;
        step = DestroyTower;
        RunAfter(3, HideStatisticsView);
    }

    /// <summary>Teaches the player to close the scoreboard.</summary>
    void HideStatisticsView()
    {
        if (!statisticsView.IsShown)
        {
            ShowStep();
            return;
        }
        // Panels cover the tutorial once the player has opened the settings, which appear in front of it.
        Teacher.Node.MoveToFront();
        ShowPaws(CloseScore);
        if (IsBusy) RunAfter(RetryDelay, HideStatisticsView);
        else Teach(CloseScore, 1);
    }

    /// <summary>Called when the player has closed the scoreboard.</summary>
    void OnCloseStatisticsViewEvent()
    {
        if (step != DestroyTower) return;
        if (isTutorial) HideTutorial();        // Esc was pressed just when the teacher appeared
        ShowStep();
    }
}
