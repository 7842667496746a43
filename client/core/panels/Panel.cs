using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>Stands over all panels of a scene until it is answered: yes or no, which name, which hero.</summary>
interface IQuestion;

/// <summary>
/// A screen that opens and closes: a page in place of home, a window over it, or a drawer at an edge. Its node is the whole
/// screen as its table has it, and the steps of its life are those of every component. client/README.md shows one.
/// </summary>
/// <param name="table">its table in data/screens; "" for a window in the table of another panel, see <see cref="Inside"/></param>
/// <param name="popUp">the widget that pops up over the rest; a page has none</param>
/// <param name="opens">its sounds, unless they are the usual ones: a click for a window in another panel's table</param>
public abstract class Panel(string table, string popUp = "", Action<GUISoundManager>? opens = null, Action<GUISoundManager>? closes = null) : Component
{
    const float Fading = .12f, Moving = .2f;

    static readonly Lazy<Dictionary<string, Type>> kinds = new(FindKinds);
    static readonly Action<GUISoundManager> click = static sounds => sounds.PlayCommonButtonClick();

    public string Table => table;

    /// <summary>It takes the place of home.</summary>
    public bool IsPage => table != "" && popUp == "";
    public bool IsOpen => Widgets is { Visible: true, IsDestroyed: false };

    /// <summary>What pops up; of a page all.</summary>
    protected Node Body { get; set; } = null!;

    /// <summary>What closes it, also by Esc.</summary>
    protected Widget? Exit { get; set; }

    /// <summary>All that it shows, as its table has it.</summary>
    public Node Widgets { get; private set; } = null!;

    // ---- how it comes into a scene

    /// <summary>The scene's panel of this kind. It is built when somebody first asks for it, and hidden until it is opened.</summary>
    public static T Of<T>(Scene scene) where T : Panel, new() => scene.Root.ComponentBelow<T>() ?? AddTo(scene, new T());

    /// <summary>One that isn't open: pages of several players may lie over one another.</summary>
    protected T Free<T>() where T : Panel, new() =>
        Scene.Root.Kids.Select(static kid => kid.Component<T>()).FirstOrDefault(static page => page is { IsOpen: false }) ?? AddTo(Scene, new T());

    /// <summary>The same by its table; null when that has no panel.</summary>
    public static Panel? Of(Scene scene, string table) => In(scene, table) ?? (OfTable(table) is { } made ? AddTo(scene, made) : null);

    /// <param name="host">where it lives instead, when it has something to do while it is closed</param>
    public static T AddTo<T>(Scene scene, T panel, Node? host = null) where T : Panel => Put(panel, scene.Root.Add(scene.App.Screens.Build(panel.Table)), host);

    /// <summary>A window that lies hidden in this panel's own table.</summary>
    protected T Inside<T>(string id, T window) where T : Panel => Put(window, Widgets.Find(id));

    /// <summary>The tables that have a panel.</summary>
    public static IEnumerable<string> Tables => kinds.Value.Keys.Order();

    /// <summary>A panel that is not in a scene yet, by its table; null when that has none.</summary>
    public static Panel? OfTable(string table) => kinds.Value.TryGetValue(table, out var kind) ? (Panel)Activator.CreateInstance(kind)! : null;

    static Dictionary<string, Type> FindKinds() => typeof(Panel).Assembly.GetTypes()
        .Where(static kind => kind.IsSubclassOf(typeof(Panel)) && !kind.IsAbstract && kind.GetConstructor(Type.EmptyTypes) != null)
        .Select(static kind => ((Panel)Activator.CreateInstance(kind)!).Table is var table && table != "" ? (table, kind) : default)
        .Where(static found => found.kind != null).ToDictionary(static found => found.table, static found => found.kind);

    /// <summary>The scene's panel of this table.</summary>
    public static Panel? In(Scene scene, string table) =>
        scene.Root.Kids.Select(static kid => kid.Component<Curtain>()?.Panel).FirstOrDefault(panel => panel?.Table == table);

    static T Put<T>(T panel, Node node, Node? host = null) where T : Panel
    {
        (panel.Widgets, node.Visible) = (node, false);
        try
        {
            panel.Place(node);
            IdAttribute.Bind(panel, node);
        }
        catch
        {
            node.Destroy();
            throw;
        }
        (host ?? node).Attach(panel);
        node.Attach(new Curtain(panel));
        if (panel.IsPage) Purse.AddTo(node);
        node.Scene!.App.Soon.Panel(node);
        return panel;
    }

    void Place(Node node)
    {
        Body = popUp != "" ? node.Seek(popUp) ?? throw new KeyNotFoundException($"{node.Table} has no widget \"{popUp}\"") : IsPage ? node : node.Kids[^1];
        // Windows close by their cross, drawers by a tap beside them, too.
        Exit = (IsPage ? node.Kids.FirstOrDefault(static kid => kid.Name is "back" or "close" or "closeBtn")
            : Body.Seek("close") ?? Body.Seek("closeBtn")) as Widget;
        if (Exit != null) Exit.Clicked += Close;
        if (!IsDrawer || node.Seek("shade") is not Widget beside) return;
        beside.Clicked += Close;
        Exit ??= beside;
    }

    /// <summary>What stands in a corner pops up as windows do: it can be tapped at once.</summary>
    bool IsDrawer => !IsPage && Body.Anchor.X != .5f && Body.Grow.Y == 1;

    // ---- opening and closing

    /// <summary>Opens it when it is closed, and closes it when it is open: what its button does.</summary>
    public void SetActive()
    {
        if (IsOpen) Close();
        else Open();
    }

