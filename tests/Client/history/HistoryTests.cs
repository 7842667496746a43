/*
 * Tests the match history against a test server: the list, the details page, the privacy switch
 * and late responses. AddMatch writes the rows that a finished match would leave, CreatePlayer
 * supplies the team members in them, and the tests then open the panels and wait until the data
 * arrives. The signed-in UserManager provides the ID under which the entries are stored and
 * queried.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Profile;
using Velmora.Client.History;
using Velmora.Client.Tests.Core;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.History;

[Trait("Needs", "server")]
public sealed class HistoryTests
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>
    /// The fixed values are what the results page is compared with later: damage 900 and a share of
    /// .356, shown as "35.6%". The equipment list has empty slots between its slashes, which must
    /// be tolerated.
    /// </summary>
    static PlayerInfo CreatePlayer(string name, string id) => new()
    {
        userName = name, userId = id, heroGuid = GameData.Heroes[2].Player.Id, kda = "3/1/7",
        equipmentId = "1301/0//5/", score = 7.86f, damage = 900, damagePercentVal = .356f, level = 9
    };

    /// <summary>
    /// Adds a match to the player's history. Some tests pass invalid data, such as an old version may have stored.
    /// </summary>
    static async Task AddMatch(TestServer server, string kills, string teamA, string teamB, int team = 0)
    {
        // The details are stored first because the history entry below refers to them by the
        // returned ID.
        string detailsId = await server.ChangeRow("", MatchHistoryDetails.Class, new()
        {
            ["totalScore"] = kills, ["TeamA"] = teamA, ["TeamB"] = teamB, ["winTeam"] = 1, ["gameDuration"] = 754
        });
        await server.ChangeRow(Player.ObjectId, MatchHistoryEntry.Class, new()
        {
            ["userName"] = Player.UserName, ["competitionInfoId"] = detailsId,
            ["heroGuid"] = GameData.Heroes[2].Player.Id,
            ["type"] = "Matching", ["teamId"] = team, ["isFinish"] = true, ["isWin"] = true,
            ["isMvp"] = true, ["kda"] = "3/1/7", ["equipmentId"] = "1301/0//5/", ["gameDuration"] = 754,
            ["score"] = 7.86f
        });
    }

    [Fact]
    public void Match_details_show_both_teams_on_both_pages_and_a_message_for_invalid_data() =>
        TestDevice.Play(async device =>
    {
        // The plus sign in "a+b" is also what separates players in a joined team, so this name
        // shows that splitting leaves names whole.
        string ownTeam = PlayerInfo.Join([CreatePlayer("a+b", Player.ObjectId),
            CreatePlayer("c", Sim.LobbySystem.BotUserId)]);
        // Contains markup in a name and two ordinary user IDs, unlike the next team, which
        // consists of bots. That difference decides whether friends can be added.
        string opponents = PlayerInfo.Join([CreatePlayer("<size=99>d", "x"), CreatePlayer("e", "y")]);
        string bots = PlayerInfo.Join([CreatePlayer("d", Sim.LobbySystem.BotUserId),
            CreatePlayer("e", Sim.LobbySystem.BotUserId)]);
        await AddMatch(device.Server, "12/7", ownTeam, bots);
        // The player is in team B here. Team A ends with a player without a name and a truncated
        // one, and the score lacks its second number.
        await AddMatch(device.Server, "12", opponents + "+{\"userName\":null}+{\"kda\":[", ownTeam, team: 1);
        await AddMatch(device.Server, "+/+", "+nonsense", "+{\"userName\":null}");
        device.Show(new MainMenu());
        device.Tap("Player");
        device.Screen.Run(.5f, .05f);
        var profile = Panel.GetOrCreate<PlayerView>(device.Screen.App.Scenes.All[^1]);
        device.Screen.App.Stage.Tap(profile.Widgets.Find("toggle1"));
        var history = Panel.GetOrCreate<PlayerRecordView>(device.Screen.App.Scenes.All[^1]);
        var rows = history.Widgets.Find<ScrollList>("parent");
        // Count is the number of entries, while Children holds the row nodes that get tapped, so
        // both have to be there.
        await device.Until(() => rows.Count == 3 && rows.Children.Count > 2);
        Assert.Equal("3 / 1 / 7", rows.Children[0].Find<Widget>("kdaTxt").Text);

        // The newest match is at the top.
        device.Screen.App.Stage.Tap(rows.Children[0]);
        // The newest entry has no usable player in either team. It must give the message instead
        // of a results page, and leave the list as it was.
        await device.Until(() => ShowsText(device.Screen.App.Scenes.All[^1].Root, "暂无详细信息"));
        Assert.False(device.IsShown("FinishView"));
        Assert.Equal(3, rows.Count);
        // Blue is the player's own side. Row 1 has score "12" and team 1, so the missing second
        // number counts as 0 and the result is "0 12". Row 2 has "12/7" and team 0, hence "12 7".
        foreach (var (row, kills) in ((int, string)[])[(1, "0 12"), (2, "12 7")])
        {
            // An impatient player taps twice.
            device.Screen.App.Stage.Tap(rows.Children[row].Find("detailBtn"));
            device.Screen.App.Stage.Tap(rows.Children[row].Find("detailBtn"));
            await device.Until(() => device.IsShown("FinishView"));
            var results = Panel.GetOrCreate<FinishView>(device.Screen.App.Scenes.All[^1]).Widgets;
            string blueKills = results.Find<Widget>("totalKillBlue").Text;
            string redKills = results.Find<Widget>("totalKillRed").Text;
            Assert.Equal(kills, $"{blueKills} {redKills}");
            Assert.Equal(row == 1, results.Find("addFriendSwitch").Visible);              // bots can't become friends
            foreach (var (page, name) in ((string, string)[])[("overview", "nickname"), ("dataview", "playerName")])
            {
                device.Tap(page + "Btn");
                device.Screen.Run(.1f, .05f);
                var names = results.Find(page).FindAll<Widget>(name).Where(widget => widget.IsShown)
                    .Select(widget => widget.Text).ToArray();
                // The own team comes first even when it is stored as team B, with separate colors
                // for the player and the teammate.
                Assert.Equal(["<color=#FFD800>a+b</color>", "<color=#83E0F5>c</color>"], names[..2]);
                // Two players per side: the broken entries of row 1 add no names.
                Assert.Equal(4, names.Length);
            }
            var damage = results.Find("dataview").Find("damage");
            Assert.Equal(("900", "35.6%"), (damage.Find<Widget>("num").Text, damage.Find<Widget>("percentage").Text));
            device.Tap("backLobbyBtn");
            device.Screen.Run(.1f, .05f);
            Assert.True(history.IsOpen);
            // A second results page opened by the double tap would still be shown here after the
            // first was closed.
            Assert.DoesNotContain(results.Parent!.Children,
                static page => page.IsShown && page.GetComponent<FinishView>() != null);
        }

        // A hidden node hides its whole subtree, so the search stops there.
        static bool ShowsText(Node node, string text) =>
            node.IsShown && (node is Widget widget && widget.Text == text
                || node.Children.Any(child => ShowsText(child, text)));
    });

    [Fact]
    public void Privacy_of_the_match_history_is_the_same_on_all_devices() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        var history = Panel.GetOrCreate<PlayerRecordView>(device.Screen.App.Scenes.All[^1]);
        history.Show(Player.ObjectId);
        device.Tap("hideRecordToggle");
        // The list pattern accepts exactly one row, so a second settings row for the player would
        // keep this waiting.
        await device.Until(async () =>
            await device.Server.GetRows<PrivacySettings>(Player.ObjectId) is [{ hideRecord: true }]);
        var toggle = history.Widgets.Find<Widget>("isHidden");
        Assert.Equal("toggle_on", toggle.Look);
        // Another device changes the setting.
        await device.GivePlayer<PrivacySettings>(static settings => settings.hideRecord = false);
        // The panel isn't shown again, so the change has to reach the open toggle by itself.
        await device.Until(() => toggle.Look == "toggle_off");
    });

    [Fact]
    public void Match_history_ignores_a_late_response_for_another_player() => TestDevice.Play(async device =>
    {
        await AddMatch(device.Server, "12/7", "", "");
        device.Show(new MainMenu());
        var history = Panel.GetOrCreate<PlayerRecordView>(device.Screen.App.Scenes.All[^1]);
        // The pattern includes the player's ID, so only the first player's list is held back and
        // the request for "somebody" passes.
        var delay = device.Disruption = Disruption.Delay($"{nameof(ListMatches)}.*{Player.ObjectId}");
        history.Show(Player.ObjectId);
        // The request must be under way before the panel switches to the other player, or there
        // would be no late response to ignore.
        await delay.WaitForRequest();
        history.Show("somebody");
        var rows = history.Widgets.Find<ScrollList>("parent");
        var emptyHint = history.Widgets.Find("emptyContent");    // other panels have a widget with this ID, too
        await device.Until(() => emptyHint.IsShown);
        await delay.End();
        // After three more requests, the late response has arrived, too.
        for (int i = 0; i < 3; i++) await Store.GetCompetitionRecord("somebody", 1, 0);
        Assert.Equal(0, rows.Count);
        history.Show(Player.ObjectId);
        // Shows that the match was available all along, so the empty list above came from ignoring
        // the response and not from missing data.
        await device.Until(() => rows.Count == 1);
    });
}
