using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Recognises what the player does for lessons that don't end with a tap on a button.</summary>
public sealed partial class NoviceGuidanceGameView
{
    /// <summary>X position where the minions of both teams meet. No tower reaches it.</summary>
    const float MeetingPlace = -12;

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
    const float Sight = 9;

    /// <summary>
    /// A lesson about moving is over when the hero has walked this far from the start, or along a path of this length,
    /// in ground units. The last two values are for the camera.
    /// </summary>
    const float WalkStraight = 8, WalkLong = 12, LookStraight = 20, LookLong = 30;

    /// <summary>
    /// How far the player must move the camera stick for a swipe, 0 to 1. A swipe also completes the lesson at the edge
    /// of the map, where the camera can't move.
    /// </summary>
    const float Swipe = .05f;

    /// <summary>Share of full health below which the tutorial points out the healing button.</summary>
    const float Wounded = .5f;

    /// <summary>Seconds for which the tutorial shows that it has prevented a deadly hit.</summary>
    const float SavedTime = 4;

    double savedUntil, busyUntil;
    Vector2 beginMovePos, movePos, beginMoveCameraPos, moveCameraPos;
    float moveDis, moveCameraDis;
    bool isWalking, isLooking, isScoreShown, isFoeNear, isTowerNear, isUnderTower, isInDanger, isInMiddle, hasTip,
        maySkip;

    protected override void OnUpdate(float time)
    {
        softMask.Visible = TutorialController.IsTutorialActive && !step3Mask.IsOpen && !step7Mask.IsOpen;
        controls.IgnoresMovement = softMask.Visible && step is Buy or Learn;
        controls.LearnsOnlyFirstSkill = !Progress.LearningSkill;
        ReadKeys();
        if ((isTutorial || isBeside) && step == Cast && IsTutorialNext() && App.Time > stepTime + CastLessonTime)
            ContinueWith(Farm, 0);
        // Lets attacks hit the minions of the lesson, not the neutral creature that sleeps beside them.
        if (step is >= Attack and < FellTower) InputManager.isAttackMinion = true;
        bool isCovered = Panel.IsAnyOpen(Scene);
        tipsObj.Visible = (hasTip || !isTutorial && IsSaved) && !isCovered;
        skipTutorialObj.Visible = maySkip && !isCovered;
        lifeline.Visible = TutorialController.IsTutorialActive && !isCovered;
        if (MatchSimulation.Predicted is { } frame && frame.Has<Transform2D>(localEntity)) WatchHero(frame, isCovered);
        WatchCamera();
        if (statisticsView.IsShown != isScoreShown)
        {
            isScoreShown = !isScoreShown;
            if (isScoreShown) OnNoviceGuidanceStepViewMatchInfo();
            else OnCloseStatisticsViewEvent();
        }
        if (isTutorial && IsBusy) StepAside();
    }

    /// <summary>Watches where the hero is and whether it is in danger.</summary>
    void WatchHero(Frame frame, bool isCovered)
    {
        var place = PlaceOf(frame, localEntity);
        WatchWalk(place);
        isTowerNear = IsFoeNear(frame, place, buildings: true);
        isUnderTower = IsUnderTower(frame, place);
        isFoeNear = step >= FellTower ? isTowerNear : IsFoeNear(frame, place, buildings: false);
        WatchMiddle(place);
        ref readonly var localHero = ref frame.Get<CharacterData>(localEntity);
        bool isStruck = localHero.InjuredFrame > 0 && frame.Tick - localHero.InjuredFrame < FightEndTicks;
        isInDanger = isFoeNear || isTowerNear || isStruck;
        if (herald.IsShown || isStruck || isInDanger && step > Cast) busyUntil = App.Time + PauseAfterFight;
        ref readonly var health = ref localHero.BaseStats.Health;
        lifeline.IsNeeded = health.Value < health.MaxValue * (Fp)Wounded;
        bool isOnWay = step >= FellTower || !isInMiddle;
        arrow.Visible = isOnWay && !isCovered && !isFoeNear && !IsSaved && (step == Move || tipsObj.Visible);
    }

    /// <summary>Lets players complete a lesson with the key of its button instead of a tap.</summary>
    void ReadKeys()
    {
        Key? key = step switch { Learn => Key.D1, Attack => Key.Space, Cast => Key.Q, _ => null };
        if (isTutorial && key is { } answer && App.Keys.IsPressed(answer)) Teacher.PressNext();
    }

    /// <summary>Whether the player fights or an announcement is shown. Lessons must not cover either.</summary>
    bool IsBusy => step >= Attack && App.Time < busyUntil;

    /// <summary>
    /// Whether the current lesson has to wait. General lessons wait until the hero is safe, lessons about attacking
    /// until no tower reaches the hero.
    /// </summary>
    bool MustWait =>
        (step is >= BuyMore and <= Score && isInDanger && !isBeside || step is Attack or Cast && isUnderTower)
            && App.Time < stepTime + MaxDelay;

