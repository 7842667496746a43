/*
 * Drives the profile panel on a test device with a server. Other players come from AddPlayer,
 * which writes their rows straight to the server, and GetShownFacts turns the page into one string
 * for comparison. The tests cover answers that arrive after the page has moved on to someone else,
 * the way to the match history and back, and the avatar taken over from the store. Panels come
 * from GetOrCreate for the scene, and frames advance when a test runs the screen or waits.
 */
using Velmora.Client.Profile;
using Velmora.Client.History;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Profile;

[Trait("Needs", "server")]
public sealed class PlayerViewTests
{
    static UserManager Player => UserManager.Instance;

    /// <summary>Creates another player with this number of heroes, credit score and rank.</summary>
    static async Task<string> AddPlayer(TestDevice device, int heroCount, int credit, int rank)
    {
        var (_, user) = await device.Server.Enter();
        // Heroes with an index below heroCount are unlocked and the rest are stored as false, so
        // 12 unlocks the indexes 0 to 11.
        var unlockedHeroes = GameData.Heroes.ToDictionary(hero => hero.HeroName, hero => hero.Index < heroCount);
        await device.Server.ChangeRow(user.Id, (Account account) =>
        {
            account.userName = "x";
            account.unlockHero = unlockedHeroes;
            account.unlockSkins = new() { ["圣女_1"] = true };
        });
        await device.Server.ChangeRow(user.Id, (Credit row) => row.creditScore = credit);
        // The rank goes into the current level while the highest level stays 1, so both players
        // share the same highest rank.
        await device.Server.ChangeRow(user.Id, (PlayerRank row) => (row.level, row.maxLevel) = (rank, 1));
        return user.Id;
    }

    /// <summary>
    /// Joins the facts in list order and puts the highest rank last, so a single comparison notices
    /// a mixture of two players.
    /// </summary>
    static string GetShownFacts(PlayerView page)
    {
        var facts = page.Widgets.Find<ScrollList>("facts").Children.Select(fact => fact.Find<Widget>("value").Text);
        return string.Join(' ', facts.Append(page.Widgets.Find<Widget>("maxRankTxt").Text));
    }

    [Fact]
    public void Profile_ignores_late_responses_about_another_player() => TestDevice.Play(async device =>
    {
        string firstPlayerId = await AddPlayer(device, heroCount: 3, credit: 91, rank: 5);
        string secondPlayerId = await AddPlayer(device, heroCount: 12, credit: 72, rank: 9);
        var delay = device.Disruption = Disruption.Delay(firstPlayerId);
        var page = Panel.GetOrCreate<PlayerView>(device.Screen.Scene);
        page.Show(firstPlayerId, "", "A");
        await device.Until(() =>
            delay.Count == 5);   // later requests would be combined with those for the second player
        page.Show(secondPlayerId, "", "B");
        // The credit score 72 and the 12 heroes belong to the second player; the first one would
        // show 91 and 3.
        const string expected = "0 0 72 12 1 1 白银II";
        await device.Until(() => GetShownFacts(page) == expected);
        // The held answers are released once the second player's facts are complete. If the page
        // accepted them now, 91 and 3 would replace 72 and 12.
        await delay.End();
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(.5f, .05f);
        Assert.Equal(expected, GetShownFacts(page));
    });

    [Fact]
    public void Match_history_leads_back_to_its_player_and_reopening_the_profile_shows_the_local_player() =>
        TestDevice.Play(async device =>
    {
        string otherPlayerId = await AddPlayer(device, heroCount: 3, credit: 91, rank: 5);
        var page = Panel.GetOrCreate<PlayerView>(device.Screen.Scene);
        page.Show(otherPlayerId, "", "A");
        device.Screen.Run(.5f, .05f);
        device.Tap("toggle1");
        var matches = Panel.GetOrCreate<PlayerRecordView>(device.Screen.Scene);
        await device.Until(() => matches.Widgets.Find("emptyContent").IsShown);
        Assert.Equal((false, true), (page.IsOpen, matches.IsOpen));
        // Going back through toggle0 must restore player A, not the local player.
        device.Screen.App.Stage.Tap(matches.Widgets.Find("toggle0"));
        device.Screen.Run(.5f, .05f);
        Assert.Equal((true, "A"), (page.IsOpen, Name()));
        page.Close();
        device.Screen.Run(.1f, .05f);
        // Open names no player, unlike Show, so the page has to drop A and return to the local
        // player.
        page.Open();
        device.Screen.Run(.1f, .05f);
        Assert.Equal(Player.UserName, Name());

        string Name() => page.Widgets.Find<Widget>("nameTxt").Text;
    });

    [Fact]
    public void Avatar_from_the_store_replaces_the_players_avatar_once() => TestDevice.Play(async device =>
    {
        // The avatar is chosen at random and could be the same as in the store.
        const string oldAvatar = "avatar/shengnv";
        Player.Avatar = oldAvatar;
        // Without store tokens there is no store avatar; the tokens saved next are what makes one
        // available.
        Assert.Null(await TapCloud.Instance.FindStoreAvatar());
        device.SignIn.SaveStoreTokens("token", "key", Player.ObjectId);
        var page = Panel.GetOrCreate<PlayerView>(device.Screen.Scene);
        page.Open();
        // The first pass reports a successful update, the second that the avatar is already the
        // latest.
        foreach (string message in (string[])["同步头像成功", "已是最新头像"])
        {
            device.Screen.Run(.5f, .05f);
            device.Tap("playerSetting");
            device.Screen.Run(.1f, .05f);
            device.Tap("syncAvatar");
            await device.Until(() => device.HasShown(message));
        }
        Assert.NotEqual(oldAvatar, Player.Avatar);
        // The server's copy must match too, not just the one in memory.
        Assert.Equal(Player.Avatar, (await TapDataStorage.Instance.GetUserData())!.As<Account>().userAvatar);
    });
}
