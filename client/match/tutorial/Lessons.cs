using Velmora.Sim;
using static Velmora.Sim.TutorialLesson;

namespace Velmora.Client.Match;

/// <summary>Decides which lesson comes next, and when it is shown.</summary>
public sealed partial class NoviceGuidanceGameView
{
    const int NoLesson = -1;

    const string WalkTip = "向战场(箭头)方向移动", WaitTip = "小兵马上就到，在这里等一等", AttackTip = "攻击敌方单位",
        EarnTip = "消灭敌方单位获得金币和经验", TowerTip = "摧毁敌方防御塔", PalaceTip = "摧毁敌方基地，获得胜利";
    const string SurvivalNotice = "这场教学里不会被击倒，但也快退开";

    /// <summary>Seconds until the tutorial checks again whether a busy player has time for a lesson.</summary>
    const float RetryDelay = .3f;

    double stepTime;
    string tip = "";

    /// <summary>The current lesson. Setting it also restarts the lesson's time.</summary>
    int step
    {
        get;
        set
        {
            field = value;
            stepTime = App.Time;
            isShownAsTip = false;
        }
    }

    /// <summary>
    /// Whether the teacher shows a lesson that isn't completed; and whether the lesson is only a line at the top and a
    /// paw, because the player is busy.
    /// </summary>
    bool isTutorial, isShownAsTip;

    /// <summary>Whether the player has looked around, and whether they have opened the scoreboard.</summary>
    bool isNoviceGuidanceMoveCamera, isNoviceGuidanceViewMatchInfo;

    static NoviceGuidanceDate Progress => MatchSimulation.Predicted?.Global.NoviceGuidance ?? default;

    void ShowStepAfter(float seconds) => RunAfter(seconds, ShowStep);

    /// <summary>Calls an action later. Cancels any earlier action that hasn't been called.</summary>
    void RunAfter(float seconds, Action action)
    {
        App.Scheduler.Cancel(Node);
        App.Scheduler.After(Node, seconds, action);
    }

    /// <summary>Shows the current lesson, or the next one that the player hasn't completed.</summary>
    void ShowStep()
    {
        if (Panel.IsAnyOpen(Scene))                            // the player has to close the panel first
        {
            ShowStepAfter(RetryDelay);
            return;
        }
        while (IsStepDone) step++;
        if (MustWait)
        {
            ShowPaws(isUnderTower ? TowerAims : NoLesson);
            if (isTowerNear) ShowTip(SurvivalNotice);
            else hasTip = false;
            ShowStepAfter(1);
            return;
        }
        step3Mask.IsOpen = step == Move;
        step7Mask.IsOpen = step == LookAround && !IsBusy;
        bool waitsForOpponent = step is Attack or Cast && !CanTry;
        if (!waitsForOpponent) ShowPaws(step);
        else ShowPaws(isOpponentNear ? Attack : NoLesson);
        string? goal = step switch { Farm => EarnTip, DestroyTower => TowerTip, DestroyPalace => PalaceTip, _ => null };
        if (goal != null)
        {
            ShowTip(goal);
            OnTutorialNext();
            return;
        }
        if (waitsForOpponent)
        {
            if (isOpponentNear) ShowTip(AttackTip);
            else ShowTip(isInMiddle ? WaitTip : WalkTip);
            ShowStepAfter(RetryDelay);
            return;
        }
        if (IsBusy)
        {
            isShownAsTip = true;
            ShowTip(Teacher.GetStepText(step));
            ShowStepAfter(RetryDelay);
            return;
        }
        Teach(step, holeSize: step switch
        {
            Buy or BuyMore => 5,                               // the whole shop
            Learn or Cast => 1.5f,                             // the button and the key beside it
            _ => 1
        });
        if (step is Attack or Cast) controls.inputMove.Release();
    }

    /// <summary>Continues the lesson as a line at the top, so that the screen isn't dark during a fight.</summary>
    void ContinueAsTip()
    {
        HideTutorial();
        isShownAsTip = true;
        if (statisticsView.IsShown) HideStatisticsView();
        else ShowStep();
    }

