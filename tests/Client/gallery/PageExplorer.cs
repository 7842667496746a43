using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Presses every button that can be reached on a page and in its windows. If a button opens another page, the buttons
/// there are left out, because each page has its own test.
/// </summary>
/// <param name="earlierRun">
/// an earlier run on the same page, or null. After an earlier run, this run presses buttons in reverse order, because
/// a press can make other buttons unavailable
/// </param>
sealed class PageExplorer(TestScene test, string table, PageExplorer? earlierRun)
{
    /// <summary>The text for all text fields: a valid message, and the name of an existing player.</summary>
    const string SampleText = "PurrfectStorm";

    /// <summary>Maximum number of windows to close. Players never open as many at the same time.</summary>
    const int MaxLayers = 8;

    static readonly HashSet<string> pages = [.. Panel.Tables.Where(static table => Panel.CreateFor(table)!.IsPage)];

    readonly HashSet<string> visitedPaths = [], pressedPaths = [];

    /// <summary>For each button, the button that was pressed last before it became reachable.</summary>
    readonly Dictionary<string, string> openers = [];
    int seenMessageCount = test.ShownMessages.Count, messageCountAtTap;
    Scene scene = null!;

    /// <summary>The path of the button that was pressed last, on the page itself or in one of its windows.</summary>
    public string LastButton { get; private set; } = "";

    /// <summary>Whether no earlier run has pressed <see cref="LastButton"/>.</summary>
    public bool IsLastButtonNew => earlierRun?.HasPressed(LastButton) != true;

    bool HasPressed(string path) => pressedPaths.Contains(path) || earlierRun?.HasPressed(path) == true;

    public string Table => table;

    /// <summary>The roots of all scenes, including hidden scenes and widgets.</summary>
    public IEnumerable<Node> SceneRoots => test.App.Scenes.All.Select(static scene => scene.Root);

    Panel? Page => Panel.FindOrNull(scene, table);

    /// <summary>The messages since the last tap.</summary>
    public IEnumerable<string> ShownMessages => test.ShownMessages.Skip(messageCountAtTap);

    public void Tap(Widget button)
    {
        messageCountAtTap = test.ShownMessages.Count;
        test.App.Stage.Tap(button);
    }

    public async Task Open()
    {
        await RunUntil(static () => Outbox.Instance.PendingChanges.Count == 0
            && !TapDataStorage.Instance.HasUnsentChanges);
        if (!await LoginManager.PlayerLoaded) _ = LoginManager.Instance!.Start();
        Assert.True(await LoginManager.PlayerLoaded);
        // The scene of a match stays open, so only the panel has to be opened again.
        if (HasScene && scene is GameScene && Page is { IsOpen: false } and not CharacterSelectionManager and var page)
            page.Open();
        else if (!HasScene || !IsOpen) LoadScene();
        bool wasOpen = IsOpen;
        await RunUntil(() =>
        {
            // The last tap may close the page late, or the time to choose a hero may be over.
            if (!HasScene || wasOpen && !IsOpen) LoadScene();
            wasOpen = IsOpen;
            return wasOpen;
        });
    }

    bool HasScene => scene != null && test.App.Scenes.All.Contains(scene);
    bool IsOpen => Page is { IsOpen: true };

    void LoadScene()
    {
        scene = PanelScene.CreateFor(Panel.CreateFor(table)!);
        test.App.Scenes.Load(scene);
    }

    /// <summary>
    /// Waits until the animation of rewards has ended, because balances include the rewards only then.
    /// </summary>
    public void WaitForBalances() => test.Run(3, .1f);

    /// <summary>Returns the texts on the page, or nothing in a match, where texts change all the time.</summary>
    public Dictionary<string, string> ReadTexts() =>
        Page is { } page && scene is not GameScene ? PageNumbers.ReadTexts(page, withWords: true) : [];

    /// <summary>Returns the texts that have changed although nothing has happened.</summary>
    public IEnumerable<string> FindChanges(Dictionary<string, string> oldTexts) => ReadTexts()
        .Where(text => oldTexts.GetValueOrDefault(text.Key, text.Value) != text.Value)
        .Select(text =>
            $"{text.Key} changed from \"{oldTexts[text.Key]}\" to \"{text.Value}\", although nothing has happened");

