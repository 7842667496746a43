namespace Velmora.Client.Match;

/// <summary>The editor in which players move, resize and fade the controls, and their saved layout.</summary>
public sealed class CustomLayout()
    : Panel("layout", "customLayout", opens: static _ => { }, closes: static sounds => sounds.PlayBackReturnSound())
{
    /// <summary>1 while the editor is open. The client only writes it, and reads isCustomLayout instead.</summary>
    const string ChangeKey = "LAST-CHANGE-CUSTOM-LAYOUT";
    const float MinSize = .5f, MaxSize = 1.5f, SizeStep = .05f, StickMargin = 150, DraggedAlpha = .25f;

    // Hidden while the editor is open, so that players only see the controls.
    static readonly string[] hiddenNodeIds =
        ["canvas", "CanvasHealthBar", "cameraCornerMove", "cameraCornerMove2", "PracticeSettingView"];

    readonly List<Node> hiddenNodes = [];
    Node[] editorOnlyNodes = [];
    Node skillCancel = null!;
    LayoutControls controls = null!;
    LayoutStore store = null!;
    AnalogStick stick = null!;
    [Id("layoutShade")] readonly Node shade = null!;
    [Id("customLayout")] readonly Widget body = null!;
    [Id] readonly Widget circleHighlight = null!;           // the ring around the selected control
    [Id] readonly Widget determine = null!;                 // saves the layout
    [Id] readonly Widget cancel = null!, reset = null!;
    [Id("slider")] readonly Node sizeRow = null!;
    [Id("slider2")] readonly Node opacityRow = null!;
    SliderRow slider = null!;                               // changes the size of the selected control
    SliderRow slider2 = null!;                              // changes its opacity
    LayoutElement? currentSelection;
    Vector2 dragOffset, panelDragOffset;

    static readonly PerGame<bool> isEditorOpen = new();

    /// <summary>Whether the editor is open. While it is open, the controls don't act on the match.</summary>
    public static bool isCustomLayout { get => isEditorOpen.Value; private set => isEditorOpen.Value = value; }

    Vector2 WindowSize => App.Stage.Root.Size;

    protected override void OnCreate()
    {
        store = new(App.Preferences);
        controls = new(Node);
        skillCancel = Node.Find("SkillCancel");
        editorOnlyNodes = [.. Node.FindAll<Node>("skillLevelUpButtons"), .. Node.FindAll<Node>("UiLevelUpSkillEffects"),
            .. Node.FindAll<Node>("portraitObj"), skillCancel];
        stick = Node.Find("DPadOuter").GetComponent<AnalogStick>()!;
        foreach (var element in controls.Elements) element.Control.Touched += touch => Touch(element, touch);
        BuildEditor();
        SetOpen(false);
        if (!store.Has(LayoutStore.DefaultKey)) store.Save(LayoutStore.DefaultKey, controls.Write());
        Load();
        LoadFromAccount();
    }

    protected override void OnDestroy() => isCustomLayout = false;

    void BuildEditor()
    {
        body.Touched += DragPanel;
        Node.Insert(0, shade);
        Node.Add(circleHighlight);
        circleHighlight.Pivot = new(.5f);
        slider = new(sizeRow, MinSize, MaxSize, step: SizeStep);
        slider.Changed += Resize;
        slider2 = new(opacityRow);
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
        var maxDistance = WindowSize * 2 / 3;
        var record = controls.Read(store.Read(LayoutStore.CurrentKey));
        bool isOutside = record?.Controls[0].Place is { } firstPosition
            && (Math.Abs(firstPosition.X) > maxDistance.X || Math.Abs(firstPosition.Y) > maxDistance.Y);
        if (isOutside) store.Save(LayoutStore.CurrentKey, store.Read(LayoutStore.DefaultKey)!);
        SetPos(store.Read(LayoutStore.CurrentKey));
    }

    /// <summary>Applies a layout, and keeps all controls inside the window.</summary>
    void SetPos(string? text)
    {
        if (controls.Read(text) is { } record) controls.Apply(record);
        foreach (var element in controls.Elements) element.KeepIn(WindowSize);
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

    /// <summary>Saves the layout and closes the editor.</summary>
    public void DetermineCustomLayout()
    {
        store.SaveChoice(controls.Write());
        stick.initialPos = stick.aimer!.Position;
        SetOpen(false);
    }

    /// <summary>Closes the editor without saving. All controls return to their saved positions.</summary>
    public override void Close()
    {
        if (!IsOpen) return;
        base.Close();
        string savedKey = store.Has(LayoutStore.CurrentKey) ? LayoutStore.CurrentKey : LayoutStore.DefaultKey;
        SetPos(store.Read(savedKey));
        SetOpen(false);
    }

    public void ResetCustomLayout()
    {
        SetPos(store.Read(LayoutStore.DefaultKey));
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
        foreach (var node in editorOnlyNodes) node.Visible = isOpen;
        foreach (var node in hiddenNodes) node.Visible = true;
        hiddenNodes.Clear();
        if (isOpen) hiddenNodes.AddRange(hiddenNodeIds.Select(id => Scene.Root.Find(id)).Where(node => node.Visible));
        foreach (var node in hiddenNodes) node.Visible = false;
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
        MoveHighlight(element);
    }

    void MoveHighlight(LayoutElement element)
    {
        circleHighlight.Anchor = element.Control.Anchor;
        circleHighlight.Position = element.Control.Position;
    }

    void Resize(float size)
    {
        if (currentSelection == null) return;
        currentSelection.Size = size;
        circleHighlight.Zoom = size;
        currentSelection.KeepIn(WindowSize);
        MoveHighlight(currentSelection);
    }

    void Touch(LayoutElement element, Touch touch)
    {
        if (!isCustomLayout) return;
        // Makes the panel translucent, because the control may be dragged behind it.
        body.Alpha = touch.Phase == TouchPhase.Move ? DraggedAlpha : 1;
        if (touch.Phase == TouchPhase.Down)
        {
            Select(element);
            dragOffset = element.Control.Bounds.Middle - touch.Position;
        }
        else if (touch.Phase == TouchPhase.Move && element == currentSelection)
        {
            var position = touch.Position + dragOffset;
            // The stick needs space around it, and must stay in the lower left quarter, near the left thumb.
            if (element.Control == stick.dpadInner)
                position = Vector2.Clamp(position, new(StickMargin, WindowSize.Y / 2),
                    new(WindowSize.X / 2, WindowSize.Y - StickMargin));
            element.MoveTo(position, WindowSize);
            MoveHighlight(element);
        }
    }

    /// <summary>Lets the player drag the editor's panel off the controls that it covers.</summary>
    void DragPanel(Touch touch)
    {
        if (touch.Phase == TouchPhase.Down) panelDragOffset = body.Bounds.Middle - touch.Position;
        else if (touch.Phase == TouchPhase.Move)
        {
            var middle = Vector2.Clamp(touch.Position + panelDragOffset, body.Size / 2, WindowSize - body.Size / 2);
            body.Position = middle - WindowSize * body.Anchor;
        }
    }
}
