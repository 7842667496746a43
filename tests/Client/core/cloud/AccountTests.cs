/*
 * Tests how the client's store and its signed-in player stay consistent with a server while
 * players sign in and out, connections fail and other devices change the same rows. TestDevice
 * supplies the device and its server: under Run a test signs in by itself, and under Play a player
 * is signed in from the start. Many tests compare device.RequestCount before and after a call to
 * tell an answer from memory from one by the server. ClearMemoryData makes the store forget the
 * player's rows, so that a later read shows what was really saved.
 */
using System.Text.Json;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Match;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class AccountTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Accounts_on_one_device_have_separate_data(bool isNetworkBad) => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        string firstAccountId = Player.ObjectId;
        Assert.True(await Store.LoadAll());
        await device.GivePlayer((Account account) =>
        {
            account.coin = 112;
            account.unlockHero = new() { ["小胖"] = true };
        });
        // These two writes aren't awaited, so signing out has to deliver them first. Each sets
        // another field of the same row, and neither may undo the other.
        _ = Store.SetCustomData(preparation: new() { ["圣女"] = "/4204" });
        _ = Store.SetCustomData(customLayout: new() { ["stick"] = "1,2" });
        await device.SignIn.SignOut();
        Assert.Equal(("", ""), (Player.ObjectId, Player.userDataObjectId));

        await device.SignIn.SignInWithNewAccount(isTestUser: true);
        Assert.NotEqual(firstAccountId, Player.ObjectId);
        Assert.Empty(Player.unlockHero);
        // A new account has no row yet, so null is right here, and the first player's row would be
        // wrong.
        Assert.Null(await Store.GetUserData());
        Assert.True(await Store.LoadAll());
        // Reads the first player's rows directly from the database, because the second player is
        // signed in now. Sorted by class, CustomForm comes first, so rows[0] has the settings and
        // rows[1] the account.
        string[] rows = await device.Server.Sql<string>("""
            select data from record where class in ('CustomForm', 'UserForm') and owner = @first order by class
            """, new { first = firstAccountId });
        var settings = Read<PlayerSettings>(rows[0]);
        var account = Read<Account>(rows[1]);
        Assert.Equal((112, "小胖"), (account.coin, account.unlockHero.Keys.Single()));
        Assert.Equal(("/4204", "1,2"), (settings.preparation["圣女"], settings.customLayout["stick"]));

        Player.unlockHero["小胖"] = true;       // outdated data that the next sign-in must replace
        await device.SignIn.SignOut();
        await device.Server.Restart();
        // Resume returns to the second account without creating another one, so the key stored on
        // the device must still be valid after the restart of the server.
        Assert.True(await device.SignIn.Resume(isTestUser: true));
        Assert.Empty(Player.unlockHero);

        // Wraps the JSON fields in a Row so that they are converted by As, as in the client. Only
        // the class and the fields are filled in.
        static T Read<T>(string data) where T : class, IRow, new()
        {
            var fields = JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(data)!;
            return new Row(new(T.Class, "", 0, 0, fields)).As<T>();
        }
    }, isNetworkBad);

    [Fact]
    public void Account_key_is_only_used_at_the_server_where_it_was_created() => TestDevice.Run(async device =>
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        var secrets = new Secrets(Path.Combine(folder.FullName, "secrets.json"));
        var signIn = new SignIn(secrets);
        await signIn.SignInWithDeviceAccount();
        Assert.True(await signIn.Resume());
        // This entry records the server that belongs to the account's key. With another server in
        // it, Resume must fail, and the request count shows that it doesn't even contact the
        // current one.
        secrets["at-" + UserManager.Instance.ObjectId] = "cats.example,cats.example:27016";
        int requestCount = device.RequestCount;
        Assert.False(await signIn.Resume());
        Assert.Equal(requestCount, device.RequestCount);
        folder.Delete(recursive: true);
    });

    [Fact]
    public void Player_rows_are_requested_once_and_cleared_when_the_player_signs_out() => TestDevice.Run(async device =>
    {
        // Nobody is signed in at first. Reads must then return nothing and commands must fail, all
        // without a request.
        int oldRequestCount = device.RequestCount;
        Assert.Null(await Store.GetCustomData());
        var result = await Store.Execute(new ClaimDailyCoins());
        Assert.Equal(Outcome.Failed, result.Outcome);
        Assert.Equal(0, await Store.GetTotalField("x"));
        await Store.SetCustomData(preparation: []);
        await Store.GetUserData(onCompleted: (isRead, row) => Assert.Equal((false, null), (isRead, row)));
        Assert.Equal(0, device.RequestCount - oldRequestCount);

        await device.SignIn.SignInWithNewAccount();
        oldRequestCount = device.RequestCount;
        await Store.GetCustomData();
        await Store.GetCustomData();
        // The first call asks the server, and the second is answered from memory.
        Assert.Equal(1, device.RequestCount - oldRequestCount);

        oldRequestCount = device.RequestCount;
        await Store.GetBattleData("nobody");
        await Store.GetBattleData("nobody");
        Assert.Equal(2, device.RequestCount - oldRequestCount);      // other players' rows may have changed

        await Store.GetQualifyingConfigData();
        await Store.GetHeroPriceList();
        Store.ClearMemoryData();
        oldRequestCount = device.RequestCount;
        await Store.GetHeroPriceList();
        await Store.GetQualifyingConfigData();
        await Store.GetBattleData(Player.ObjectId);
        // Three reads cost two requests after the memory was cleared, so one of them needs no
        // request of its own.
        Assert.Equal(2, device.RequestCount - oldRequestCount);
    });

    [Fact]
    public void Failed_request_for_a_row_isnt_mistaken_for_a_missing_row() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        // Makes sure that the row exists, so the null while offline can only come from the failed
        // request.
        await Store.SetCustomData(customLayout: new() { ["stick"] = "1,2" });
        Store.ClearMemoryData();
        device.IsOffline = true;
        Assert.Null(await Store.GetCustomData());
        Assert.False(Store.IsKnown<PlayerSettings>());
        // Records whether the callback runs before GetUserData has returned. Even when the request
        // fails, it must run later, so that callers can rely on one order.
        bool isInsideCall = true;
        (bool, bool)? result = null;
        var request = Store.GetUserData(onCompleted: (isRead, _) => result = (isRead, isInsideCall));
        isInsideCall = false;
        await request;
        Assert.Equal((false, false), result);
        device.IsOffline = false;

        await Store.SetCustomData(customLayout: new() { ["heal"] = "3,4" });
        // "1,2" was saved before the failure and "3,4" after it. If the failed read had counted as
        // a missing row, the second save would have lost the first value.
        Assert.Equal(["1,2", "3,4"], (await Store.GetCustomData())!.customLayout.Values.Order());
        Assert.True(Store.IsKnown<PlayerSettings>());
    });

    [Fact]
    public void Change_on_one_device_appears_on_the_players_other_devices() => TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        // The other client is signed in as the same player and changes rows that this device
        // shows. Nothing below requests them again, so the changes have to arrive by themselves,
        // first in the player's data and then in the menu's label.
        await device.RunOtherClient(static async _ =>
        {
            Assert.Equal(Outcome.Done, (await Store.Execute(new ClaimDailyCoins())).Outcome);
            Assert.Equal(Outcome.Done, (await Store.Execute(new Rename("Mimi", Price: 0), Rename.Classes)).Outcome);
        }, isSamePlayer: true);
        await device.Until(static () => ClaimDailyCoins.IsClaimed(Player.Account, DateTimeUtil.GetBeiJingTime()));
        await device.Until(() => device.Screen.App.Scenes.All[^1].Root.Find<Widget>("NameText").Text == "Mimi");
    });

    [Fact]
    public void Balance_that_changes_during_a_match_is_shown_after_it() => TestDevice.Play(async device =>
    {
        using (new TestMatch())
        {
            await device.Server.ChangeRow(Player.ObjectId, (Account account) => account.voucher = 500);
            await Store.GetTotalField(Player.ObjectId);            // the notification arrives before this response
            // The change has arrived by now but is held back as long as the TestMatch exists.
            // Disposing it makes the 500 visible.
            Assert.Equal(0, await Store.GetVoucher());
        }
        Assert.Equal(500, await Store.GetVoucher());
    });

    [Fact]
    public void Client_accepts_older_rows_after_the_server_was_restored_from_a_backup() =>
        TestDevice.Play(async device =>
    {
        device.Show(new MainMenu());
        await Store.SetCustomData(preparation: new() { ["圣女"] = "/4204" });
        await device.Server.Stop();
        // Replaces the saved row while the server is stopped, with a time far older than that of
        // the client's copy. A client that accepted only newer rows would keep its preparation
        // forever.
        await device.Server.Sql<int>($$"""
            update record set updated = 1, data = '{"userId":"{{Player.ObjectId}}"}'
            where class = '{{PlayerSettings.Class}}' returning 1
            """);
        await device.Server.Restart();
        await device.Until(static () => Player.preparation.Count == 0);
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Settings_changed_offline_are_saved_later_without_replacing_those_of_other_devices(bool hasRestarted) =>
        TestDevice.Play(async device =>
    {
        // This is the state that both devices know before the connection is lost: 小胖 1 and 悟空 1.
        await Store.UpdateSkinsIndex(new() { ["小胖"] = 1, ["悟空"] = 1 });
        device.IsOffline = true;
        await Store.UpdateSkinsIndex(new() { ["圣女"] = 1 });
        // Replaces the 1 that was set for 圣女 a moment ago and is still unsent, so only the 2 may
        // reach the server.
        await Store.UpdateSkinsIndex(new() { ["圣女"] = 2, ["悟空"] = 2 });
        await Store.SetCustomData(preparation: new() { ["圣女"] = "/4204" });
        // This device renames page 0 and the other one page 1. Both names must survive, although
        // the pages belong to one row.
        Player.Heirlooms.inheritPageInfos[0].name = "mine";
        await Store.UpdateInheritPage(0);
        // Meanwhile the other device changes 小胖, which wasn't touched offline, and 悟空, which was.
        await device.Server.ChangeRow(Player.ObjectId,
            (Account account) => account.skinsIndex = new() { ["小胖"] = 3, ["悟空"] = 3 });
        await device.Server.ChangeRow<HeirloomInventory>(Player.ObjectId,
            static inventory => inventory.inheritPageInfos[1].name = "theirs");
        if (hasRestarted)
        {
            // Imitates a restart: without the rows and preferences in memory, the unsent changes
            // must come from the device's storage.
            Store.ClearMemoryData();
            DeviceStorage.Preferences = null;
            // the home screen reads the settings while the player is being signed in
            device.Disruption = new("") { BeforeRequest = static _ => Task.FromResult(Player.skinSelectedIndex) };
        }
        device.IsOffline = false;
        if (hasRestarted) Assert.True(await device.Enter());
        // Nothing here asks for the changes to be sent. The store has to do that itself once it is
        // online, and the test goes on when each row is complete and nothing is left to send.
        await device.Until(static async () =>
            (await Store.GetCustomData())?.preparation.GetValueOrDefault("圣女") == "/4204"
            && (await Store.GetUserData())!.As<Account>().skinsIndex.ContainsKey("圣女")
            && Player.Heirlooms.inheritPageInfos.Select(static page => page.name)
                .SequenceEqual(["mine", "theirs", ""])
            && !Store.HasUnsentChanges);
        var account = (await Store.GetUserData())!.As<Account>();
        var skins = account.skinsIndex.OrderBy(skin => skin.Key, StringComparer.Ordinal)
            .Select(skin => $"{skin.Key} {skin.Value}");
        // 圣女 was changed only offline and keeps its last value, 2. 小胖 has the other device's 3. 悟空
        // was changed on both, and there the 3 that the server already had wins over the offline
        // 2.
        Assert.Equal(["圣女 2", "小胖 3", "悟空 3"], skins);
        // After a restart, the player object must have the offline changes too, and not just the
        // rows.
        if (hasRestarted)
            Assert.Equal((2, "/4204"), (Player.skinSelectedIndex["圣女"], Player.preparation["圣女"]));
    });

    [Fact]
    public void Settings_changed_during_sign_in_apply_at_once_and_are_saved() => TestDevice.Run(async device =>
    {
        // Not awaited, so the setting below is changed while the player has no ID yet. It must
        // apply at once and be saved when the sign-in is complete.
        var entering = device.Enter();
        Assert.Equal("", Player.ObjectId);
        await Store.SetUserCustomPermissions(hideRecord: true);
        Assert.True(Player.hideRecord);
        Assert.True(await entering);
        // Without this, the next read could return the value in memory and wouldn't show that it
        // was saved.
        Store.ClearMemoryData();
        Assert.True((await Store.GetUserCustomPermissions(""))!.hideRecord);

        await device.SignIn.SignOut();
        LoginManager.Instance = null;
        await Store.SetUserCustomPermissions(hideRecord: true);
        Assert.False(Player.hideRecord);                        // nobody is signed in, so the setting isn't stored
    });

    [Fact]
    public void Rows_of_several_players_share_a_request_and_an_empty_id_means_the_local_player() =>
        TestDevice.Run(async device =>
    {
        var players = await Task.WhenAll(Enumerable.Range(0, 3).Select(_ => device.Server.Enter()));
        await device.Server.ChangeRow(players[0].Item2.Id, (Account account) => account.userName = "0");
        await device.Server.ChangeRow(players[1].Item2.Id, (Account account) => account.userName = "1");
        await device.SignIn.SignInWithNewAccount();
        // Loads the player's own rows first, so they don't count among the requests below.
        Assert.True(await Store.LoadAll());
        int requestCount = device.RequestCount;
        // Asks for four rows, one of them twice. WhenAll starts all the reads before any is
        // awaited, which lets them share one request.
        var requests = players.Append(players[1]).Select(player => Store.GetUserData(userId: player.Item2.Id));
        var rows = await Task.WhenAll(requests);
        // The rows come back in the order of the calls, the repeated player gets an answer twice,
        // and the third player, who has no row, gets null.
        Assert.Equal(["0", "1", null, "1"], rows.Select(static row => row?.As<Account>().userName));
        Assert.Equal(1, device.RequestCount - requestCount);

        var rowByUser = await Store.GetUserData(userId: "");
        var rowByObject = await Store.GetUserData(objectId: "");
        var rowByBoth = await Store.GetUserData(objectId: "", userId: "");
        Assert.All([rowByUser, rowByObject, rowByBoth], static row => Assert.Equal(Player.ObjectId, row!.Owner));
        // Changed at the server and then cleared from memory, so the level 4 must be requested,
        // with the empty ID replaced by the player's own.
        await device.Server.ChangeRow(Player.ObjectId, (PlayerRank rank) => rank.level = 4);
        Store.ClearMemoryData();
        Assert.Equal(4, (await Store.GetQualifyingData(""))!.level);
    });

    [Fact]
    public void Signing_out_works_while_the_server_is_unreachable() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        await device.Server.Stop();
        // These writes can't finish without a server, so they are kept as tasks. Awaiting one
        // would block the test.
        Task[] pendingWrites =
        [
            Store.SaveAvatar(),
            Store.Execute(new ClaimDailyCoins()),
            Store.UpdateSkinsIndex(new() { ["小胖"] = 1 })
        ];
        // Signing out normally gives pending writes time to finish. Zero makes it give up on them
        // at once.
        device.SignIn.SignOutTimeout = TimeSpan.Zero;
        await device.SignIn.SignOut();
        Assert.DoesNotContain(pendingWrites, write => write.IsCompleted);
        Assert.Equal(("", null), (Player.ObjectId, Cloud.Connection.SignedIn));
        await device.Server.Restart();
        await device.SignIn.SignInWithNewAccount();
        // The new account must stay without a row: none of the previous player's unsent writes may
        // end up in it.
        Assert.Null(await Store.GetUserData());
    });

    [Fact]
    public void Response_that_arrives_after_signing_out_is_ignored() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        await Store.UpdateShareForm(joinDiscord: true);
        Store.ClearMemoryData();
        // Holds back the response to the next read until End is called, so that it arrives in a
        // later session.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(GetPlayersRows));
        var request = Store.GetShareForm();
        await device.SignIn.SignOut();
        // The same player signs in again, so the late response can't be recognized by the player's
        // ID.
        Assert.True(await device.SignIn.Resume());
        await delay.End();
        await request;
        int oldRequestCount = device.RequestCount;
        await Store.GetShareForm();
        // The store has to ask again. No request here would mean that the late response had been
        // kept as the row of the new session.
        Assert.Equal(1, device.RequestCount - oldRequestCount);
    });
}
