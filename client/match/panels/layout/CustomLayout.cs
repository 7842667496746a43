namespace Velmora.Client.Match;

/// <summary>The player's own places for the controls, and the editor in which he drags them, sizes them and lets them fade.</summary>
public sealed class CustomLayout : Component
{
    const string ChangeKey = "LAST-CHANGE-CUSTOM-LAYOUT";
    const float Smallest = .5f, Largest = 1.5f, SizeStep = .05f, StickMargin = 150;

    // Gone while controls are placed, so that nothing but them is in sight.
    static readonly string[] covered = ["canvas", "CanvasHealthBar", "cameraCornerMove", "cameraCornerMove2", "PracticeSettingView"];

    readonly List<Node> hidden = [];
    LayoutElement[] elements = [];
    Node[] fading = [], shownOnlyHere = [];
    LayoutStore store = null!;
    AnalogStick stick = null!;
    Node panel = null!, shade = null!;
    Widget circleHighlight = null!;
    SliderRow slider = null!, slider2 = null!;
    LayoutElement? currentSelection;
    Vector2 grip;

    /// <summary>The editor is open: no control steers.</summary>
    public static bool isCustomLayout { get; private set; }

    protected override void OnCreate()
    {
        store = new(App.Preferences);
        elements = [.. Elements()];
        fading = [.. elements.Select(e => e.Group).OfType<Node>()];
        shownOnlyHere = [.. Node.FindAll<Node>("skillLevelUpButtons"), .. Node.FindAll<Node>("UiLevelUpSkillEffects"), .. Node.FindAll<Node>("portraitObj"), Node.Find("SkillCancel")];
        stick = Node.Find("DPadOuter").Component<AnalogStick>()!;
        foreach (var element in elements)
        {
            element.Center();
            element.Control.Touched += touch => Touch(element, touch);
        }
        BuildEditor();
        SetOpen(false);
        if (!store.Has(LayoutStore.Factory)) SaveCustomLayoutData(LayoutStore.Factory);
        Load();
        LoadFromAccount();
    }

    protected override void OnDestroy() => isCustomLayout = false;

    IEnumerable<LayoutElement> Elements()
    {
        LayoutElement Make(string control, int ring, string? twin = null, string? aimer = null, string? group = null) =>
            new(Node.Find<Widget>(control), twin == null ? [] : [Node.Find(twin)], aimer == null ? null : Node.Find(aimer), group == null ? null : Node.Find(group), ring);
        for (int i = 0; i < 3; i++) yield return Make("Atk" + i, i == 0 ? 200 : 100, "UiAtk" + i, group: "Atk" + i);
        for (int i = 0; i < 3; i++) yield return Make("LevelUpSkill" + i, 90, "UiLevelUpSkill" + i);
        for (int i = 0; i < 3; i++) yield return Make("Skill" + i, 170, "UiSkill" + i, "skillAimer" + i, "UiSkill" + i);
        for (int i = 0; i < 3; i++) yield return Make("Optional" + i, 120, null, "optionalAimer" + i, "Optional" + i);
        for (int i = 0; i < 3; i++) yield return Make("Portrait" + i, 120);
        yield return Make("dpadInner", 400, "stickAimer");
        yield return Make("SkillCancel", 230, group: "SkillCancel");
    }

    void BuildEditor()
    {
        panel = Scene.Root.Add(App.Screens.Build("layout"));
        shade = Node.Insert(0, panel.Find("layoutShade"));
        circleHighlight = Node.Add(panel.Find<Widget>("circleHighlight"));
        circleHighlight.Pivot = new(.5f);
        (slider, slider2) = (new(panel.Find("slider"), Smallest, Largest, step: SizeStep), new(panel.Find("slider2")));
        slider.Changed += size => { if (currentSelection != null) currentSelection.Size = circleHighlight.Zoom = size; };
        slider2.Changed += opacity => { if (currentSelection?.Group is { } group) group.Alpha = opacity; };
        panel.Find<Widget>("determine").Clicked += DetermineCustomLayout;
        panel.Find<Widget>("cancel").Clicked += CancelCustomLayout;
        panel.Find<Widget>("reset").Clicked += ResetCustomLayout;
        Scene.Root.Find<Widget>("layoutBtn").Clicked += ChangeCustomLayout;
        App.Soon.Panel(panel);
    }

    // ---- records