    void Teach(int lesson, float holeSize)
    {
        hasTip = false;
        isShownAsTip = false;
        Teacher.maskScale = holeSize;
        Teacher.ShowStep(lesson);
        isTutorial = true;
        stepTime = App.Time;
    }

    void ShowTip(string text)
    {
        tip = text;
        hasTip = true;
        if (!IsSurvivalNoticeShown) tipsTxt.Text = MenuManager.Localization(text);
    }

    void HideTutorial()
    {
        isTutorial = false;
        step3Mask.IsOpen = false;
        step7Mask.IsOpen = false;
        Teacher.HideTutorial();
        ShowPaws(NoLesson);
        if (step == DestroyTower) ShowTip(TowerTip);
    }

    /// <summary>
    /// Called when the player has followed the teacher's instruction. The next lesson begins soon, or after a milestone
    /// of the match.
    /// </summary>
    void OnTutorialNext()
    {
        if (!Node.IsShown) return;
        isTutorial = false;
        ShowPaws(step is Attack or Cast ? Attack : NoLesson);        // the player must attack more than once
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
        else if (step is Attack or Cast) ShowTip(step == Attack ? AttackTip : EarnTip);
    }

    /// <summary>
    /// Whether the player has done what the current lesson teaches, so that it needn't be shown.
    /// </summary>
    bool IsStepDone => step switch
    {
        Buy => Progress.PurchaseEquipment,
        Attack => Progress.Attack && IsTutorialNext(),
        Cast => Progress.ReleaseSkill && IsTutorialNext(),
        _ => IsTutorialNext(),
    };

    /// <summary>
    /// Whether the player hasn't used the attack or skill of the current lesson, even if minions have died nearby.
    /// </summary>
    bool LacksPractice => step == Attack && !Progress.Attack || step == Cast && !Progress.ReleaseSkill;

    /// <summary>Returns whether the match has reached the goal of the current lesson.</summary>
    bool IsTutorialNext() => step switch
    {
        Learn => Progress.LearningSkill,
        Move => Progress.Move,
        Attack => Progress.KillMinionCount >= 1,
        Cast => Progress.KillMinionCount >= 2,
        Farm => Progress.KillMinionCount >= 4,
        BuyMore => Progress.PurchaseEquipmentAgain,
        LookAround => isNoviceGuidanceMoveCamera,
        Scoreboard => isNoviceGuidanceViewMatchInfo,
        DestroyTower => Progress.DestroyTower,
        _ => false,
    };

    /// <summary>Called when the match reports a milestone.</summary>
    void OnNoviceGuidanceStep(in EventNoviceGuidanceStep e)
    {
        if (e.Owner != localEntity) return;
        if (e.Step is TowerNear or TowerAims)
        {
            // A player whose hero has been shot at doesn't need the warning that a tower is near.
            if (e.Step == TowerAims || !Progress.LeaveTowerAttackRange) WarnOfTower(e.Step);
            return;
        }
        if (e.Step == step + 1 && !isTutorial)
        {
            if (!LacksPractice) step = e.Step;
            ShowStepAfter(step switch
            {
                LookAround => 1,
                BuyMore => .1f,
                _ => 0,
            });
        }
        if (e.Step != DestroyPalace) return;
        maySkip = true;
        DisableBots(false);
    }

    /// <summary>Warns of a tower. Lessons wait until the warning is over.</summary>
    void WarnOfTower(int lesson)
    {
        if (statisticsView.IsShown) statisticsView.OnChangeActive();
        isScoreShown = false;
        HideTutorial();
        ShowPaws(lesson);
        ShowTip(Teacher.GetStepText(lesson));
        RunAfter(3.5f, () =>
        {
            stepTime = App.Time;                                       // gives the player time to walk away
            isShownAsTip = false;
            ShowPaws(NoLesson);
            ShowStep();
        });
    }

    /// <summary>Shows the paws that belong to a lesson, and hides all others.</summary>
    void ShowPaws(int lesson)
    {
        foreach (var hands in (Node[])[handClick, handMoveRight])
            foreach (var hand in hands.Children) hand.Visible = hand.Name == "lesson" + lesson;
        handMoveLeft.Visible = lesson is TowerNear or TowerAims;
    }
}
