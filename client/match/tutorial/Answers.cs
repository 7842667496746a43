using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Recognises what the player does for lessons that don't end with a tap on a button.</summary>
public sealed partial class NoviceGuidanceGameView
{
    /// <summary>X position where the minions of both teams meet, out of reach of any tower.</summary>
    const float MeetingPlace = -12;

    /// <summary>Ticks without damage after which a fight is over.</summary>
    const int FightEndTicks = 120;

    /// <summary>
    /// Maximum seconds for which a fight delays the next lesson. Players who have just learned to attack may never
    /// stop.
    /// </summary>
    const float MaxDelay = 5;

    /// <summary>Seconds after a fight or an announcement before a lesson may darken the screen.</summary>
    const float PauseAfterFight = 1.5f;

    /// <summary>Seconds after which the lesson about skills is skipped if the player wins without them.</summary>
    const float CastLessonTime = 8;

    const float Sight = 9, WalkStraight = 8, WalkLong = 12, LookStraight = 20, LookLong = 30;

    /// <summary>
    /// How far the player must move a stick for a swipe, 0 to 1. It also counts where the map ends and the camera can't
    /// move.
    /// </summary>
    const float Swipe = .05f;

    /// <summary>Share of full health below which the tutorial points out the healing button.</summary>
    const float Wounded = .5f;

    /// <summary>Seconds for which the player reads that a deadly hit was prevented.</summary>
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
        // Attacks should hit the minions that the lesson is about, not the creature that sleeps beside them.
        if (step is >= Attack and < FellTower) InputManager.isAttackMinion = true;
        bool isCovered = Panel.IsAnyOpen(Scene);
        (tipsObj.Visible, skipTutorialObj.Visible) = ((hasTip || !isTutorial && IsSaved) && !isCovered,
            maySkip && !isCovered);
        lifeline.Visible = TutorialController.IsTutorialActive && !isCovered;
        if (MatchSimulation.Predicted is { } frame && frame.Has<Transform2D>(localEntity))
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
            arrow.Visible = !isCovered && !isFoeNear && !IsSaved && (step == Move || tipsObj.Visible)
                && (step >= FellTower || !isInMiddle);
        }
        WatchCamera();
        if (statisticsView.IsShown != isScoreShown)
        {
            isScoreShown = !isScoreShown;
            if (isScoreShown) OnNoviceGuidanceStepViewMatchInfo();
            else OnCloseStatisticsViewEvent();
        }
        if (isTutorial && IsBusy) StepAside();
    }

    /// <summary>Treats the key of a button like a tap on it.</summary>
    void ReadKeys()
    {
        Key? key = step switch { Learn => Key.D1, Attack => Key.Space, Cast => Key.Q, _ => null };
        if (isTutorial && key is { } answer && App.Keys.IsPressed(answer)) Teacher.PressNext();
    }

    /// <summary>Whether the player fights or an announcement is shown. Lessons must not cover either.</summary>
    bool IsBusy => step >= Attack && App.Time < busyUntil;

    /// <summary>
    /// Whether the current lesson has to wait: general ones until the hero is safe, those about attacking until no
    /// tower reaches it.
    /// </summary>
    bool MustWait =>
        (step is >= BuyMore and <= Score && isInDanger && !isBeside || step is Attack or Cast && isUnderTower)
            && App.Time < stepTime + MaxDelay;

    /// <summary>Whether an opponent is near and the skill to practise is ready.</summary>
    bool CanTry => isFoeNear && (step != Cast || controls.skillButtons[0].GetActiveState());

    bool IsSaved => App.Time < savedUntil;

    /// <summary>
    /// Heroes don't die in the tutorial. Players whose hero was spared are told so, or they would think that towers are
    /// harmless.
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
            if (opponent.TeamID == 1 && !opponent.IsDead
                && buildings == (opponent.Type is UnitType.Tower or UnitType.Base)
                && Vector2.DistanceSquared(PlaceOf(frame, unit), place) < Sight * Sight)
                return true;
        }
        return false;
    }

    static unsafe bool IsUnderTower(Frame frame, Vector2 place)
    {
        foreach (var unit in frame.With<TowerData, CharacterData>())
        {
            ref readonly var tower = ref frame.Get<CharacterData>(unit);
            if (tower.TeamID != 1 || tower.IsDead || frame.Find<Abilities>(unit) is var abilities && abilities == null)
                continue;
            var attack = frame.Get<Abilities>(unit).GetAbility(frame, AbilityType.Attack);
            if (attack != null && Vector2.Distance(PlaceOf(frame, unit),
                place) < attack->Data.AutoAbility.Range.ToFloat()) return true;
        }
        return false;
    }

    /// <summary>
    /// Stops a hero that is in the middle before the minions. Farther on stands a tower, and the player can't fight
    /// yet.
    /// </summary>
    void WatchMiddle(Vector2 place)
    {
        bool wasInMiddle = isInMiddle;
        isInMiddle = place.X > MeetingPlace;
        if (!isInMiddle || wasInMiddle || isFoeNear || step is not (Move or Attack)) return;
        controls.inputMove.Release();
        ContinueWith(Attack, 0);
    }

    // Movements count while they last: players don't have to lift their finger first.

    void WatchWalk(Vector2 place)
    {
        bool walks = InputManager.inputUV != Vector2.Zero;
        if (walks && !isWalking) OnStepBeginMove(place);
        if (walks || isWalking) OnStepEndMove(place);
        isWalking = walks;
    }

    void OnStepBeginMove(Vector2 place) => (beginMovePos, movePos, moveDis) = (place, place, 0);

    void OnStepEndMove(Vector2 place)
    {
        moveDis += Vector2.Distance(movePos, place);
        movePos = place;
        if (!isTutorial || step != Move || !step3Mask.IsOpen) return;
        if (Progress.Move) ContinueWith(Attack, 0);                   // met the minions before this lesson was over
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
        if (looks && !isLooking) (beginMoveCameraPos, moveCameraPos) = (place, place);
        if (looks || isLooking) OnStepEndMoveCamera(place);
        isLooking = looks;
    }

    void OnStepEndMoveCamera(Vector2 place)
    {
        moveCameraDis += Vector2.Distance(moveCameraPos, place);
        moveCameraPos = place;
        bool isAsked = step7Mask.IsOpen || isBeside && step == LookAround;
        float swiped = Math.Max(step7Mask.Swiped, eye.direction.Length());
        if (Vector2.Distance(beginMoveCameraPos, place) <= LookStraight && moveCameraDis <= LookLong
            && !(isAsked && swiped >= Swipe)) return;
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
