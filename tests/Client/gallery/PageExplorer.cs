using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Presses every button that it can reach on a page and in the windows that the page opens. Other pages have their own
/// turn.
/// </summary>
/// <param name="before">
/// an earlier run on the same page. This run goes in reverse order, and so reaches buttons that the earlier one had
/// used up
/// </param>
sealed class PageExplorer(TestScene test, string table, PageExplorer? before)
{
    /// <summary>A word that can be sent as a message, and the name of a player who can be found.</summary>
    const string somebody = "PurrfectStorm";

    /// <summary>More layers than a player ever has open.</summary>
    const int MaxLayers = 8;

    static readonly HashSet<string> pages = [.. Panel.Tables.Where(static table => Panel.CreateFor(table)!.IsPage)];

    readonly HashSet<string> done = [], pressed = [];

    /// <summary>For each button, the button that was pressed last when this one became reachable.</summary>
    readonly Dictionary<string, string> openers = [];
    int messagesSeen = test.ShownMessages.Count, tapped;
    Scene scene = null!;

    /// <summary>
    /// The button that was pressed last: a button of the page itself, or one in the window that it has opened.
    /// </summary>
    public string LastButton { get; private set; } = "";

    /// <summary>Whether this button has never been pressed before.</summary>
    public bool IsNew => before?.HasPressed(LastButton) != true;

    bool HasPressed(string path) => pressed.Contains(path) || before?.HasPressed(path) == true;

    public string Table => table;

    /// <summary>The roots of all scenes, including what is hidden.</summary>
    public IEnumerable<Node> Shown => test.App.Scenes.All.Select(static scene => scene.Root);

    Panel? Page => Panel.FindOrNull(scene, table);

    /// <summary>The messages since the last tap.</summary>
    public IEnumerable<string> ShownMessages => test.ShownMessages.Skip(tapped);

    public void Tap(Widget button)
    {
        tapped = test.ShownMessages.Count;
        test.App.Stage.Tap(button);
    }

    public async Task Open()
    {
        await Until(static () => Outbox.Instance.Pending.Count == 0 && !TapDataStorage.Instance.HasUnsentChanges);
        if (!await LoginManager.PlayerLoaded) _ = LoginManager.Instance!.Start();
        Assert.True(await LoginManager.PlayerLoaded);
        // A match goes on.
        if (IsThere && scene is GameScene && Page is { IsOpen: false } and not CharacterSelectionManager and var closed)
            closed.Open();
        else if (!IsThere || !IsOpen) Begin();
        bool wasOpen = IsOpen;
        await Until(() =>
        {
            // The last tap may lead away only now, or the time to choose a hero may be over.
            if (!IsThere || wasOpen && !IsOpen) Begin();
            wasOpen = IsOpen;
            return wasOpen;
        });
    }

    bool IsThere => scene != null && test.App.Scenes.All.Contains(scene);
    bool IsOpen => Page is { IsOpen: true };

    void Begin()
    {
        scene = PanelScene.Of(Panel.CreateFor(table)!);
        test.App.Scenes.Load(scene);
    }

    /// <summary>Waits until the rewards have flown to the balances, which count them.</summary>
    public void WaitForBalances() => test.Run(3, .1f);

    /// <summary>Returns the texts on the page. Empty in a match, where they change all the time.</summary>
    public Dictionary<string, string> Reads() =>
        Page is { } page && scene is not GameScene ? PageNumbers.ReadTexts(page, withWords: true) : [];

    /// <summary>Returns the texts that have changed although nothing has happened.</summary>
    public IEnumerable<string> Changed(Dictionary<string, string> before) => Reads()
        .Where(text => before.GetValueOrDefault(text.Key, text.Value) != text.Value)
        .Select(text =>
            $"{text.Key} changed from \"{before[text.Key]}\" to \"{text.Value}\", although nothing has happened");

    /// <summary>Compares the page with the same page on another device. Windows that are open stay open.</summary>
    public async Task<IEnumerable<string>> FindDifferences(SampleAccount account)
    {
        if (scene is GameScene) return [];
        var (_, odd) = await PageNumbers.Compare([table], _ => Read(), pages =>
            account.RunOnOtherDevice(test.Remembered, device => PageNumbers.Read(device, pages, withWords: true)));
        Assert.True(await TapDataStorage.Instance.LoadAll());       // the visit on the other device has changed the cat
        return odd.Select(static text => $"{text.Key} shows \"{text.Value.Own}\" instead of \"{text.Value.Anew}\"");
    }

