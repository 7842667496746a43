using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

/// <summary>Presses everything that it can reach, in a page and in the windows that it opens. Other pages have their own turn.</summary>
/// <param name="before">has pressed the same page before: this one goes the other way round, and so finds what that one has used up</param>
sealed class Finger(TestScene test, string table, Finger? before)
{
    /// <summary>A word that says something, and a player whom one can find by it.</summary>
    const string somebody = "PurrfectStorm";

    /// <summary>More layers than a player ever has before him.</summary>
    const int Deepest = 8;

    static readonly HashSet<string> pages = [.. Panel.Tables.Where(static table => Panel.OfTable(table)!.IsPage)];

    readonly HashSet<string> done = [], pressed = [];

    /// <summary>What he had pressed last when he could reach a button for the first time.</summary>
    readonly Dictionary<string, string> openers = [];
    int heard = test.Heard.Count, tapped;
    Scene scene = null!;

    /// <summary>The page's own button, and what was pressed in the window that it has opened.</summary>
    public string Way { get; private set; } = "";

    /// <summary>Nobody has pressed this before.</summary>
    public bool IsNew => before?.Knows(Way) != true;

    bool Knows(string way) => pressed.Contains(way) || before?.Knows(way) == true;

    public string Table => table;

    /// <summary>All that lies in front of him, also what is hidden.</summary>
    public IEnumerable<Node> Shown => test.App.Scenes.All.Select(static scene => scene.Root);

    Panel? Page => Panel.In(scene, table);

    /// <summary>What he has read since his last tap.</summary>
    public IEnumerable<string> Heard => test.Heard.Skip(tapped);

    public void Tap(Widget button)
    {
        tapped = test.Heard.Count;
        test.App.Stage.Tap(button);
    }

    public async Task Open()
    {
        await Until(static () => Outbox.Instance.Waiting.Count == 0 && !TapDataStorage.Instance.HasUnheard);
        if (!await LoginManager.Record) _ = LoginManager.Instance!.Start();
        Assert.True(await LoginManager.Record);
        if (IsThere && scene is GameScene && Page is { IsOpen: false } and not CharacterSelectionManager and var closed) closed.Open();    // a match lasts
        else if (!IsThere || !IsOpen) Begin();
        bool wasOpen = IsOpen;
        await Until(() =>
        {
            // What he had pressed has led away only now, or the time to choose a hero is over.
            if (!IsThere || wasOpen && !IsOpen) Begin();
            return wasOpen = IsOpen;
        });
    }

    bool IsThere => scene != null && test.App.Scenes.All.Contains(scene);
    bool IsOpen => Page is { IsOpen: true };

    void Begin() => test.App.Scenes.Load(scene = PanelScene.Of(Panel.OfTable(table)!));

    /// <summary>What he has got flies to his purse, which counts it.</summary>
    public void Rest() => test.Run(3, .1f);

    /// <summary>What stands on the page that he looks at. In a match it changes by itself.</summary>
    public Dictionary<string, string> Reads() => Page is { } page && scene is not GameScene ? PageNumbers.Of(page, withWords: true) : [];

    /// <summary>Nothing has happened since then.</summary>
    public IEnumerable<string> Changed(Dictionary<string, string> before) => Reads()
        .Where(text => before.GetValueOrDefault(text.Key, text.Value) != text.Value)
        .Select(text => $"{text.Key} says \"{text.Value}\" in place of \"{before[text.Key]}\", and nothing has happened");

    /// <summary>The page as his game shows it now, against the same page elsewhere. What he had open stays so.</summary>
    public async Task<IEnumerable<string>> Misread(SampleAccount account)
    {
        if (scene is GameScene) return [];
        var (_, odd) = await PageNumbers.Compare([table], _ => Read(),
            pages => account.Elsewhere(test.Remembered, device => PageNumbers.Read(device, pages, withWords: true)));
        Assert.True(await TapDataStorage.Instance.ComeIn());            // a cat that is visited elsewhere has changed
        return odd.Select(static text => $"{text.Key} says \"{text.Value.Own}\", and \"{text.Value.Anew}\" holds");
    }

