using Velmora.Client.Gallery;
using Velmora.Client.Lobby;

namespace Velmora.Client.Tests.Gallery;

public sealed class LateServerTests
{
    const float Picture = .05f;
    const int Attempts = 4;

    /// <summary>Seconds of the game in which nobody answers.</summary>
    const float Away = 40;

    static readonly string[] pages =
        ["heroes", "shop", "gear", "tasks", "friends", "chat", "mail", "pass", "signin", "pethome", "rankings", "replays", "phrases", "profile"];

    /// <summary>He has pressed all of home meanwhile. Whatever the menu does for who is known it has done, and each page says the same.</summary>
    [Fact, Trait("Long", "")]
    public void Who_begins_without_a_server_has_the_same_menu_once_it_comes() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        test.App.Preferences.Save();
        HashSet<(string Place, string Had, string Late)>? odd = null;
        int compared = 0;
        // What goes with time or chance differs in another way each time.
        for (int i = 0; i < Attempts && odd is not { Count: 0 }; i++)
        {
            bool isAway = false;
            var had = await account.Elsewhere(test.Remembered, Read, Enter);
            isAway = true;
            var late = await account.Elsewhere(test.Remembered, Read, async (device, login) =>
            {
                await PressAll(device, login);
                isAway = false;
                device.Stage.Tap(PopUpUI.Of(device.Scenes.All[^1]).Node.Find("confirmLabel"));                    // "try again"
                await Arrive(device);
            }, (_, send) => isAway ? throw new CloudException(Refused.NoAnswer, "there is no way") : send());
            compared = had.Count;
            var now = had.Keys.Union(late.Keys).Select(place => (place, had.GetValueOrDefault(place, "nothing"), late.GetValueOrDefault(place, "nothing")))
                .Where(static both => both.Item2 != both.Item3).ToHashSet();
            odd = odd == null ? now : [.. odd.Intersect(now)];
        }
        Assert.True(compared > 500, $"only {compared} texts and pictures were there");
        Assert.True(odd!.Count == 0, string.Join('\n', odd.Select(static text => $"{text.Place} is {text.Late} in place of {text.Had}")));
    });

    static async Task Enter(App device, LoginManager login)
    {
        _ = Begin(device, login);
        await Arrive(device);
    }

    static Task<bool> Begin(App device, LoginManager login)
    {
        Cloud.Edition = Cloud.Edition with { Payment = nameof(IapMode.tap) };                          // as the sample account has it
        var tries = (LoginManager.Instance = login).Start();
        device.Scenes.Load(new MainMenu());
        return tries;
    }

    static async Task Arrive(App device)
    {
        await Until(device, static () => LoginManager.Record.IsCompleted);
        Assert.True(await LoginManager.Record);
    }

    /// <summary>All of home, one button after the other, until he is asked whether to try again.</summary>
    static async Task PressAll(App device, LoginManager login)
    {
        var tries = Begin(device, login);
        var home = device.Scenes.All[^1];
        // Those two only change what home shows, and stay so.
        Widget[] buttons = [.. Buttons(home.Root.Find("heroBtn").Parent!).Where(static button => button.Name is not ("moreBtn" or "toggleRank"))];
        Assert.True(buttons.Length > 10, "home has no buttons");
        foreach (var button in buttons)
        {
            if (!button.IsShown) continue;
            device.Stage.Tap(button);
            await Pass(device, Away / buttons.Length);
            Panel.CloseAll(home);
        }
        await Until(device, () => login.IsCutOff && PopUpUI.Of(home) is { IsShown: true });
        Assert.False(await tries);
    }

    static IEnumerable<Widget> Buttons(Node node) => !node.Visible ? []
        : node.Kids.SelectMany(Buttons).Concat(node is Widget { IsButton: true, IsActive: true } button ? [button] : []);

    static Task Until(App device, Func<bool> happened) => Wait.Until(async () =>
    {
        await Pass(device, Picture);
        return happened();
    });

    static async Task Pass(App device, float seconds)
    {
        for (float at = 0; at < seconds; at += Picture)
        {
            device.Update(Picture);
            await Task.Yield();
        }
    }

    /// <summary>Home and its pages, by the places where something stands.</summary>
    static async Task<Dictionary<string, string>> Read(App device)
    {
        var all = new Dictionary<string, string>();
        var home = device.Scenes.All[^1];
        await PageNumbers.Settle(device);
        Panel.CloseAll(home);                                   // what he pressed meanwhile, and today's present
        await PageNumbers.Settle(device);
        Look("home", home.Root.Find("heroBtn").Parent!);
        foreach (string page in pages)
        {
            var panel = Panel.Of(home, page)!;
            panel.Open();
            await PageNumbers.Settle(device);
            Look(page, panel.Widgets);
            panel.Close();
        }
        return all;

        void Look(string place, Node node)
        {
            if (node is Widget widget) all[place] = $"{widget.Text} {widget.Look}";
            // the cat says something when she likes
            for (int i = 0; i < node.Kids.Count; i++)
                if (node.Kids[i] is { Visible: true, Name: not "chatbox" } kid) Look($"{place}/{kid.Name}{i}", kid);
        }
    }
}