    async Task<Dictionary<string, string>> Read()
    {
        var page = Panel.AddTo(scene, Panel.CreateFor(table)!);
        PanelScene.Open(page);
        await PageNumbers.WaitUntilLoaded(test.App);
        var all = PageNumbers.ReadTexts(page, withWords: true);
        page.Widgets.Destroy();
        test.App.Preferences.Save();
        return all;
    }

    Task Until(Func<bool> condition) => Wait.Until(async () =>
    {
        await WaitForAnswers();
        return condition();
    }, description: $"{table} comes to rest after {LastButton}");

    /// <summary>Fills every text field that can be reached with something sensible, if the field accepts it.</summary>
    void Write()
    {
        foreach (var place in Buttons(scene.Root).Where(static button => button.Look is "field").ToArray())
        {
            test.App.Stage.Tap(place);
            if (test.App.Stage.Focus is TextField { Text: "" } field)
                field.OnTextTyped(field.MaxLength == RoomProperties.AccessCodeLength ? "123456" : somebody);
            test.App.Stage.SetFocus(null);
        }
    }

    /// <summary>
    /// Returns the next button. Windows that a tap has closed are opened again for the buttons that are left in them.
    /// </summary>
    public async Task<Widget?> Find()
    {
        if (Next() is { } near) return near;
        while (scene is not GameScene && openers.Keys.FirstOrDefault(path => !done.Contains(path)) is { } left)
        {
            await Return(left);
            if (Next() is { } far) return far;
            done.Add(left);                                 // nothing leads there any more
        }
        return null;
    }

    /// <summary>Goes back to where this button can be pressed.</summary>
    async Task Return(string path)
    {
        Begin();
        LastButton = "";
        await Open();
        foreach (string step in GetSteps(path).Reverse())
        {
            if (Reached().FirstOrDefault(open => open.Path == step).Button is not { } button) break;
            LastButton = step;
            Tap(button);
            await WaitForAnswers();
        }
    }

    /// <summary>
    /// Presses the last button again, even if the page has closed since, because it may lead to more.
    /// </summary>
    public async Task PressAgain()
    {
        string path = LastButton;
        if (scene is not GameScene) await Return(path);
        LastButton = path;
        if (Reached().FirstOrDefault(open => open.Path == path).Button is { } button) Tap(button);
        await WaitForAnswers();
    }

    IEnumerable<string> GetSteps(string path)
    {
        while ((path = openers.GetValueOrDefault(path, "")) != "") yield return path;
    }

    /// <summary>Returns the next button, starting with the topmost layer.</summary>
    Widget? Next()
    {
        test.App.Stage.UpdateLayout();
        Write();
        foreach (var (_, path) in Reached()) openers.TryAdd(path, LastButton);
        foreach (var layer in Layers)
        {
            var (button, path) = Reached(layer).Where(open => !done.Contains(open.Path))
                .OrderBy(static open => GetPriority(open.Button))
                .ThenBy(open => before?.HasPressed(open.Path) == true)
                .FirstOrDefault();
            if (button != null)
            {
                LastButton = path;
                done.Add(path);
                pressed.Add(path);
                return button;
            }
            if (layer == Page?.Widgets) return null;
            if (layer.Children.Count > 0 && layer.Name != "messages") layer.Visible = false;   // this layer is complete
        }
        return null;
    }

    /// <summary>The visible layers, topmost first.</summary>
    Node[] Layers => [.. scene.Root.Children.Where(static layer => layer.IsShown).Reverse()];

    IEnumerable<(Widget Button, string Path)> Reached() => Layers.SelectMany(Reached);

    IEnumerable<(Widget Button, string Path)> Reached(Node layer)
    {
        if (layer != Page?.Widgets && pages.Contains(layer.Name)) return [];
        // All questions look the same, so their buttons are named after the button that asked.
        string path = layer.SourceFile == null ? LastButton.Split(" > ")[0] + " > " : "";
        var all = Buttons(layer).Select(button => (button, path + Path(button)));
        return before == null ? all : all.Reverse();
    }

