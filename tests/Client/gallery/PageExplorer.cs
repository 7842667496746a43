using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Presses every button that can be reached on a page and in its windows. Other pages that it opens are left out,
/// because each page has its own test.
/// </summary>
/// <param name="before">
/// an earlier run on the same page, or null. After an earlier run, this run presses buttons in reverse order. So it
/// reaches buttons that the earlier run had used up
/// </param>
sealed class PageExplorer(TestScene test, string table, PageExplorer? before)
{
    /// <summary>The text for all text fields: a valid message, and the name of an existing player.</summary>
    const string somebody = "PurrfectStorm";

    /// <summary>Maximum number of windows to close. Players never open as many at the same time.</summary>
    const int MaxLayers = 8;

    static readonly HashSet<string> pages = [.. Panel.Tables.Where(static table => Panel.CreateFor(table)!.IsPage)];

    readonly HashSet<string> done = [], pressed = [];

    /// <summary>For each button, the button that was pressed last before it became reachable.</summary>
    readonly Dictionary<string, string> openers = [];
    int messagesSeen = test.ShownMessages.Count, tapped;
    Scene scene = null!;

    /// <summary>The path of the button that was pressed last, on the page itself or in one of its windows.</summary>
    public string LastButton { get; private set; } = "";

    /// <summary>Whether <see cref="LastButton"/> hadn't been pressed before.</summary>
    public bool IsNew => before?.HasPressed(LastButton) != true;

    bool HasPressed(string path) => pressed.Contains(path) || before?.HasPressed(path) == true;

    public string Table => table;

    /// <summary>The roots of all scenes, including hidden scenes and widgets.</summary>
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
        // A match continues, so only its panel has to be opened again.
        if (IsThere && scene is GameScene && Page is { IsOpen: false } and not CharacterSelectionManager and var closed)
            closed.Open();
        else if (!IsThere || !IsOpen) Begin();
        bool wasOpen = IsOpen;
        await Until(() =>
        {
            // The last tap may close the page late, or the time to choose a hero may be over.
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

    /// <summary>
    /// Waits until the animation of rewards has ended, because balances include the rewards only then.
    /// </summary>
    public void WaitForBalances() => test.Run(3, .1f);

    /// <summary>Returns the texts on the page, or nothing in a match, where texts change all the time.</summary>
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
        Assert.True(await TapDataStorage.Instance.LoadAll());       // the other device has changed the cat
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

    /// <summary>Fills every text field that can be reached, if the field accepts the text.</summary>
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
    /// Returns the next button, or null at the end. Opens windows again if a tap has closed them before all their
    /// buttons were pressed.
    /// </summary>
    public async Task<Widget?> Find()
    {
        if (Next() is { } near) return near;
        while (scene is not GameScene && openers.Keys.FirstOrDefault(path => !done.Contains(path)) is { } left)
        {
            await Return(left);
            if (Next() is { } far) return far;
            done.Add(left);                                 // no button leads to it any more
        }
        return null;
    }

    /// <summary>Starts the page again, and presses buttons until this one can be reached.</summary>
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
    /// Presses the last button again, because it may lead to more buttons. Opens the page again if it has closed.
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
            // All buttons of this layer have been pressed.
            if (layer.Children.Count > 0 && layer.Name != "messages") layer.Visible = false;
        }
        return null;
    }

    /// <summary>The visible layers, topmost first.</summary>
    Node[] Layers => [.. scene.Root.Children.Where(static layer => layer.IsShown).Reverse()];

    IEnumerable<(Widget Button, string Path)> Reached() => Layers.SelectMany(Reached);

    IEnumerable<(Widget Button, string Path)> Reached(Node layer)
    {
        if (layer != Page?.Widgets && pages.Contains(layer.Name)) return [];
        // All dialogs have the same buttons. So the paths of these buttons begin with the button that has opened the
        // dialog.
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
    /// Returns the buttons of a list, beginning with its first and its last row: owned items mostly come first, and
    /// items for sale last. In a match, it returns only one row, because the match doesn't wait.
    /// </summary>
    IEnumerable<Widget> Ends(Node rows)
    {
        Widget[][] all = [.. rows.Children.Select(row => Buttons(row).ToArray())
            .Where(static row => row.Length > 0)];
        if (scene is GameScene) return all.FirstOrDefault() ?? [];
        return all.Take(1).Concat(all.Skip(1).Reverse()).SelectMany(static row => row);
    }

    /// <summary>
    /// Returns when to press a button: first the content of a page, then its tabs, and last the buttons that close it.
    /// </summary>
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

    /// <summary>Closes all windows above the home screen, alternately by buttons and by Esc.</summary>
    /// <returns>the name of a window that can't be closed, or null</returns>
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

    /// <summary>Returns whether the player sees a new message, or sees that a request waits for its response.</summary>
    bool HasFeedback()
    {
        int before = messagesSeen;
        messagesSeen = test.ShownMessages.Count;
        return messagesSeen > before || Outbox.Instance.Pending.Count > 0 || TapDataStorage.Instance.HasUnsentChanges
            || test.App.Scenes.All.Any(static scene => scene.Root.FindOrNull("unanswered") is { IsShown: true });
    }

    /// <summary>Waits until all requests have got their responses.</summary>
    /// <param name="held">returns the number of requests whose responses the test holds back</param>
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
            await Task.Delay(1);                // clock: a response may start work on another thread
        }
        return isTold;
    }
}
