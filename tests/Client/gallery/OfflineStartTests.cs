using Velmora.Client.Gallery;
using Velmora.Client.Lobby;

namespace Velmora.Client.Tests.Gallery;

public sealed class OfflineStartTests
{
    const float FrameTime = .05f;
    const int Attempts = 4;

    /// <summary>Seconds during which the server can't be reached.</summary>
    const float OfflineSeconds = 40;

    static readonly string[] pages =
    [
        "heroes", "shop", "gear", "tasks", "friends", "chat", "mail", "pass", "signin", "pethome", "rankings",
        "replays", "phrases", "profile"
    ];

    /// <summary>
    /// The player presses every button on the home screen while the server is unreachable. When the server responds,
    /// every page must look the same as after a normal start.
    /// </summary>
    [Fact, Trait("Long", "")]
    public void Client_that_starts_without_a_server_shows_the_same_menu_once_it_connects() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        test.App.Preferences.Save();
        HashSet<(string Place, string Normal, string Offline)>? differences = null;
        int textCount = 0;
        // Texts that depend on time or chance differ in another way in each attempt. Only differences that occur in all
        // attempts are errors.
        for (int i = 0; i < Attempts && differences is not { Count: 0 }; i++)
        {
            bool isUnreachable = false;
            var normalTexts = await account.RunOnOtherDevice(test.PreferencesFile, ReadPages, Enter);
            isUnreachable = true;
            var offlineTexts = await account.RunOnOtherDevice(test.PreferencesFile, ReadPages, async (device, login) =>
            {
                await PressAll(device, login);
                isUnreachable = false;
                device.Stage.Tap(PopUpUI.GetOrCreate(device.Scenes.All[^1]).Node.Find("confirmLabel"));   // "try again"
                await WaitForPlayer(device);
            }, (_, send) =>
            {
                if (isUnreachable) throw new CloudException(CloudError.NoResponse, "the server can't be reached");
                return send();
            });
            textCount = normalTexts.Count;
            var newDifferences = normalTexts.Keys.Union(offlineTexts.Keys)
                .Select(place => (Place: place, Normal: normalTexts.GetValueOrDefault(place, "nothing"),
                    Offline: offlineTexts.GetValueOrDefault(place, "nothing")))
                .Where(static pair => pair.Normal != pair.Offline).ToHashSet();
            differences = differences == null ? newDifferences : [.. differences.Intersect(newDifferences)];
        }
        Assert.True(textCount > 500, $"only {textCount} texts and looks were compared");
        string[] errors = [.. differences!.Select(static text => $"{text.Place} is {text.Offline}, not {text.Normal}")];
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    });

    static async Task Enter(App device, LoginManager login)
    {
        _ = StartClient(device, login);
        await WaitForPlayer(device);
    }

    static Task<bool> StartClient(App device, LoginManager login)
    {
        Cloud.Edition = Cloud.Edition with { Payment = nameof(IapMode.tap) }; // the sample account has the same setting
        LoginManager.Instance = login;
        var start = login.Start();
        device.Scenes.Load(new MainMenu());
        return start;
    }

    static async Task WaitForPlayer(App device)
    {
        await RunUntil(device, static () => LoginManager.PlayerLoaded.IsCompleted);
        Assert.True(await LoginManager.PlayerLoaded);
    }

    /// <summary>
    /// Presses all buttons of the home screen, one after the other, until the client asks whether to try again.
    /// </summary>
    static async Task PressAll(App device, LoginManager login)
    {
        var start = StartClient(device, login);
        var home = device.Scenes.All[^1];
        // These two buttons only change the home screen, which would then look different.
        Widget[] buttons = [.. FindButtons(home.Root.Find("heroBtn").Parent!)
            .Where(static button => button.Name is not ("moreBtn" or "toggleRank"))];
        Assert.True(buttons.Length > 10, "home has no buttons");
        foreach (var button in buttons)
        {
            if (!button.IsShown) continue;
            device.Stage.Tap(button);
            await Run(device, OfflineSeconds / buttons.Length);
            Panel.CloseAll(home);
        }
        await RunUntil(device, () => login.HasFailed && PopUpUI.GetOrCreate(home) is { IsShown: true });
        Assert.False(await start);
    }

    static IEnumerable<Widget> FindButtons(Node node)
    {
        if (!node.Visible) return [];
        var buttons = node.Children.SelectMany(FindButtons);
        return node is Widget { IsButton: true, IsActive: true } button ? buttons.Append(button) : buttons;
    }

    static Task RunUntil(App device, Func<bool> condition) => Wait.Until(async () =>
    {
        await Run(device, FrameTime);
        return condition();
    });

    static async Task Run(App device, float seconds)
    {
        for (float time = 0; time < seconds; time += FrameTime)
        {
            device.Update(FrameTime);
            await Task.Yield();
        }
    }

    /// <summary>Returns the texts and looks of the home screen and its pages, by their positions.</summary>
    static async Task<Dictionary<string, string>> ReadPages(App device)
    {
        var texts = new Dictionary<string, string>();
        var home = device.Scenes.All[^1];
        await PageNumbers.WaitUntilLoaded(device);
        Panel.CloseAll(home);                                // the daily reward and other windows may have opened
        await PageNumbers.WaitUntilLoaded(device);
        Record("home", home.Root.Find("heroBtn").Parent!);
        foreach (string page in pages)
        {
            var panel = Panel.GetOrCreate(home, page)!;
            panel.Open();
            await PageNumbers.WaitUntilLoaded(device);
            Record(page, panel.Widgets);
            panel.Close();
        }
        return texts;

        void Record(string path, Node node)
        {
            if (node is Widget widget) texts[path] = $"{widget.Text} {widget.Look}";
            // The chat box is left out, because the cat speaks at random times.
            for (int i = 0; i < node.Children.Count; i++)
                if (node.Children[i] is { Visible: true, Name: not "chatbox" } child)
                    Record($"{path}/{child.Name}{i}", child);
        }
    }
}