    /// <summary>Whether an opponent is near and the skill to practise is ready.</summary>
    bool CanTry => isFoeNear && (step != Cast || controls.skillButtons[0].GetActiveState());

    bool IsSaved => App.Time < savedUntil;

    /// <summary>
    /// Heroes don't die in the tutorial. After a deadly hit, a message says so. Without it, players would think that
    /// towers are harmless.
    /// </summary>
    void OnChangesHealth(in EventChangesHealth e)
    {
        if (e.Target != localEntity || !e.IsImmunity) return;
        savedUntil = App.Time + SavedTime;
        tipsTxt.Text = MenuManager.Localization(Saved);
        App.Scheduler.Cancel(tipsTxt);
        App.Scheduler.After(tipsTxt, SavedTime, () => tipsTxt.Text = MenuManager.Localization(tip));
    }

    static Vector2 PlaceOf(Frame frame, EntityRef unit)
    {
        ref readonly var at = ref frame.Get<Transform2D>(unit).Position;
        return new(at.X.ToFloat(), at.Y.ToFloat());
    }

    /// <summary>
    /// Returns whether a living opponent is near: either towers and palaces, or all other units. Neutral creatures
    /// don't count.
    /// </summary>
    static bool IsFoeNear(Frame frame, Vector2 place, bool buildings)
    {
        foreach (var unit in frame.With<Transform2D, CharacterData>())
        {
            ref readonly var opponent = ref frame.Get<CharacterData>(unit);
            bool isBuilding = opponent.Type is UnitType.Tower or UnitType.Base;
            if (opponent.TeamID != 1 || opponent.IsDead || isBuilding != buildings) continue;
            if (Vector2.DistanceSquared(PlaceOf(frame, unit), place) < Sight * Sight) return true;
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
            if (Vector2.Distance(PlaceOf(frame, unit), place) < range) return true;
        }
        return false;
    }

    /// <summary>
    /// Stops a hero that reaches the middle of the lane before the minions. A tower stands behind it, and the player
    /// hasn't learned to fight.
    /// </summary>
    void WatchMiddle(Vector2 place)
    {
        bool wasInMiddle = isInMiddle;
        isInMiddle = place.X > MeetingPlace;
        if (!isInMiddle || wasInMiddle || isFoeNear || step is not (Move or Attack)) return;
        controls.inputMove.Release();
        ContinueWith(Attack, 0);
    }

    // Movements complete a lesson before the player lifts their finger.

    void WatchWalk(Vector2 place)
    {
        bool walks = InputManager.inputUV != Vector2.Zero;
        if (walks && !isWalking) OnStepBeginMove(place);
        if (walks || isWalking) OnStepEndMove(place);
        isWalking = walks;
    }

    void OnStepBeginMove(Vector2 place)
    {
        beginMovePos = place;
        movePos = place;
        moveDis = 0;
    }

    void OnStepEndMove(Vector2 place)
    {
        moveDis += Vector2.Distance(movePos, place);
        movePos = place;
        if (!isTutorial || step != Move || !step3Mask.IsOpen) return;
        if (Progress.Move) ContinueWith(Attack, 0);                   // the hero has met the minions
        else if (Vector2.Distance(beginMovePos, place) > WalkStraight || moveDis > WalkLong)
        {
            HideTutorial();
            ShowTip(ToBattle);
        }
    }

    void WatchCamera()
    {
        var place = ((GameScene)Scene).World.Center;
        bool looks = TopDownCameraController.Instance is { followCharacter: false };
        if (looks && !isLooking)
        {
            beginMoveCameraPos = place;
            moveCameraPos = place;
        }
        if (looks || isLooking) OnStepEndMoveCamera(place);
        isLooking = looks;
    }

    void OnStepEndMoveCamera(Vector2 place)
    {
        moveCameraDis += Vector2.Distance(moveCameraPos, place);
        moveCameraPos = place;
        bool isAsked = step7Mask.IsOpen || isBeside && step == LookAround;
        bool hasSwiped = Math.Max(step7Mask.Swiped, eye.direction.Length()) >= Swipe;
        bool hasLooked = Vector2.Distance(beginMoveCameraPos, place) > LookStraight || moveCameraDis > LookLong;
        if (!hasLooked && !(isAsked && hasSwiped)) return;
        isNoviceGuidanceMoveCamera = true;
        if (isAsked) ContinueWith(Score, 3);
    }

    void ContinueWith(int next, float wait)
    {
        HideTutorial();
        step = next;
        ShowStepAfter(wait);
    }

    void OnNoviceGuidanceStepViewMatchInfo()
    {
        isNoviceGuidanceViewMatchInfo = true;
        if (step != Score) return;
        step = FellTower;
        RunAfter(3, HideStatisticsView);
    }

    void HideStatisticsView()
    {
        if (!statisticsView.IsShown)
        {
            ShowStep();
            return;
        }
        Point(CloseScore);
        if (IsBusy) RunAfter(RetryDelay, HideStatisticsView);
        else Teach(CloseScore, 1);
    }

    void OnCloseStatisticsViewEvent()
    {
        if (step == FellTower) ShowStep();
    }
}
