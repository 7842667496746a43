namespace Velmora.Client.Tests.Match;

/// <summary>
/// A simulated player who doesn't know the game. It taps the widget in the hole of the mask, and swipes like the paw.
/// If there is only a text, it walks to the arrow, or attacks if there is no arrow.
/// </summary>
sealed class TutorialPlayer
{
    const int Stick = 1, Tap = 2;
    static readonly Key[] all = [Key.Right, Key.Left, Key.D1, Key.Space, Key.Q];

    /// <summary>The buttons to tap when a paw points at them without a mask.</summary>
    static readonly (string Paw, string Button)[] pointed =
        [("lesson4", "Skill0"), ("lesson6", "lessonSpot"), ("lesson8", "statisticsBtn")];

    readonly App app;
    double until, next;
    Vector2 from, to;
    bool isSwiping;

    public TutorialPlayer(Scene scene)
    {
        app = scene.App;
        app.Scheduler.Every(scene.Root, .01f, Act);
    }

    /// <summary>Seconds for which a finger stays on a stick, and seconds between two taps.</summary>
    public float SwipeTime = 1.2f, Pause = .5f;

    /// <summary>Whether it walks, learns and fights with the keys that the buttons show.</summary>
    public bool UsesKeys;
    public bool Skips;

    /// <summary>Whether it never stops attacking once it has learned how.</summary>
    public bool KeepsStriking;

    /// <summary>All texts that it has read, in order.</summary>
    public List<string> ReadTexts { get; } = [];

    void Act()
    {
        Read();
        Swipe();
        foreach (var key in all) app.Keys.Up(key);
        if (KeepsStriking && ReadTexts.Contains("攻击敌方单位")) app.Keys.Down(Key.Space);
        if (app.Time < next) return;
        if (Skips && Seen("skipTutorialObj") is { } skip) Press(skip);
        else if (UsesKeys && Press()) next = app.Time + Pause;
        else if (Seen("hiddenBtn") is { } hole) Press(hole);
        else if (Seen("nextBtn") is { } button) Press(button);
        else if (Seen("lesson7") != null && Seen("step7Mask") == null)
            Begin(Seen("cameraCornerMove")!.Bounds.Middle, -200);
        else if (Seen("paw") is { } paw)
            Begin(paw.Parent!.Find("way").Bounds.Position, paw.Parent.Find<Widget>("way").Flip ? -200 : 200);
        else if (Array.Find(pointed, pair => Seen(pair.Paw) != null).Button is { } shown)
            Press(Seen(shown)!);
        else if (Seen("arrow") != null) Begin(Seen("DPadInner")?.Bounds.Middle ?? from, 150);
        else if (Seen("lesson3") != null || Seen("tipsObj") != null) Press(Seen("Atk0")!);
    }

    Node? Seen(string id) => app.Stage.Root.FindAll<Node>(id).Find(node => node.IsShown);

    void Read()
    {
        var label = (Widget?)(Seen("tipsTxt") ?? Seen("contentText"));
        if (label != null && ReadTexts.LastOrDefault() != label.Text) ReadTexts.Add(label.Text);
    }

    /// <summary>
    /// Presses the key for the current lesson. Returns false if the lesson has no key, or if the hero only walks.
    /// </summary>
    bool Press()
    {
        if (FindKey() is not { } key) return false;
        app.Keys.Down(key);
        return key is not (Key.Left or Key.Right);
    }

    Key? FindKey()
    {
        if (Seen("lesson1") != null) return Key.D1;
        if (Seen("lesson4") != null) return Key.Q;
        if (Seen("handMoveLeft") != null) return Key.Left;
        if (Seen("lesson2") != null || Seen("arrow") != null) return Key.Right;
        return Seen("lesson3") != null || Seen("tipsObj") != null ? Key.Space : null;
    }

    void Press(Node button)
    {
        next = app.Time + Pause;
        app.Stage.Pointer(Tap, TouchPhase.Down, button.Bounds.Middle * app.Stage.PixelsPerUnit);
        app.Stage.Pointer(Tap, TouchPhase.Up, button.Bounds.Middle * app.Stage.PixelsPerUnit);
    }

    void Begin(Vector2 at, float distance)
    {
        if (isSwiping) return;
        isSwiping = true;
        from = at;
        to = at + new Vector2(distance, 0);
        until = app.Time + SwipeTime;
        app.Stage.Pointer(Stick, TouchPhase.Down, at * app.Stage.PixelsPerUnit);
    }

    void Swipe()
    {
        if (!isSwiping) return;
        float share = 1 - (float)(until - app.Time) / SwipeTime;
        isSwiping = share < 1;
        var finger = Vector2.Lerp(from, to, Math.Min(1, share * 4));
        app.Stage.Pointer(Stick, isSwiping ? TouchPhase.Move : TouchPhase.Up, finger * app.Stage.PixelsPerUnit);
    }
}
