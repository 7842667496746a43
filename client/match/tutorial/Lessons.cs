using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Decides which lesson comes next, and when it is shown.</summary>
public sealed partial class NoviceGuidanceGameView
{
    const int Buy = 0, Learn = 1, Move = 2, Attack = 3, Cast = 4, Farm = 5, BuyMore = 6, LookAround = 7, Score = 8,
        FellTower = 9, FellPalace = 10;

    /// <summary>
    /// Lessons outside the sequence: a tower is near, a tower aims at the hero, and the scoreboard must be closed. The
    /// numbers are also those of their scripts.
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
        set
        {
            field = value;
            stepTime = App.Time;
            isBeside = false;
        }
    }

    /// <summary>
    /// Whether the teacher shows a lesson that isn't completed; and whether the lesson is only a line at the top and a
    /// paw, because the player is busy.
    /// </summary>
    bool isTutorial, isBeside;
    bool isNoviceGuidanceMoveCamera, isNoviceGuidanceViewMatchInfo;

    static NoviceGuidanceDate Progress => MatchSimulation.Predicted?.Global.NoviceGuidance ?? default;

    void ShowStepAfter(float seconds) => RunAfter(seconds, ShowStep);

    /// <summary>Calls an action later. Cancels any earlier action that hasn't been called.</summary>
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
        step3Mask.IsOpen = step == Move;
        step7Mask.IsOpen = step == LookAround && !IsBusy;
        bool waits = step is Attack or Cast && !CanTry;
        if (!waits) Point(step);
        else Point(isFoeNear ? Attack : Nothing);
        if (step is Farm or FellTower or FellPalace)
        {
            ShowTip(step switch
            {
                Farm => Earning,
                FellTower => Tower,
                _ => Palace,
            });
            OnTutorialNext();
            return;
        }
        if (waits)
        {
            if (isFoeNear) ShowTip(Attacking);
            else ShowTip(isInMiddle ? Waiting : ToBattle);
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

    /// <summary>Continues the lesson as a line at the top, so that the screen isn't dark during a fight.</summary>
    void StepAside()
    {
        HideTutorial();
        isBeside = true;
        if (statisticsView.IsShown) HideStatisticsView();
        else ShowStep();
    }

    void Teach(int lesson, float holeSize)
    {
        hasTip = false;
        isBeside = false;
        Teacher.maskScale = holeSize;
        Teacher.ShowStep(lesson);
        isTutorial = true;
        stepTime = App.Time;
    }

    void ShowTip(string text)
    {
        tip = text;
        hasTip = true;
        if (!IsSaved) tipsTxt.Text = MenuManager.Localization(text);
    }

    void HideTutorial()
    {
        isTutorial = false;
        step3Mask.IsOpen = false;
        step7Mask.IsOpen = false;
        Teacher.HideTutorial();
        Point(Nothing);
        if (step == FellTower) ShowTip(Tower);
    }

    /// <summary>
    /// Called when the player has followed the teacher's instruction. The next lesson begins soon, or after a milestone
    /// of the match.
    /// </summary>
    void OnTutorialNext()
    {
        if (!Node.IsShown) return;
        isTutorial = false;
        Point(step is Attack or Cast ? Attack : Nothing);        // the player must attack more than once
        if (step is Buy or Learn)
        {
            step++;
            ShowStepAfter(1);
            return;
        }
        step3Mask.IsOpen = false;
        if (step7Mask.IsOpen)
        {
            step7Mask.IsOpen = false;
            isNoviceGuidanceMoveCamera = true;
        }
        if (IsTutorialNext())
        {
            step++;
            ShowStepAfter(3);
        }
        else if (step is Attack or Cast) ShowTip(step == Attack ? Attacking : Earning);
    }

    /// <summary>
    /// Whether the player has done what the current lesson teaches, so that it needn't be shown.
    /// </summary>
    bool HasDone => step switch
    {
        Buy => Progress.PurchaseEquipment,
        Attack => Progress.Attack && IsTutorialNext(),
        Cast => Progress.ReleaseSkill && IsTutorialNext(),
        _ => IsTutorialNext(),
    };

    /// <summary>
    /// Whether the player hasn't used the attack or skill of the current lesson, even if minions have died nearby.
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
            // A player whose hero has been shot at doesn't need the warning that a tower is near.
            if (e.Step == TowerAims || !Progress.LeaveTowerAttackRange) Warn(e.Step);
            return;
        }
        if (e.Step == step + 1 && !isTutorial)
        {
            if (!HasMissed) step = e.Step;
            ShowStepAfter(step switch
            {
                LookAround => 1,
                BuyMore => .1f,
                _ => 0,
            });
        }
        if (e.Step != FellPalace) return;
        maySkip = true;
        DisableBots(false);
    }

    /// <summary>Warns of a tower. Lessons wait until the warning is over.</summary>
    void Warn(int lesson)
    {
        if (statisticsView.IsShown) statisticsView.OnChangeActive();
        isScoreShown = false;
        HideTutorial();
        Point(lesson);
        ShowTip(Teacher.GetStepText(lesson));
        RunAfter(3.5f, () =>
        {
            stepTime = App.Time;                                       // gives the player time to walk away
            isBeside = false;
            Point(Nothing);
            ShowStep();
        });
    }

    /// <summary>Shows the paws that belong to a lesson, and hides all others.</summary>
    void Point(int lesson)
    {
        foreach (var hands in (Node[])[handClick, handMoveRight])
            foreach (var hand in hands.Children) hand.Visible = hand.Name == "lesson" + lesson;
        handMoveLeft.Visible = lesson is TowerNear or TowerAims;
    }
}
