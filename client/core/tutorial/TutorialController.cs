namespace Velmora.Client.Core;

/// <summary>
/// Shows tutorials on top of any screen: it dims everything but the explained widget and shows the teacher's text.
/// Other code requests each step with <see cref="ShowStep"/> and is notified by <see cref="TutorialEvents"/>.
/// </summary>
public sealed partial class TutorialController : Component
{
    public enum State { Inactive, Loading, Playing, FadingOut, Delaying, Completed }

    const float ButtonDelay = 1, RetryDelay = .2f;

    // ---- state shared by all controllers

    sealed class SharedState
    {
        public State State;
        public bool IsSkippable, AutoNext = true;
        public float Delay;
    }

    static readonly PerGame<SharedState> sharedState = new(static () => new());

    public static State tutorialState
    {
        get => sharedState.Value.State;
        private set => sharedState.Value.State = value;
    }

    /// <summary>Whether the player can dismiss the teacher.</summary>
    public static ref bool isSkippable => ref sharedState.Value.IsSkippable;

    /// <summary>Whether the next step appears by itself, after <see cref="delay"/> seconds.</summary>
    public static ref bool autoNext => ref sharedState.Value.AutoNext;
    public static ref float delay => ref sharedState.Value.Delay;

    static readonly PerGame<TutorialController?> running = new();
    public static TutorialController? instance { get => running.Value; private set => running.Value = value; }

    public static bool IsTutorialActive => tutorialState == State.Playing;
    public static bool IsTutorialComplete => tutorialState == State.Completed;

    // ---- this controller

    TutorialStep[] steps = [];
    TutorialPopup popup = null!;
    Widget hiddenBtn = null!;
    FocusHole hole = null!;
    TutorialStep shownStep;
    Node? currentTarget;

    /// <summary>When the delay before the next step began.</summary>
    double nextTime;

    /// <summary>Whether a step has waited once for a target that wasn't visible.</summary>
    bool retried;

    /// <summary>Areas that the teacher must not cover, in canvas units of the window.</summary>
    public Func<IEnumerable<Box>> AreasToKeepVisible = static () => [];

    public int currentStep { get; private set; } = -1;

    /// <summary>Size of the hole relative to its target.</summary>
    public float maskScale = 1.2f;

    protected override void OnCreate()
    {
        // The text must stay as it is, including the misspellings.
        if (instance != null) throw new InvalidOperationException("TutorialController alraedy creaeted");
        instance = this;
        popup = Node.Find("TutorialPopup").Attach(new TutorialPopup { createBackground = false });
        popup.closeBtn.Clicked += HideTutorial;
        popup.OnClickNext += OnNext;
        hole = FocusHole.Replace(Node.Find<Widget>("bg"));
        hiddenBtn = Node.Find<Widget>("hiddenBtn");
        hiddenBtn.Clicked += OnHiddenClick;
        hole.Visible = hiddenBtn.Visible = false;
        if (TutorialLoader.instance is { tutorialLoaded: true }) OnTutorialLoaded();
        TutorialEvents.OnTutorialLoaded += OnTutorialLoaded;
    }

    protected override void OnDestroy()
    {
        TutorialEvents.OnTutorialLoaded -= OnTutorialLoaded;
        if (instance != this) return;
        instance = null;
        if (tutorialState != State.Completed) tutorialState = State.Inactive;
    }

    void OnTutorialLoaded()
    {
        steps = TutorialLoader.instance!.currentTutorial!.tutorial_steps;
        tutorialState = State.Playing;
        currentStep = -1;
        if (steps.Length == 0) HideTutorial();
        else ForceNext();
    }

    /// <summary>Shows the step that follows this index.</summary>
    public void ShowStep(int step)
    {
        currentStep = step;
        ForceNext();
    }

    /// <summary>
    /// Returns the text that <see cref="ShowStep"/> would show, for places without room for the teacher.
    /// </summary>
    public string GetStepText(int step) => steps[step + 1].text;

    /// <summary>Shows the next step at once.</summary>
    public void ForceNext()
    {
        ShowTutorial();
        InternalNext(force: true);
    }

    public void HideTutorial()
    {
        HideButton();
        tutorialState = State.FadingOut;
    }

    void ShowTutorial()
    {
        popup.closeBtn.Visible = isSkippable;
        popup.Center();
        popup.Open();
        HideButton();
        StartHoleMotion();
        tutorialState = State.Playing;
    }

    /// <summary>Shows the next step, or hides the tutorial until the next step is due.</summary>
    /// <param name="force">whether to show the step at once, even if it isn't due yet</param>
    public void InternalNext(bool force)
    {
        if (!autoNext && tutorialState != State.Playing) ShowTutorial();
        if (!autoNext && !force)
        {
            HideTutorial();
            return;
        }
        if (delay > 0 && !force)
        {
            HideTutorial();
            tutorialState = State.Delaying;
            nextTime = App.Time;
            popup.Hide();
            return;
        }
        currentStep++;
        if (currentStep >= steps.Length)
        {
            HideTutorial();
            return;
        }
        shownStep = steps[currentStep];
        popup.SetStep(shownStep);
        var target = Find(shownStep.target_obj);
        if (target != null) Focus(target);
        else if (shownStep.target_obj != "" && !retried)
        {
            retried = true;                                    // the target may appear a moment later
            currentStep--;
            App.Scheduler.After(hiddenBtn, RetryDelay, () => InternalNext(force: true));
        }
        else
        {
            CloseHole();
            currentTarget = null;
            popup.nextBtn.Node.Visible = true;
            HideButton();
            TutorialEvents.Progress(currentStep, steps.Length);
        }
    }

    /// <summary>Returns the topmost visible widget with this ID.</summary>
    Node? Find(string target)
    {
        if (target == "") return null;
        Node? match = App.Stage.Root;
        foreach (string name in target.Split('/')) match = match?.FindAll<Node>(name).FindLast(node => node.IsShown);
        return match;
    }

    void Focus(Node target)
    {
        // The hole is only squeezed while it moves to another target.
        currentEndPositionChangeTime = target != currentTarget ? App.Time : App.Time - size1Duration;
        currentTarget = target;
        HideButton();
        popup.nextBtn.Node.Visible = false;
        if (shownStep.isClickable && target is Widget { IsButton: true })
            App.Scheduler.After(hiddenBtn, ButtonDelay, () => hiddenBtn.Visible = true);
        TutorialEvents.Focus(shownStep.target_obj, Measure(target).Middle);
        TutorialEvents.Progress(currentStep, steps.Length);
    }

    /// <summary>Removes the invisible button over the target, or prevents it from appearing after its delay.</summary>
    void HideButton()
    {
        App.Scheduler.Cancel(hiddenBtn);
        hiddenBtn.Visible = false;
    }

    void OnHiddenClick()
    {
        // Read this before the click, which may request another step.
        bool continuesTutorial = shownStep.isReplacingNextButton;
        ((Widget)currentTarget!).Click();
        if (continuesTutorial) PressNext();
    }

    /// <summary>
    /// Returns the invisible button that covers this button and takes its taps; null if there is none.
    /// </summary>
    public Widget? FindHiddenButtonOver(Widget button) =>
        button == currentTarget && hiddenBtn.IsShown ? hiddenBtn : null;

    /// <summary>Does the same as a tap on the next button.</summary>
    public void PressNext() => popup.nextBtn.Click();

    void OnNext()
    {
        HideTutorial();
        TutorialEvents.Next();
    }
}
