namespace Velmora.Client.Match;

/// <summary>The editor in which players move, resize and fade the controls, and their saved layout.</summary>
public sealed class CustomLayout()
    : Panel("layout", "customLayout", opens: static _ => { }, closes: static sounds => sounds.PlayBackReturnSound())
{
    const string ChangeKey = "LAST-CHANGE-CUSTOM-LAYOUT";
    const float MinSize = .5f, MaxSize = 1.5f, SizeStep = .05f, StickMargin = 150, Pale = .25f;

    // Hidden while the editor is open, so that players only see the controls.
    static readonly string[] covered =
        ["canvas", "CanvasHealthBar", "cameraCornerMove", "cameraCornerMove2", "PracticeSettingView"];

    readonly List<Node> hidden = [];
    Node[] shownOnlyHere = [];
    Node skillCancel = null!;
    LayoutControls controls = null!;
    LayoutStore store = null!;
    AnalogStick stick = null!;
    [Id("layoutShade")] readonly Node shade = null!;
    [Id("customLayout")] readonly Widget body = null!;
    [Id] readonly Widget circleHighlight = null!, determine = null!, cancel = null!, reset = null!;
    [Id("slider")] readonly Node size = null!;
    [Id("slider2")] readonly Node opacity = null!;
    SliderRow slider = null!, slider2 = null!;
    LayoutElement? currentSelection;
    Vector2 grip, bodyGrip;

    static readonly PerGame<bool> current = new();

    /// <summary>Whether the editor is open. The controls don't act on the match while it is.</summary>
    public static bool isCustomLayout { get => current.Value; private set => current.Value = value; }

    Vector2 Window => App.Stage.Root.Size;

    protected override void OnCreate()
    {
        store = new(App.Preferences);
        controls = new(Node);
        skillCancel = Node.Find("SkillCancel");
        shownOnlyHere = [.. Node.FindAll<Node>("skillLevelUpButtons"), .. Node.FindAll<Node>("UiLevelUpSkillEffects"),
            .. Node.FindAll<Node>("portraitObj"), skillCancel];
        stick = Node.Find("DPadOuter").GetComponent<AnalogStick>()!;
        foreach (var element in controls.All) element.Control.Touched += touch => Touch(element, touch);
        BuildEditor();
        SetOpen(false);
        if (!store.Has(LayoutStore.Factory)) SaveCustomLayoutData(LayoutStore.Factory);
        Load();
        LoadFromAccount();
    }

    protected override void OnDestroy() => isCustomLayout = false;

    void BuildEditor()
    {
        body.Touched += MoveAside;
        Node.Insert(0, shade);
        Node.Add(circleHighlight);
        circleHighlight.Pivot = new(.5f);
        slider = new(size, MinSize, MaxSize, step: SizeStep);
        slider.Changed += Resize;
        slider2 = new(opacity);
        slider2.Changed += alpha =>
        {
            if (currentSelection?.Group is { } group) group.Alpha = alpha;
        };
        determine.Clicked += DetermineCustomLayout;
        cancel.Clicked += Close;
        CloseButton = cancel;
        reset.Clicked += ResetCustomLayout;
    }

    // ---- records

    async void LoadFromAccount()
    {
        bool isLoaded = await LoginManager.WaitForPlayer(this);
        if (!isLoaded || UserManager.Instance.ObjectId == "") return;
        store.SignIn();
        if (!isCustomLayout) Load();
    }

    /// <summary>
    /// Loads the saved layout. If its first control would be far outside this window, because the layout comes from
    /// another device, the default layout replaces it.
    /// </summary>
    void Load()
    {
        var reach = Window * 2 / 3;
        var saved = controls.Read(store.Read(LayoutStore.Current));
        bool isOutside = saved?.Controls[0].Place is { } first
            && (Math.Abs(first.X) > reach.X || Math.Abs(first.Y) > reach.Y);
        if (isOutside) store.Save(LayoutStore.Current, store.Read(LayoutStore.Factory)!);
        SetPos(store.Read(LayoutStore.Current));
    }

    void SaveCustomLayoutData(string key) => store.Save(key, controls.Write());

    void SetPos(string? text)
    {
        if (controls.Read(text) is { } record) controls.Apply(record);
        foreach (var element in controls.All) element.KeepIn(Window);
        stick.initialPos = stick.aimer!.Position;
    }

    // ---- the editor

    public override void Open()
    {
        App.Stage.ReleaseAll();
        InputManager.Instance?.EndScreenView();
        base.Open();
        SetOpen(true);
        Select(null);
    }

    public void DetermineCustomLayout()
    {
        SaveCustomLayoutData(LayoutStore.Current);
        stick.initialPos = stick.aimer!.Position;
        SetOpen(false);
    }

    /// <summary>Closes the editor without saving. All controls return to their saved positions.</summary>
    public override void Close()
    {
        if (!IsOpen) return;
        base.Close();
        string saved = store.Has(LayoutStore.Current) ? LayoutStore.Current : LayoutStore.Factory;
        SetPos(store.Read(saved));
        SetOpen(false);
    }

    public void ResetCustomLayout()
    {
        SetPos(store.Read(LayoutStore.Factory));
        DetermineCustomLayout();
    }

    void SetOpen(bool isOpen)
    {
        isCustomLayout = isOpen;
        Widgets.Visible = isOpen;
        shade.Visible = isOpen;
        App.Preferences.SetInt(ChangeKey, isOpen ? 1 : 0);
        circleHighlight.Visible = false;
        skillCancel.TakesTouches = isOpen;      // during play, the finger holds a skill button instead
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
        circleHighlight.Size = new(element.Ring);
        circleHighlight.Zoom = element.Size;
        Mark(element);
    }

    void Mark(LayoutElement element)
    {
        circleHighlight.Anchor = element.Control.Anchor;
        circleHighlight.Position = element.Control.Position;
    }

    void Resize(float size)
    {
        if (currentSelection == null) return;
        currentSelection.Size = circleHighlight.Zoom = size;
        currentSelection.KeepIn(Window);
        Mark(currentSelection);
    }

    void Touch(LayoutElement element, Touch touch)
    {
        if (!isCustomLayout) return;
        // Makes the panel translucent, because the control may be dragged behind it.
        body.Alpha = touch.Phase == TouchPhase.Move ? Pale : 1;
        if (touch.Phase == TouchPhase.Down)
        {
            Select(element);
            grip = element.Control.Bounds.Middle - touch.Position;
        }
        else if (touch.Phase == TouchPhase.Move && element == currentSelection)
        {
            var at = touch.Position + grip;
            // The stick needs space around it, and must stay in the lower left quarter, near the left thumb.
            if (element.Control == stick.dpadInner)
                at = Vector2.Clamp(at, new(StickMargin, Window.Y / 2), new(Window.X / 2, Window.Y - StickMargin));
            element.MoveTo(at, Window);
            Mark(element);
        }
    }

    /// <summary>Lets the player drag the editor's panel off the controls that it covers.</summary>
    void MoveAside(Touch touch)
    {
        if (touch.Phase == TouchPhase.Down) bodyGrip = body.Bounds.Middle - touch.Position;
        else if (touch.Phase == TouchPhase.Move)
        {
            var middle = Vector2.Clamp(touch.Position + bodyGrip, body.Size / 2, Window - body.Size / 2);
            body.Position = middle - Window * body.Anchor;
        }
    }
}