    async Task<Dictionary<string, string>> Read()
    {
        var page = Panel.AddTo(scene, Panel.OfTable(table)!);
        PanelScene.Open(page);
        await PageNumbers.Settle(test.App);
        var all = PageNumbers.Of(page, withWords: true);
        page.Widgets.Destroy();
        test.App.Preferences.Save();
        return all;
    }

    Task Until(Func<bool> happened) => Wait.Until(async () =>
    {
        await Pass();
        return happened();
    }, what: $"{table} comes to rest after {Way}");

    /// <summary>Every field that he can reach has something sensible in it, as far as it takes that.</summary>
    void Write()
    {
        foreach (var place in Buttons(scene.Root).Where(static button => button.Look is "field").ToArray())
        {
            test.App.Stage.Tap(place);
            if (test.App.Stage.Focus is TextField { Text: "" } field) field.Typed(field.Most == InRoom.KeyLength ? "123456" : somebody);
            test.App.Stage.SetFocus(null);
        }
    }

    /// <summary>What a press has closed is opened again for the buttons that are left in it.</summary>
    public async Task<Widget?> Find()
    {
        if (Next() is { } near) return near;
        while (scene is not GameScene && openers.Keys.FirstOrDefault(way => !done.Contains(way)) is { } left)
        {
            await Return(left);
            if (Next() is { } far) return far;
            done.Add(left);                                 // nothing leads there any more
        }
        return null;
    }

    /// <summary>To where this can be pressed.</summary>
    async Task Return(string way)
    {
        Begin();
        Way = "";
        await Open();
        foreach (string step in Road(way).Reverse())
        {
            if (Reached().FirstOrDefault(open => open.Way == step).Button is not { } button) break;
            Way = step;
            Tap(button);
            await Pass();
        }
    }

    /// <summary>Presses the last one once more, though he has left it meanwhile: there may be more behind it.</summary>
    public async Task Again()
    {
        string way = Way;
        if (scene is not GameScene) await Return(way);
        Way = way;
        if (Reached().FirstOrDefault(open => open.Way == way).Button is { } button) Tap(button);
        await Pass();
    }

    IEnumerable<string> Road(string way)
    {
        while ((way = openers.GetValueOrDefault(way, "")) != "") yield return way;
    }

    /// <summary>What lies uppermost comes first.</summary>
    Widget? Next()
    {
        test.App.Stage.Lay();
        Write();
        foreach (var (_, way) in Reached()) openers.TryAdd(way, Way);
        foreach (var layer in Layers)
        {
            var (button, way) = Reached(layer).Where(open => !done.Contains(open.Way))
                .OrderBy(static open => Turn(open.Button)).ThenBy(open => before?.Knows(open.Way) == true).FirstOrDefault();
            if (button != null)
            {
                done.Add(Way = way);
                pressed.Add(way);
                return button;
            }
            if (layer == Page?.Widgets) return null;
            if (layer.Kids.Count > 0 && layer.Name != "messages") layer.Visible = false;         // all is done here
        }
        return null;
    }

    /// <summary>The uppermost one first.</summary>
    Node[] Layers => [.. scene.Root.Kids.Where(static layer => layer.IsShown).Reverse()];

    IEnumerable<(Widget Button, string Way)> Reached() => Layers.SelectMany(Reached);

    IEnumerable<(Widget Button, string Way)> Reached(Node layer)
    {
        if (layer != Page?.Widgets && pages.Contains(layer.Name)) return [];
        // A question looks the same, whoever asks it.
        string way = layer.Table == null ? Way.Split(" > ")[0] + " > " : "";
        var all = Buttons(layer).Select(button => (button, way + Path(button)));
        return before == null ? all : all.Reverse();
    }