    async void LoadFromAccount()
    {
        if (!await LoginManager.Record || UserManager.Instance.ObjectId == "" || TapDataStorage.Instance.HasFailed("CustomForm") || Node.IsDestroyed) return;
        store.SignIn();
        if (!isCustomLayout) Load();
    }

    /// <summary>A layout of another device whose first control would lie outside this window gives way to the game's own.</summary>
    void Load()
    {
        var reach = App.Stage.Root.Size * 2 / 3;
        if (Parse(store.Read(LayoutStore.Current)) is { } record && (Math.Abs(record.Controls[0].Place.X) > reach.X || Math.Abs(record.Controls[0].Place.Y) > reach.Y))
            store.Save(LayoutStore.Current, store.Read(LayoutStore.Factory)!);
        SetPos(store.Read(LayoutStore.Current));
    }

    LayoutRecord? Parse(string? record) => record == null ? null : LayoutRecord.Read(record, elements.Length, fading.Length);

    void SaveCustomLayoutData(string key)
    {
        var record = new LayoutRecord(elements.Length, fading.Length);
        for (int i = 0; i < elements.Length; i++) record.Controls[i] = (elements[i].Place, elements[i].Size);
        for (int i = 0; i < fading.Length; i++) record.Opacities[i] = fading[i].Alpha;
        store.Save(key, record.ToString());
    }

    void SetPos(string? text)
    {
        if (Parse(text) is { } record)
        {
            for (int i = 0; i < elements.Length; i++) (elements[i].Place, elements[i].Size) = record.Controls[i];
            for (int i = 0; i < fading.Length; i++) fading[i].Alpha = record.Opacities[i];
        }
        stick.initialPos = stick.aimer!.At;
    }

    // ---- the editor

    public void ChangeCustomLayout()
    {
        App.Stage.ReleaseAll();
        InputManager.Instance?.EndScreenView();
        SetOpen(true);
        Select(null);
    }

    public void DetermineCustomLayout()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        SaveCustomLayoutData(LayoutStore.Current);
        stick.initialPos = stick.aimer!.At;
        SetOpen(false);
    }

    public void CancelCustomLayout()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        SetPos(store.Read(store.Has(LayoutStore.Current) ? LayoutStore.Current : LayoutStore.Factory));
        SetOpen(false);
    }

    public void ResetCustomLayout()
    {
        SetPos(store.Read(LayoutStore.Factory));
        DetermineCustomLayout();
    }

    void SetOpen(bool isOpen)
    {
        isCustomLayout = panel.Visible = shade.Visible = isOpen;
        App.Preferences.SetInt(ChangeKey, isOpen ? 1 : 0);
        circleHighlight.Visible = false;
        foreach (var node in shownOnlyHere) node.Visible = isOpen;
        foreach (var node in hidden) node.Visible = true;
        hidden.Clear();
        if (isOpen) hidden.AddRange(covered.Select(id => Scene.Root.Find(id)).Where(node => node.Visible));
        foreach (var node in hidden) node.Visible = false;
    }

    void Select(LayoutElement? element)
    {
        currentSelection = element;
        slider.Show(element?.Size ?? 1, element != null);
        slider2.Show(element?.Group?.Alpha ?? 1, element?.Group != null);
        circleHighlight.Visible = element != null;
        if (element == null) return;
        (circleHighlight.Size, circleHighlight.Zoom) = (new(element.Ring), element.Size);
        Mark(element);
    }

    void Mark(LayoutElement element) => (circleHighlight.Anchor, circleHighlight.At) = (element.Control.Anchor, element.Control.At);

    void Touch(LayoutElement element, Touch touch)
    {
        if (!isCustomLayout) return;
        if (touch.Phase == Phase.Down)
        {
            Select(element);
            grip = element.Control.Place.Middle - touch.At;
        }
        else if (touch.Phase == Phase.Move && element == currentSelection)
        {
            var (window, at) = (App.Stage.Root.Size, touch.At + grip);
            // The stick needs room round it, and stays in the left thumb's quarter.
            bool isStick = element.Control == stick.dpadInner;
            at = isStick ? Vector2.Clamp(at, new(StickMargin, window.Y / 2), new(window.X / 2, window.Y - StickMargin)) : Vector2.Clamp(at, Vector2.Zero, window);
            element.MoveTo(at, window);
            Mark(element);
        }
    }
}
