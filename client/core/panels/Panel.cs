using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>A dialog that stays above all panels of a scene until the player answers.</summary>
interface IQuestion;

/// <summary>Marks a short animation, such as flying coins. Panels that open later cover it.</summary>
sealed class Celebration : Component;

/// <summary>
/// A screen that opens and closes: a page that replaces the home screen, a window above it, or a drawer at an edge. Its
/// node contains all widgets of its table. client/README.md has an example.
/// </summary>
/// <param name="table">
/// name of the panel's table in data/screens; "" for a window in the table of another panel, see <see
/// cref="AddWindow"/>
/// </param>
/// <param name="popUp">ID of the widget that pops up; "" for a page</param>
/// <param name="opens">
/// plays the opening sound; null for the default, which is a click for windows in another panel's table
/// </param>
public abstract class Panel(string table, string popUp = "", Action<GUISoundManager>? opens = null,
    Action<GUISoundManager>? closes = null) : Component
{
    const float FadeTime = .12f, MoveTime = .2f;

    static readonly Lazy<Dictionary<string, Type>> panelTypes = new(FindPanelTypes);
    static readonly Action<GUISoundManager> click = static sounds => sounds.PlayCommonButtonClick();

    public string Table => table;

    /// <summary>Whether the panel is a page, which replaces the home screen.</summary>
    public bool IsPage => table != "" && popUp == "";
    public bool IsOpen => Widgets is { Visible: true, IsDestroyed: false };

    /// <summary>The widget that pops up; for a page, the whole screen.</summary>
    protected Node Body { get; set; } = null!;

    /// <summary>The button that closes the panel. Esc presses it, too.</summary>
    protected Widget? CloseButton { get; set; }

    /// <summary>All widgets of the panel's table.</summary>
    public Node Widgets { get; private set; } = null!;

    // ---- creation

    /// <summary>
    /// Returns the scene's panel of this type. The first call creates it; it stays hidden until it is opened.
    /// </summary>
    public static T GetOrCreate<T>(Scene scene) where T : Panel, new() =>
        scene.Root.GetComponentInChildren<T>() ?? AddTo(scene, new T());

    /// <summary>
    /// Returns a closed panel of this type, and creates one if all are open. Several panels of a type may be open at
    /// once, such as the pages of several players.
    /// </summary>
    protected T GetClosed<T>() where T : Panel, new() =>
        Scene.Root.Children.Select(static child => child.GetComponent<T>())
            .FirstOrDefault(static page => page is { IsOpen: false }) ?? AddTo(Scene, new T());

    /// <summary>
    /// Returns the scene's panel for this table and creates it if necessary; null if the table has no panel.
    /// </summary>
    public static Panel? GetOrCreate(Scene scene, string table)
    {
        if (FindOrNull(scene, table) is { } existingPanel) return existingPanel;
        return CreateFor(table) is { } newPanel ? AddTo(scene, newPanel) : null;
    }

    /// <param name="host">the node to attach the panel to, if it must also work while it is closed</param>
    public static T AddTo<T>(Scene scene, T panel, Node? host = null) where T : Panel =>
        Attach(panel, scene.Root.Add(scene.App.Screens.Build(panel.Table)), host);

    /// <summary>Adds a window. Its widgets belong to this panel's table and are hidden until it opens.</summary>
    protected T AddWindow<T>(string id, T window) where T : Panel => Attach(window, Widgets.Find(id));

    /// <summary>All tables that have a panel.</summary>
    public static IEnumerable<string> Tables => panelTypes.Value.Keys.Order();

    /// <summary>
    /// Creates the panel for this table without adding it to a scene; null if the table has no panel.
    /// </summary>
    public static Panel? CreateFor(string table) =>
        panelTypes.Value.TryGetValue(table, out var kind) ? (Panel)Activator.CreateInstance(kind)! : null;

    static Dictionary<string, Type> FindPanelTypes() => typeof(Panel).Assembly.GetTypes()
        .Where(static kind => kind.IsSubclassOf(typeof(Panel)) && !kind.IsAbstract
            && kind.GetConstructor(Type.EmptyTypes) != null)
        .Select(static kind => (((Panel)Activator.CreateInstance(kind)!).Table, Kind: kind))
        .Where(static entry => entry.Table != "")
        .ToDictionary(static entry => entry.Table, static entry => entry.Kind);

    /// <summary>Returns the scene's panel for this table, or null if it hasn't been created.</summary>
    public static Panel? FindOrNull(Scene scene, string table) =>
        scene.Root.Children.Select(static child => child.GetComponent<VisibilityNotifier>()?.Panel)
            .FirstOrDefault(panel => panel?.Table == table);

    static T Attach<T>(T panel, Node node, Node? host = null) where T : Panel
    {
        panel.Widgets = node;
        node.Visible = false;
        try
        {
            panel.BindBody(node);
            IdAttribute.Bind(panel, node);
        }
        catch
        {
            node.Destroy();
            throw;
        }
        (host ?? node).Attach(panel);
        node.Attach(new VisibilityNotifier(panel));
        if (panel.IsPage) BalanceBar.AddTo(node);
        node.Scene!.App.Prerenderer.PreparePanel(node);
        return panel;
    }

    void BindBody(Node node)
    {
        if (popUp == "") Body = IsPage ? node : node.Children[^1];
        else
            Body = node.FindOrNull(popUp)
                ?? throw new KeyNotFoundException($"{node.SourceFile} has no widget \"{popUp}\"");
        // Windows only have a close button. Drawers also close if the player taps next to them.
        var closeButton = IsPage
            ? node.Children.FirstOrDefault(static child => child.Name is "back" or "close" or "closeBtn")
            : Body.FindOrNull("close") ?? Body.FindOrNull("closeBtn");
        CloseButton = closeButton as Widget;
        if (CloseButton != null) CloseButton.Clicked += Close;
        if (!IsDrawer || node.FindOrNull("shade") is not Widget shade) return;
        shade.Clicked += Close;
        CloseButton ??= shade;
    }

    /// <summary>
    /// Whether the panel is a drawer, which fills an edge of the screen and slides in. Small widgets in a corner grow
    /// in place instead, so players can tap them during the animation.
    /// </summary>
    bool IsDrawer => !IsPage && Body.Anchor.X != .5f && Body.Grow.Y == 1;

    // ---- opening and closing

    /// <summary>Opens the panel if it is closed, and closes it if it is open.</summary>
    public void SetActive()
    {
        if (IsOpen) Close();
        else Open();
    }

    public virtual void Open()
    {
        if (IsOpen || IsDestroyed) return;                      // the scene may have closed
        Play(opens ?? (table == "" ? click : static sounds => sounds.PlayEnterHeroRoomSound()));
        Widgets.Visible = true;
        BringToFront();
        App.Tweens.Run(Widgets, FadeTime, t => Widgets.Alpha = t);
        if (IsPage || IsDrawer)
        {
            var edges = new EdgeSlider(IsPage ? Widgets.Children : [Body]);
            App.Tweens.Run(Body, MoveTime, t => edges.Shift(1 - t), Ease.OutBack);
        }
        else App.Tweens.Run(Body, MoveTime, t => Body.Scale = .92f + .08f * t, Ease.OutBack);
    }

    /// <summary>
    /// Moves the panel above all other panels, but below overlays such as the tutorial. Open questions stay on top,
    /// because a page may open by itself while the player is still answering.
    /// </summary>
    void BringToFront()
    {
        var siblings = Widgets.Parent!.Children;
        int end = siblings.Count;
        if (table != "")
            while (IsOverlay(siblings[end - 1])) end--;
        Widgets.Parent.Insert(end, Widgets);
        var questions = siblings.Where(static child => child.GetComponent<PopUpUI>() is { IsShown: true }).ToArray();
        foreach (var question in questions) question.MoveToFront();

        static bool IsOverlay(Node node) =>
            node.GetComponent<VisibilityNotifier>() == null && node.GetComponent<Celebration>() == null;
    }

    public virtual void Close()
    {
        if (!IsOpen) return;
        Play(closes ?? (table == "" ? click : static sounds => sounds.PlaySwitchAndReturnSound()));
        Widgets.Visible = false;
    }

    /// <summary>Closes this panel and opens another page without an animation, like a tab.</summary>
    public void SwitchTo(Panel page)
    {
        Play(static sounds => sounds.PlaySwitchCategoryOp2Sound());
        page.OpenAtOnce();
        Widgets.Visible = false;
    }

    /// <summary>Opens the panel without an animation or a sound.</summary>
    public void OpenAtOnce()
    {
        Widgets.Visible = true;
        Widgets.Alpha = 1;
        BringToFront();
    }

    /// <summary>
    /// Returns whether this node belongs to a question, to the close button of a panel, or to another button that Esc
    /// presses.
    /// </summary>
    internal static bool ClosesPanel(Node? touchedNode)
    {
        var path = new List<Node>();
        for (var node = touchedNode; node != null; node = node.Parent)
        {
            path.Add(node);
            if (node.GetComponent<KeyShortcut>() != null || node.GetComponent<IQuestion>() != null
                || node.GetComponent<VisibilityNotifier>()?.Panel.CloseButton is { } exit && path.Contains(exit))
                return true;
        }
        return false;
    }

    /// <summary>Returns whether a panel or a question covers the home screen.</summary>
    public static bool IsAnyOpen(Scene scene) =>
        scene.Root.Children.Any(static node => node.Visible
            && (node.GetComponent<VisibilityNotifier>() != null || node.GetComponent<IQuestion>() != null));

    /// <summary>Returns the page in front, or null if the home screen is in front.</summary>
    public static Panel? FindFrontPage(Scene scene)
    {
        var page = scene.Root.Children.LastOrDefault(static child =>
            child.Visible && child.GetComponent<VisibilityNotifier>() is { Panel.IsPage: true });
        return page?.GetComponent<VisibilityNotifier>()!.Panel;
    }

    /// <summary>
    /// Closes all panels and questions because the player goes to another screen, for example after accepting an
    /// invitation. No panel may cover that screen, or reappear when the player returns.
    /// </summary>
    public static void CloseAll(Scene scene)
    {
        HideQuestions(scene);
        Close(scene.Root);

        static void Close(Node node)
        {
            if (node.GetComponent<VisibilityNotifier>() != null) node.Visible = false;
            foreach (var child in node.Children.ToArray()) Close(child);
        }
    }

    /// <summary>Hides all questions and takes the keyboard focus from their text fields.</summary>
    public static void HideQuestions(Scene scene)
    {
        scene.App.Stage.SetFocus(null);
        foreach (var child in scene.Root.Children)
            if (child.GetComponent<IQuestion>() != null) child.Visible = false;
    }

    static void Play(Action<GUISoundManager> sound)
    {
        if (GUISoundManager.Instance is { } sounds) sound(sounds);
    }

    /// <summary>Called when the server has sent new account data or prices while the panel is open.</summary>
    protected virtual void OnDataChanged() { }

    // ---- helpers for panels

    /// <summary>Shows a short message at the top of the screen. Does nothing if the panel has been destroyed.</summary>
    protected void ShowToast(LocalizedText text, MessageLevel level = MessageLevel.None)
    {
        if (!IsDestroyed) MessagesUI.AddTo(Scene).AddMessage(text, "", level);
    }

    /// <summary>Asks the player to confirm an action. The question covers everything else.</summary>
    protected void Confirm(string title, LocalizedText question, string yes, Action action, string no = "取消")
    {
        if (!IsDestroyed) PopUpUI.GetOrCreate(Scene).ShowPopUp(title, question, yes, no, action);
    }

    /// <summary>Asks the player to confirm an action that needs a response from the server.</summary>
    protected void Confirm(string title, LocalizedText question, string yes, Func<Task> action, string no = "取消")
    {
        if (IsDestroyed) return;
        var app = App;
        Action press = () => _ = PressHandler.Run(app, () => LoadingOverlay.ShowWhile(Node, action()));
        Confirm(title, question, yes, press, no);
    }

    /// <summary>Notifies the menu whenever the panel is shown or hidden.</summary>
    sealed class VisibilityNotifier(Panel panel) : Component
    {
        public Panel Panel => panel;

        /// <summary>The menu, if it is in the same scene. Panels of a match don't affect the home screen.</summary>
        GUIFeedbacksManager? Menu =>
        GUIFeedbacksManager.Instance is { } menu && menu.Node.Scene == Node.Scene ? menu : null;

        int lastChangeCount;

        protected override void OnShow()
        {
            lastChangeCount = TapDataStorage.Instance.ChangeCount;
            Menu?.OnPanelShown(panel);
        }

        protected override void OnHide() => Menu?.OnPanelHidden(panel);
        protected override void OnDestroy() => OnHide();

        protected override void OnUpdate(float time)
        {
            if (lastChangeCount != TapDataStorage.Instance.ChangeCount)
            {
                lastChangeCount = TapDataStorage.Instance.ChangeCount;
                panel.OnDataChanged();
            }
            if (panel.CloseButton is { } button)
                KeyShortcut.Poll(button, cover: button.Name == "shade" ? panel.Body : null);
        }
    }
}