    IEnumerable<Widget> Buttons(Node node) =>
        !node.Visible ? [] : (node is ScrollList ? Ends(node) : node.Kids.SelectMany(Buttons)).Concat(node is Widget button && Reaches(button) ? [button] : []);

    /// <summary>
    /// Of a list's rows two of each kind are enough: what he has mostly comes first, and last what he could have. A match doesn't wait for so many.
    /// </summary>
    IEnumerable<Widget> Ends(Node rows)
    {
        Widget[][] all = [.. rows.Kids.Select(row => Buttons(row).ToArray()).Where(static row => row.Length > 0)];
        return scene is GameScene ? all.FirstOrDefault() ?? [] : all.Take(1).Concat(all.Skip(1).Reverse()).SelectMany(static row => row);
    }

    /// <summary>First what lies on a page, then its tabs, and last of all the ways out.</summary>
    static int Turn(Widget button) =>
        button.Name is "close" or "closeBtn" or "back" or "cancelLabel" or "cancellationBtn" or "nameCancel" or "onCancel" or "backLobbyBtn" or "shade" ? 2
        : button.Name.StartsWith("toggle", StringComparison.Ordinal) ? 1 : 0;

    public bool Reaches(Widget button) =>
        button is { IsButton: true, IsActive: true, IsShown: true, TotalAlpha: > 0 } && test.App.Stage.Root.Hit(button.Place.Middle) is { } hit
            && PanelSceneTests.IsIn(hit, button);

    string Path(Node node) => node.Parent is not { Parent.Parent: not null } outer ? node.Name
        : $"{Path(outer)}/{(outer is ScrollList && node != outer.Kids[0] ? "other " : "")}{node.Name}{(outer is ScrollList ? Kind(node) : "")}";

    /// <summary>Rows of one list may have different buttons.</summary>
    string Kind(Node row) => string.Concat(Buttons(row).Where(button => button != row).Select(static button => "+" + button.Name));

    bool usesKeys;

    /// <summary>Out of all that lies over home, by its own buttons or by Esc in turn.</summary>
    /// <returns>what he can't leave</returns>
    public string? Leave()
    {
        usesKeys = !usesKeys;
        for (int i = 0; i < Deepest; i++)
        {
            test.Run(.5f, .05f);                                // by now a cat walks where he waits
            if (test.App.Scenes.All[^1] != scene || (scene is GameScene ? !IsOpen : !Panel.IsAnyOpen(scene))) return null;
            if (!usesKeys && Reached().FirstOrDefault(static open => Turn(open.Button) == 2).Button is { } way) Tap(way);
            else
            {
                test.App.Keys.Down(Key.Escape);
                test.Run(.1f, .05f);
                test.App.Keys.Up(Key.Escape);
            }
        }
        return Layers[0].Name;
    }

    /// <summary>He reads something new, or sees that it is on its way.</summary>
    bool IsTold()
    {
        int before = heard;
        heard = test.Heard.Count;
        return heard > before || Outbox.Instance.Waiting.Count > 0 || TapDataStorage.Instance.HasUnheard
            || test.App.Scenes.All.Any(static scene => scene.Root.Seek("unanswered") is { IsShown: true });
    }

    /// <summary>A moment passes, and whatever was asked has its answer.</summary>
    /// <param name="held">so many questions have none, and won't get any yet</param>
    /// <returns>whether he was told something</returns>
    public async Task<bool> Pass(Func<int>? held = null)
    {
        bool isTold = IsTold();
        for (int quiet = 0; quiet < 3; quiet++)
        {
            bool IsStill() => Cloud.Connection.Unanswered <= (held?.Invoke() ?? 0);
            if (!IsStill()) quiet = 0;
            await Wait.Until(IsStill, pause: 1);
            for (int i = 0; i < 3; i++)
            {
                test.Run(.05f, .05f);
                isTold |= IsTold();
            }
            await Task.Delay(1);                // clock: what an answer has set off may begin on another thread
        }
        return isTold;
    }
}
