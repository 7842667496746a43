using Velmora.Client.Gallery;
using Velmora.Client.Lobby;

namespace Velmora.Client.Tests.Gallery;

public sealed class OfflineStartTests
{
    const float FrameTime = .05f;
    const int Attempts = 4;

    /// <summary>Seconds during which the server can't be reached.</summary>
    const float OfflineTime = 40;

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
        HashSet<(string Place, string Had, string Late)>? odd = null;
        int compared = 0;
        // Texts that depend on time or chance differ in another way at each attempt. Only differences that occur at all
        // attempts are errors.
        for (int i = 0; i < Attempts && odd is not { Count: 0 }; i++)
        {
            bool isAway = false;
            var had = await account.RunOnOtherDevice(test.Remembered, Read, Enter);
            isAway = true;
            var late = await account.RunOnOtherDevice(test.Remembered, Read, async (device, login) =>
            {
                await PressAll(device, login);
                isAway = false;
                device.Stage.Tap(PopUpUI.GetOrCreate(device.Scenes.All[^1]).Node.Find("confirmLabel"));   // "try again"
                await Arrive(device);
            }, (_, send) =>
            {
                if (isAway) throw new CloudException(CloudError.NoResponse, "the server can't be reached");
                return send();
            });
            compared = had.Count;
            var now = had.Keys.Union(late.Keys)
                .Select(place => (Place: place, Had: had.GetValueOrDefault(place, "nothing"),
                    Late: late.GetValueOrDefault(place, "nothing")))
                .Where(static both => both.Had != both.Late).ToHashSet();
            odd = odd == null ? now : [.. odd.Intersect(now)];
        }
        Assert.True(compared > 500, $"only {compared} texts and looks were compared");
        string[] errors = [.. odd!.Select(static text => $"{text.Place} is {text.Late} instead of {text.Had}")];
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    });

    static async Task Enter(App device, LoginManager login)
    {
        _ = Begin(device, login);
        await Arrive(device);
    }

    static Task<bool> Begin(App device, LoginManager login)
    {
        Cloud.Edition = Cloud.Edition with { Payment = nameof(IapMode.tap) }; // the sample account has the same setting
        LoginManager.Instance = login;
        var tries = login.Start();
        device.Scenes.Load(new MainMenu());
        return tries;
    }

    static async Task Arrive(App device)
    {
        await Until(device, static () => LoginManager.PlayerLoaded.IsCompleted);
        Assert.True(await LoginManager.PlayerLoaded);
    }

    /// <summary>
    /// Presses all buttons of the home screen, one after the other, until the client asks whether to try again.
    /// </summary>
    static async Task PressAll(App device, LoginManager login)
    {
        var tries = Begin(device, login);
        var home = device.Scenes.All[^1];
        // These two buttons only change the home screen, which would then look different.
        Widget[] buttons = [.. Buttons(home.Root.Find("heroBtn").Parent!)
            .Where(static button => button.Name is not ("moreBtn" or "toggleRank"))];
        Assert.True(buttons.Length > 10, "home has no buttons");
        foreach (var button in buttons)
        {
            if (!button.IsShown) continue;
            device.Stage.Tap(button);
            await Pass(device, OfflineTime / buttons.Length);
            Panel.CloseAll(home);
        }
        await Until(device, () => login.HasFailed && PopUpUI.GetOrCreate(home) is { IsShown: true });
        Assert.False(await tries);
    }

    static IEnumerable<Widget> Buttons(Node node)
    {
        if (!node.Visible) return [];
        var below = node.Children.SelectMany(Buttons);
        return node is Widget { IsButton: true, IsActive: true } button ? below.Append(button) : below;
    }

    static Task Until(App device, Func<bool> condition) => Wait.Until(async () =>
    {
        await Pass(device, FrameTime);
        return condition();
    });

    static async Task Pass(App device, float seconds)
    {
        for (float at = 0; at < seconds; at += FrameTime)
        {
            device.Update(FrameTime);
            await Task.Yield();
        }
    }

    /// <summary>Returns the texts and looks of the home screen and its pages, by their positions.</summary>
    static async Task<Dictionary<string, string>> Read(App device)
    {
        var all = new Dictionary<string, string>();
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
        return all;

        void Record(string place, Node node)
        {
            if (node is Widget widget) all[place] = $"{widget.Text} {widget.Look}";
            // The chat box is left out, because the cat speaks at random times.
            for (int i = 0; i < node.Children.Count; i++)
                if (node.Children[i] is { Visible: true, Name: not "chatbox" } child)
                    Record($"{place}/{child.Name}{i}", child);
        }
    }
}