    public virtual void Open()
    {
        if (IsOpen || IsDestroyed) return;                      // its screen may have closed meanwhile
        Play(opens ?? (table == "" ? click : static sounds => sounds.PlayEnterHeroRoomSound()));
        Widgets.Visible = true;
        ComeForward();
        App.Tweens.Run(Widgets, Fading, t => Widgets.Alpha = t);
        if (IsPage || IsDrawer)
        {
            var edges = new Edges(IsPage ? Widgets.Kids : [Body]);
            App.Tweens.Run(Body, Moving, t => edges.Shift(1 - t), Ease.OutBack);
        }
        else App.Tweens.Run(Body, Moving, t => Body.Scale = .92f + .08f * t, Ease.OutBack);
    }

    /// <summary>
    /// Over all other panels, and under what lies over them: lessons show where to tap. Who is asked something still sees the question, also when a
    /// page opens by itself.
    /// </summary>
    void ComeForward()
    {
        var kids = Widgets.Parent!.Kids;
        int end = kids.Count;
        if (table != "") while (kids[end - 1].Component<Curtain>() == null) end--;
        Widgets.Parent.Insert(end, Widgets);
        foreach (var question in kids.Where(static kid => kid.Component<PopUpUI>() is { IsShown: true }).ToArray()) question.ToFront();
    }

    public virtual void Close()
    {
        if (!IsOpen) return;
        Play(closes ?? (table == "" ? click : static sounds => sounds.PlaySwitchAndReturnSound()));
        Widgets.Visible = false;
    }

    /// <summary>Another page in place of this one, as behind a tab: without a way in or out.</summary>
    public void TurnTo(Panel page)
    {
        Play(static sounds => sounds.PlaySwitchCategoryOp2Sound());
        (page.Widgets.Visible, page.Widgets.Alpha) = (true, 1);
        page.ComeForward();
        Widgets.Visible = false;
    }

    /// <summary>A touch there closes a panel, or what lies over it.</summary>
    internal static bool LeadsOut(Node? touched)
    {
        var path = new List<Node>();
        for (var node = touched; node != null; node = node.Parent)
        {
            path.Add(node);
            if (node.Component<WayOut>() != null || node.Component<IQuestion>() != null
                || node.Component<Curtain>()?.Panel.Exit is { } exit && path.Contains(exit)) return true;
        }
        return false;
    }

    /// <summary>Something lies over home: a panel, or a question.</summary>
    public static bool IsAnyOpen(Scene scene) =>
        scene.Root.Kids.Any(static node => node.Visible && (node.Component<Curtain>() != null || node.Component<IQuestion>() != null));

    /// <summary>
    /// The player goes elsewhere, as after an accepted invitation: nothing may cover that, nor be back when he returns. Questions are
    /// denied.
    /// </summary>
    public static void CloseAll(Scene scene)
    {
        DropQuestions(scene);
        Close(scene.Root);

        static void Close(Node node)
        {
            if (node.Component<Curtain>() != null) node.Visible = false;
            foreach (var kid in node.Kids.ToArray()) Close(kid);
        }
    }

    /// <summary>Nobody answers them any more, and no field takes the keys of what comes now.</summary>
    public static void DropQuestions(Scene scene)
    {
        scene.App.Stage.SetFocus(null);
        foreach (var kid in scene.Root.Kids)
            if (kid.Component<IQuestion>() != null) kid.Visible = false;
    }

    static void Play(Action<GUISoundManager> sound)
    {
        if (GUISoundManager.Instance is { } sounds) sound(sounds);
    }

    /// <summary>While it is open the server has told what he owns, or what things cost: perhaps it is something else by now.</summary>
    protected virtual void OnNews() { }

    // ---- what a panel needs again and again

    /// <summary>A short message at the top of the screen. Whoever has left it hears nothing.</summary>
    protected void Say(Sentence text, MessageLevel level = MessageLevel.None)
    {
        if (!IsDestroyed) MessagesUI.AddTo(Scene).AddMessage(text, "", level);
    }

    /// <summary>A question over everything; the first answer does something.</summary>
    protected void Ask(string title, Sentence question, string yes, Action confirmed, string no = "取消")
    {
        if (!IsDestroyed) PopUpUI.Of(Scene).ShowPopUp(title, question, yes, no, confirmed);
    }

    /// <summary>The same for what the server answers.</summary>
    protected void Ask(string title, Sentence question, string yes, Func<Task> confirmed, string no = "取消")
    {
        if (IsDestroyed) return;
        var app = App;
        Action press = () => _ = Press.Run(app, () => Waiting.For(Node, confirmed()));
        Ask(title, question, yes, press, no);
    }

    /// <summary>Tells the menu when the panel comes and goes, whoever shows or hides it.</summary>
    sealed class Curtain(Panel panel) : Component
    {
        public Panel Panel => panel;

        /// <summary>A match lies over the menu: its panels have nothing to do with home.</summary>
        GUIFeedbacksManager? Menu => GUIFeedbacksManager.Instance is { } menu && menu.Node.Scene == Node.Scene ? menu : null;

        int news;

        protected override void OnShow()
        {
            news = TapDataStorage.Instance.News;
            Menu?.Shown(panel);
        }

        protected override void OnHide() => Menu?.Hidden(panel);
        protected override void OnDestroy() => OnHide();

        protected override void OnUpdate(float time)
        {
            if (news != TapDataStorage.Instance.News)
            {
                news = TapDataStorage.Instance.News;
                panel.OnNews();
            }
            if (panel.Exit is { } button) WayOut.Hear(button, over: button.Name == "shade" ? panel.Body : null);
        }
    }
}