    /// <summary>Compares the page with the same page on another device. Windows that are open stay open.</summary>
    public async Task<IEnumerable<string>> FindDifferences(SampleAccount account)
    {
        if (scene is GameScene) return [];
        var (_, changes) = await PageNumbers.Compare([table], _ => ReadNewPage(), pages =>
            account.RunOnOtherDevice(test.PreferencesFile, device => PageNumbers.Read(device, pages, withWords: true)));
        Assert.True(await TapDataStorage.Instance.LoadAll());       // the other device has changed the cat
        return changes.Select(static text =>
            $"{text.Key} shows \"{text.Value.Shown}\" instead of \"{text.Value.Expected}\"");
    }

    async Task<Dictionary<string, string>> ReadNewPage()
    {
        var page = Panel.AddTo(scene, Panel.CreateFor(table)!);
        PanelScene.Open(page);
        await PageNumbers.WaitUntilLoaded(test.App);
        var texts = PageNumbers.ReadTexts(page, withWords: true);
        page.Widgets.Destroy();
        test.App.Preferences.Save();
        return texts;
    }

    Task RunUntil(Func<bool> condition) => Wait.Until(async () =>
    {
        await WaitForResponses();
        return condition();
    }, description: $"{table} comes to rest after {LastButton}");

    /// <summary>Fills every text field that can be reached, if the field accepts the text.</summary>
    void FillTextFields()
    {
        foreach (var widget in FindButtons(scene.Root).Where(static button => button.Look is "field").ToArray())
        {
            test.App.Stage.Tap(widget);
            if (test.App.Stage.Focus is TextField { Text: "" } field)
                field.OnTextTyped(field.MaxLength == RoomProperties.AccessCodeLength ? "123456" : SampleText);
            test.App.Stage.SetFocus(null);
        }
    }

    /// <summary>
    /// Returns the next button, or null at the end. Opens windows again if a tap has closed them before all their
    /// buttons were pressed.
    /// </summary>
    public async Task<Widget?> FindNextButton()
    {
        if (TakeNextButton() is { } button) return button;
        while (scene is not GameScene
            && openers.Keys.FirstOrDefault(path => !visitedPaths.Contains(path)) is { } missedPath)
        {
            await ReturnTo(missedPath);
            if (TakeNextButton() is { } reopenedButton) return reopenedButton;
            visitedPaths.Add(missedPath);                                 // no button leads to it any more
        }
        return null;
    }

    /// <summary>Starts the page again, and presses buttons until this one can be reached.</summary>
    async Task ReturnTo(string path)
    {
        LoadScene();
        LastButton = "";
        await Open();
        foreach (string step in GetSteps(path).Reverse())
        {
            if (FindReachableButtons().FirstOrDefault(entry => entry.Path == step).Button is not { } button) break;
            LastButton = step;
            Tap(button);
            await WaitForResponses();
        }
    }

    /// <summary>
    /// Presses the last button again, because it may lead to more buttons. Opens the page again if it has closed.
    /// </summary>
    public async Task PressAgain()
    {
        string path = LastButton;
        if (scene is not GameScene) await ReturnTo(path);
        LastButton = path;
        if (FindReachableButtons().FirstOrDefault(entry => entry.Path == path).Button is { } button) Tap(button);
        await WaitForResponses();
    }

    IEnumerable<string> GetSteps(string path)
    {
        while ((path = openers.GetValueOrDefault(path, "")) != "") yield return path;
    }

