using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Decides which lesson comes when.</summary>
public sealed partial class NoviceGuidanceGameView
{
    const int Buy = 0, Learn = 1, Move = 2, Attack = 3, Cast = 4, Farm = 5, BuyMore = 6, LookAround = 7, Score = 8,
        FellTower = 9, FellPalace = 10;

    /// <summary>
    /// Milestones outside the sequence of lessons: a tower is near, a tower aims at the hero. Their scripts have the
    /// same numbers.
    /// </summary>
    const int TowerNear = 11, TowerAims = 12, CloseScore = 13, Nothing = -1;

    const string ToBattle = "向战场(箭头)方向移动", Waiting = "小兵马上就到，在这里等一等", Attacking = "攻击敌方单位",
        Earning = "消灭敌方单位获得金币和经验", Tower = "摧毁敌方防御塔", Palace = "摧毁敌方基地，获得胜利";
    const string Saved = "这场教学里不会被击倒，但也快退开";

    /// <summary>Seconds until the tutorial checks again whether a busy player has time for a lesson.</summary>
    const float RetryDelay = .3f;

    double stepTime;
    string tip = "";

    int step
    {
        get;
        set => (field, stepTime, isBeside) = (value, App.Time, false);
    }

    /// <summary>
    /// Whether a lesson is shown and not answered yet, and whether it is only a line at the top and a paw, because the
    /// player is busy.
    /// </summary>
    bool isTutorial, isBeside;
    bool isNoviceGuidanceMoveCamera, isNoviceGuidanceViewMatchInfo;

    static NoviceGuidanceDate Progress => MatchSimulation.Predicted?.Global.NoviceGuidance ?? default;

    void ShowStepAfter(float seconds) => RunAfter(seconds, ShowStep);

    /// <summary>Calls an action later. It replaces the one that is still waiting.</summary>
    void RunAfter(float seconds, Action next)
    {
        App.Scheduler.Cancel(Node);
        App.Scheduler.After(Node, seconds, next);
    }

    void ShowStep()
    {
        if (Panel.IsAnyOpen(Scene))                            // the player has to close the panel first
        {
            ShowStepAfter(RetryDelay);
            return;
        }
        while (HasDone) step++;
        if (MustWait)
        {
            Point(isUnderTower ? TowerAims : Nothing);
            if (isTowerNear) ShowTip(Saved);
            else hasTip = false;
            ShowStepAfter(1);
            return;
        }
        (step3Mask.IsOpen, step7Mask.IsOpen) = (step == Move, step == LookAround && !IsBusy);
        bool waits = step is Attack or Cast && !CanTry;
        Point(!waits ? step : isFoeNear ? Attack : Nothing);
        if (step is Farm or FellTower or FellPalace)
        {
            ShowTip(step == Farm ? Earning : step == FellTower ? Tower : Palace);
            OnTutorialNext();
            return;
        }
        if (waits)
        {
            ShowTip(isFoeNear ? Attacking : isInMiddle ? Waiting : ToBattle);
            ShowStepAfter(RetryDelay);
            return;
        }
        if (IsBusy)
        {
            isBeside = true;
            ShowTip(Teacher.GetStepText(step));
            ShowStepAfter(RetryDelay);
            return;
        }
        Teach(step, step is Buy or BuyMore ? 5 : 1);
        if (step is Attack or Cast) controls.inputMove.Release();
    }

    /// <summary>Continues the lesson as a line beside the fight, and lights up the screen again.</summary>
    void StepAside()
    {
        HideTutorial();
        isBeside = true;
        if (statisticsView.IsShown) HideStatisticsView();
        else ShowStep();
    }

    void Teach(int lesson, float holeSize)
    {
        (hasTip, isBeside) = (false, false);
        Teacher.maskScale = holeSize;
        Teacher.ShowStep(lesson);
        (isTutorial, stepTime) = (true, App.Time);
    }