    IEnumerable<Widget> Buttons(Node node)
    {
        if (!node.Visible) return [];
        var below = node is ScrollList ? Ends(node) : node.Children.SelectMany(Buttons);
        return node is Widget button && Reaches(button) ? below.Append(button) : below;
    }

    /// <summary>
    /// Returns the buttons of a list. Two rows of each kind are enough: owned items mostly come first, and those for
    /// sale last. In a match one row has to do, because the match doesn't wait.
    /// </summary>
    IEnumerable<Widget> Ends(Node rows)
    {
        Widget[][] all = [.. rows.Children.Select(row => Buttons(row).ToArray()).Where(static row => row.Length > 0)];
        if (scene is GameScene) return all.FirstOrDefault() ?? [];
        return all.Take(1).Concat(all.Skip(1).Reverse()).SelectMany(static row => row);
    }

    /// <summary>Sorts buttons: first the content of a page, then its tabs, and last those that close it.</summary>
    static int GetPriority(Widget button) => button.Name switch
    {
        "close" or "closeBtn" or "back" or "cancelLabel" or "cancellationBtn" or "nameCancel" or "onCancel"
            or "backLobbyBtn" or "shade" => 2,
        var name => name.StartsWith("toggle", StringComparison.Ordinal) ? 1 : 0
    };

    public bool Reaches(Widget button) =>
        button is { IsButton: true, IsActive: true, IsShown: true, TotalAlpha: > 0 }
            && test.App.Stage.Root.HitTest(button.Bounds.Middle) is { } hit
            && PanelSceneTests.IsIn(hit, button);

    string Path(Node node)
    {
        if (node.Parent is not { Parent.Parent: not null } outer) return node.Name;
        if (outer is not ScrollList) return $"{Path(outer)}/{node.Name}";
        string other = node == outer.Children[0] ? "" : "other ";
        return $"{Path(outer)}/{other}{node.Name}{Kind(node)}";
    }

    /// <summary>Returns the names of a row's buttons, because the rows of a list may differ.</summary>
    string Kind(Node row) =>
        string.Concat(Buttons(row).Where(button => button != row).Select(static button => "+" + button.Name));

    bool usesKeys;

    /// <summary>Closes everything above the home screen, alternately by buttons and by Esc.</summary>
    /// <returns>the name of what can't be closed, or null</returns>
    public string? CloseAll()
    {
        usesKeys = !usesKeys;
        for (int i = 0; i < MaxLayers; i++)
        {
            test.Run(.5f, .05f);                                // long enough for the waiting animation to appear
            if (test.App.Scenes.All[^1] != scene || (scene is GameScene ? !IsOpen : !Panel.IsAnyOpen(scene)))
                return null;
            var exit = usesKeys ? null
                : Reached().FirstOrDefault(static open => GetPriority(open.Button) == 2).Button;
            if (exit != null) Tap(exit);
            else
            {
                test.App.Keys.Down(Key.Escape);
                test.Run(.1f, .05f);
                test.App.Keys.Up(Key.Escape);
            }
        }
        return Layers[0].Name;
    }

    /// <summary>Returns whether the player sees a new message, or that something is on its way.</summary>
    bool HasFeedback()
    {
        int before = messagesSeen;
        messagesSeen = test.ShownMessages.Count;
        return messagesSeen > before || Outbox.Instance.Pending.Count > 0 || TapDataStorage.Instance.HasUnsentChanges
            || test.App.Scenes.All.Any(static scene => scene.Root.FindOrNull("unanswered") is { IsShown: true });
    }

    /// <summary>Waits until all requests have been answered.</summary>
    /// <param name="held">number of requests that won't be answered for now</param>
    /// <returns>whether the player saw a message</returns>
    public async Task<bool> WaitForAnswers(Func<int>? held = null)
    {
        bool isTold = HasFeedback();
        for (int quiet = 0; quiet < 3; quiet++)
        {
            bool IsStill() => Cloud.Connection.PendingRequests <= (held?.Invoke() ?? 0);
            if (!IsStill()) quiet = 0;
            await Wait.Until(IsStill, pause: 1);
            for (int i = 0; i < 3; i++)
            {
                test.Run(.05f, .05f);
                isTold |= HasFeedback();
            }
            await Task.Delay(1);                // clock: an answer may start something on another thread
        }
        return isTold;
    }
}
