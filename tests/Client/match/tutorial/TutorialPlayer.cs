namespace Velmora.Client.Tests.Match;

/// <summary>
/// A simulated player who doesn't know the game. It taps the only widget that the tutorial leaves uncovered, and
/// swipes as the animated paw shows. If there is only a text, it walks to the arrow, or attacks if there is no arrow.
/// </summary>
sealed class TutorialPlayer
{
    const int StickFinger = 1, TapFinger = 2;
    static readonly Key[] keys = [Key.Right, Key.Left, Key.D1, Key.Space, Key.Q];

    /// <summary>The buttons to tap when a paw points at them without a mask.</summary>
    static readonly (string Paw, string Button)[] pawTargets =
        [("lesson4", "Skill0"), ("lesson6", "lessonSpot"), ("lesson8", "statisticsBtn")];

    readonly App app;
    double swipeEnd, nextActionTime;
    Vector2 swipeStart, swipeTarget;
    bool isSwiping;

    public TutorialPlayer(Scene scene)
    {
        app = scene.App;
        app.Scheduler.Every(scene.Root, .01f, ChooseAction);
    }

    /// <summary>Seconds that a swipe takes, and seconds between two taps.</summary>
    public float SwipeTime = 1.2f, Pause = .5f;

    /// <summary>Whether the player walks, learns skills and fights with keys instead of touches.</summary>
    public bool UsesKeys;
    public bool SkipsTutorial;

    /// <summary>Whether the player attacks all the time after the lesson about attacking.</summary>
    public bool NeverStopsAttacking;

    /// <summary>All texts of the tutorial that the player has seen, in order.</summary>
    public List<string> SeenTexts { get; } = [];

    void ChooseAction()
    {
        ReadText();
        ContinueSwipe();
        foreach (var key in keys) app.Keys.ReleaseKey(key);
        if (NeverStopsAttacking && SeenTexts.Contains("攻击敌方单位")) app.Keys.PressKey(Key.Space);
        if (app.Time < nextActionTime) return;
        if (SkipsTutorial && FindVisible("skipTutorialObj") is { } skipButton) Press(skipButton);
        else if (UsesKeys && PressKey()) nextActionTime = app.Time + Pause;
        else if (FindVisible("hiddenBtn") is { } uncoveredButton) Press(uncoveredButton);
        else if (FindVisible("nextBtn") is { } button) Press(button);
        else if (FindVisible("lesson7") != null && FindVisible("step7Mask") == null)
            StartSwipe(FindVisible("cameraCornerMove")!.Bounds.Middle, -200);
        else if (FindVisible("paw") is { } paw)
            StartSwipe(paw.Parent!.Find("way").Bounds.Position, paw.Parent.Find<Widget>("way").Flip ? -200 : 200);
        else if (Array.Find(pawTargets, pair => FindVisible(pair.Paw) != null).Button is { } buttonId)
            Press(FindVisible(buttonId)!);
        else if (FindVisible("arrow") != null) StartSwipe(FindVisible("DPadInner")?.Bounds.Middle ?? swipeStart, 150);
        else if (FindVisible("lesson3") != null || FindVisible("tipsObj") != null) Press(FindVisible("Atk0")!);
    }

    Node? FindVisible(string id) => app.Stage.Root.FindAll<Node>(id).Find(node => node.IsShown);

    void ReadText()
    {
        var label = (Widget?)(FindVisible("tipsTxt") ?? FindVisible("contentText"));
        if (label != null && SeenTexts.LastOrDefault() != label.Text) SeenTexts.Add(label.Text);
    }

    /// <summary>
    /// Presses the key for the current lesson. Returns false if the lesson has no key, or if the hero only walks.
    /// </summary>
    bool PressKey()
    {
        if (FindKey() is not { } key) return false;
        app.Keys.PressKey(key);
        return key is not (Key.Left or Key.Right);
    }

    Key? FindKey()
    {
        if (FindVisible("lesson1") != null) return Key.D1;
        if (FindVisible("lesson4") != null) return Key.Q;
        if (FindVisible("handMoveLeft") != null) return Key.Left;
        if (FindVisible("lesson2") != null || FindVisible("arrow") != null) return Key.Right;
        return FindVisible("lesson3") != null || FindVisible("tipsObj") != null ? Key.Space : null;
    }

    void Press(Node button)
    {
        nextActionTime = app.Time + Pause;
        app.Stage.HandlePointer(TapFinger, TouchPhase.Down, button.Bounds.Middle * app.Stage.PixelsPerUnit);
        app.Stage.HandlePointer(TapFinger, TouchPhase.Up, button.Bounds.Middle * app.Stage.PixelsPerUnit);
    }

    void StartSwipe(Vector2 position, float distance)
    {
        if (isSwiping) return;
        isSwiping = true;
        swipeStart = position;
        swipeTarget = position + new Vector2(distance, 0);
        swipeEnd = app.Time + SwipeTime;
        app.Stage.HandlePointer(StickFinger, TouchPhase.Down, position * app.Stage.PixelsPerUnit);
    }

    void ContinueSwipe()
    {
        if (!isSwiping) return;
        float progress = 1 - (float)(swipeEnd - app.Time) / SwipeTime;
        isSwiping = progress < 1;
        var finger = Vector2.Lerp(swipeStart, swipeTarget, Math.Min(1, progress * 4));
        app.Stage.HandlePointer(StickFinger, isSwiping ? TouchPhase.Move : TouchPhase.Up,
            finger * app.Stage.PixelsPerUnit);
    }
}