    /// <summary>Returns the next button, starting with the topmost layer.</summary>
    Widget? TakeNextButton()
    {
        test.App.Stage.UpdateLayout();
        FillTextFields();
        foreach (var (_, path) in FindReachableButtons()) openers.TryAdd(path, LastButton);
        foreach (var layer in Layers)
        {
            var (button, path) = FindReachableButtons(layer).Where(entry => !visitedPaths.Contains(entry.Path))
                .OrderBy(static entry => GetPriority(entry.Button))
                .ThenBy(entry => earlierRun?.HasPressed(entry.Path) == true)
                .FirstOrDefault();
            if (button != null)
            {
                LastButton = path;
                visitedPaths.Add(path);
                pressedPaths.Add(path);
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

    IEnumerable<(Widget Button, string Path)> FindReachableButtons() => Layers.SelectMany(FindReachableButtons);

    IEnumerable<(Widget Button, string Path)> FindReachableButtons(Node layer)
    {
        if (layer != Page?.Widgets && pages.Contains(layer.Name)) return [];
        // All dialogs have the same buttons. So the paths of these buttons begin with the button that has opened the
        // dialog.
        string path = layer.SourceFile == null ? LastButton.Split(" > ")[0] + " > " : "";
        var buttons = FindButtons(layer).Select(button => (button, path + GetPath(button)));
        return earlierRun == null ? buttons : buttons.Reverse();
    }

    IEnumerable<Widget> FindButtons(Node node)
    {
        if (!node.Visible) return [];
        var buttons = node is ScrollList ? FindButtonsInList(node) : node.Children.SelectMany(FindButtons);
        return node is Widget button && Reaches(button) ? buttons.Append(button) : buttons;
    }

    /// <summary>
    /// Returns the buttons of a list, beginning with its first and its last row: owned items mostly come first, and
    /// items for sale last. In a match, it returns only one row, because the match goes on.
    /// </summary>
    IEnumerable<Widget> FindButtonsInList(Node rows)
    {
        Widget[][] buttonsByRow = [.. rows.Children.Select(row => FindButtons(row).ToArray())
            .Where(static row => row.Length > 0)];
        if (scene is GameScene) return buttonsByRow.FirstOrDefault() ?? [];
        return buttonsByRow.Take(1).Concat(buttonsByRow.Skip(1).Reverse()).SelectMany(static row => row);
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
            && PanelSceneTests.IsInside(hit, button);

    string GetPath(Node node)
    {
        if (node.Parent is not { Parent.Parent: not null } parent) return node.Name;
        if (parent is not ScrollList) return $"{GetPath(parent)}/{node.Name}";
        string prefix = node == parent.Children[0] ? "" : "other ";
        return $"{GetPath(parent)}/{prefix}{node.Name}{GetButtonNames(node)}";
    }

    /// <summary>Returns the names of a row's buttons, because the rows of a list may differ.</summary>
    string GetButtonNames(Node row) =>
        string.Concat(FindButtons(row).Where(button => button != row).Select(static button => "+" + button.Name));

    bool closesByKey;

    /// <summary>Closes all windows above the home screen, alternately by buttons and by Esc.</summary>
    /// <returns>the name of a window that can't be closed, or null</returns>
    public string? CloseAll()
    {
        closesByKey = !closesByKey;
        for (int i = 0; i < MaxLayers; i++)
        {
            test.Run(.5f, .05f);                                // long enough for the waiting animation to appear
            if (test.App.Scenes.All[^1] != scene || (scene is GameScene ? !IsOpen : !Panel.IsAnyOpen(scene)))
                return null;
            var exit = closesByKey ? null
                : FindReachableButtons().FirstOrDefault(static entry => GetPriority(entry.Button) == 2).Button;
            if (exit != null) Tap(exit);
            else
            {
                test.App.Keys.PressKey(Key.Escape);
                test.Run(.1f, .05f);
                test.App.Keys.ReleaseKey(Key.Escape);
            }
        }
        return Layers[0].Name;
    }

    /// <summary>Returns whether the player sees a new message, or sees that a request waits for its response.</summary>
    bool HasFeedback()
    {
        int before = seenMessageCount;
        seenMessageCount = test.ShownMessages.Count;
        return seenMessageCount > before || Outbox.Instance.PendingChanges.Count > 0
            || TapDataStorage.Instance.HasUnsentChanges
            || test.App.Scenes.All.Any(static scene => scene.Root.FindOrNull("unanswered") is { IsShown: true });
    }

    /// <summary>Waits until all requests have got their responses.</summary>
    /// <param name="countHeldRequests">returns the number of requests whose responses the test holds back</param>
    /// <returns>whether the player saw a message</returns>
    public async Task<bool> WaitForResponses(Func<int>? countHeldRequests = null)
    {
        bool hasMessage = HasFeedback();
        for (int idleChecks = 0; idleChecks < 3; idleChecks++)
        {
            bool IsIdle() => Cloud.Connection.PendingRequests <= (countHeldRequests?.Invoke() ?? 0);
            if (!IsIdle()) idleChecks = 0;
            await Wait.Until(IsIdle, pause: 1);
            for (int i = 0; i < 3; i++)
            {
                test.Run(.05f, .05f);
                hasMessage |= HasFeedback();
            }
            await Task.Delay(1);                // real time: a response may start work on another thread
        }
        return hasMessage;
    }
}