    void ShowTip(string text)
    {
        (tip, hasTip) = (text, true);
        if (!IsSaved) tipsTxt.Text = MenuManager.Localization(text);
    }

    void HideTutorial()
    {
        (isTutorial, step3Mask.IsOpen, step7Mask.IsOpen) = (false, false, false);
        Teacher.HideTutorial();
        Point(Nothing);
        if (step == FellTower) ShowTip(Tower);
    }

    /// <summary>
    /// Called when the lesson has been answered. The next one follows at once, or after a milestone of the match.
    /// </summary>
    void OnTutorialNext()
    {
        if (!Node.IsShown) return;
        isTutorial = false;
        Point(step is Attack or Cast ? Attack : Nothing);        // one attack is seldom enough
        if (step is Buy or Learn)
        {
            step++;
            ShowStepAfter(1);
            return;
        }
        step3Mask.IsOpen = false;
        if (step7Mask.IsOpen) (step7Mask.IsOpen, isNoviceGuidanceMoveCamera) = (false, true);
        if (IsTutorialNext())
        {
            step++;
            ShowStepAfter(3);
        }
        else if (step is Attack or Cast) ShowTip(step == Attack ? Attacking : Earning);
    }

    /// <summary>
    /// Whether the player has already done what the lesson would ask for, by chance or out of curiosity.
    /// </summary>
    bool HasDone => step switch
    {
        Buy => Progress.PurchaseEquipment,
        Attack => Progress.Attack && IsTutorialNext(),
        Cast => Progress.ReleaseSkill && IsTutorialNext(),
        _ => IsTutorialNext(),
    };

    /// <summary>
    /// Whether minions have already died nearby, but the player still has to learn how to attack them.
    /// </summary>
    bool HasMissed => step == Attack && !Progress.Attack || step == Cast && !Progress.ReleaseSkill;

    bool IsTutorialNext() => step switch
    {
        Learn => Progress.LearningSkill,
        Move => Progress.Move,
        Attack => Progress.KillMinionCount >= 1,
        Cast => Progress.KillMinionCount >= 2,
        Farm => Progress.KillMinionCount >= 4,
        BuyMore => Progress.PurchaseEquipmentAgain,
        LookAround => isNoviceGuidanceMoveCamera,
        Score => isNoviceGuidanceViewMatchInfo,
        FellTower => Progress.DestroyTower,
        _ => false,
    };

    void OnNoviceGuidanceStep(in EventNoviceGuidanceStep e)
    {
        if (e.Owner != localEntity) return;
        if (e.Step is TowerNear or TowerAims)
        {
            // Players whose hero has been shot at know about the tower.
            if (e.Step == TowerAims || !Progress.LeaveTowerAttackRange) Warn(e.Step);
            return;
        }
        if (e.Step == step + 1 && !isTutorial)
        {
            if (!HasMissed) step = e.Step;
            ShowStepAfter(step == LookAround ? 1 : step == BuyMore ? .1f : 0);
        }
        if (e.Step != FellPalace) return;
        maySkip = true;
        DisableBots(false);
    }

    /// <summary>Warns of a tower. All lessons wait meanwhile.</summary>
    void Warn(int lesson)
    {
        if (statisticsView.IsShown) statisticsView.OnChangeActive();
        isScoreShown = false;
        HideTutorial();
        Point(lesson);
        ShowTip(Teacher.GetStepText(lesson));
        RunAfter(3.5f, () =>
        {
            (stepTime, isBeside) = (App.Time, false);                  // gives the player time to get away
            Point(Nothing);
            ShowStep();
        });
    }

    void Point(int lesson)
    {
        foreach (var hands in (Node[])[handClick, handMoveRight])
            foreach (var hand in hands.Children) hand.Visible = hand.Name == "lesson" + lesson;
        handMoveLeft.Visible = lesson is TowerNear or TowerAims;
    }
}
