/*
 * Checks how the client signs in and loads the player's rows, with a good connection and with
 * lost, delayed or refused requests. A test usually prepares rows on the server, signs out, sets
 * device.Disruption and calls device.Enter, whose result tells whether the player got in. What was
 * loaded is then read from UserManager.Instance, and what was stored is read with SQL. Where
 * signing out or a restart interrupts the client, the order of the steps matters, because late
 * responses must not change the state of the next player.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginTests
{
    static UserManager Player => UserManager.Instance;

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void New_account_gets_its_rows_and_keeps_them(bool isNetworkBad) => TestDevice.Play(async device =>
    {
        // These are the values of a fresh account. The ones changed below must differ from them,
        // or the second sign-in would prove nothing.
        Assert.Equal((false, true), (Player.isCompletedNoviceGuidanceGame, Player.isRookie));
        Assert.Equal((100, 400), (Player.CreditScore, Player.LadderScore));
        Assert.Equal(["传承页1", "传承页2", "传承页3"], Player.Heirlooms.inheritPageInfos.Select(HeirloomSets.GetName));
        Assert.Equal(25, Player.qualifyingConfigData.Count);
        Assert.Contains(128, Player.heroVoucher.Values);

        await TapDataStorage.Instance.SetCustomData(customLayout: new() { ["stick"] = "1,2" });
        await device.GivePlayer((Account account) => account.isCompletedNoviceGuidance = true);
        await device.GivePlayer((Account account) => account.coin = 70);
        string accountId = Player.ObjectId;
        await device.SignIn.SignOut();
        // Signing in again loads the rows from the server, so the values below were really stored
        // there.
        Assert.True(await device.Enter());
        Assert.Equal((accountId, 70), (Player.ObjectId, Player.Coin));
        Assert.True(Player.isCompletedNoviceGuidanceGame);
        Assert.Equal("1,2", Player.customLayout["stick"]);

        // In a LIKE pattern "_" matches any character. The escape makes it literal, so that only
        // classes that start with an underscore, such as "_Key", are left out.
        string[] classes = await device.Server.Sql<string>("""
            select class from record where owner = @accountId and class not like '\_%' escape '\' order by class
            """, new { accountId });
        // The array follows the order of the stored class names, not of the C# type names. A row
        // that is missing, doubled or unexpected makes the comparison fail.
        Assert.Equal(
        [
            MatchStatistics.Class, SeasonPass.Class, Credit.Class, PlayerSettings.Class, HeirloomInventory.Class,
            PlayerMail.Class, PetInfo.Class, Experience.Class, DailyTaskProgress.Class, PrivacySettings.Class,
            Account.Class
        ], classes);
    }, isNetworkBad);

    [Fact]
    public void Gifts_and_permissions_from_an_operator_apply_at_the_next_start() => TestDevice.Run(async device =>
    {
        // The gift is sent before the player first enters, and still has to reach the new account.
        await device.Server.RunCommand("give", "everybody", "50", "节日", "喵");
        for (int i = 0; i < 2; i++)
        {
            Assert.True(await device.Enter());
            var mails = (await TapDataStorage.Instance.GetMail(isNewMail: true))!
                .Select(static mail => mail.As<PlayerMail>())
                .Select(static mail => $"{mail.title} {mail.rewardContent}")
                .OrderDescending(StringComparer.Ordinal);
            // Repeat adds no mail in the first round and one in the second, since the gift is sent
            // at the end of the first. Ordinal descending order compares the first characters: 节
            // (U+8282), 给 (U+7ED9), 欢 (U+6B22).
            Assert.Equal(["节日 50", .. Enumerable.Repeat("给你 圣女_1", i), "欢迎来到Velmora 300"], mails);
            Assert.Equal(i == 1, Player.isChatAdministrators);
            await device.Server.RunCommand("give", Player.ShortId, "圣女_1", "给你");
            await device.Server.RunCommand("helper", Player.UserName);
            // The second call must leave the permission as it is. If the command toggled it, the
            // next round would find no permission.
            await device.Server.RunCommand("helper", Player.UserName);
            await device.SignIn.SignOut();
        }
        await device.Server.RunCommand("helper", Player.UserName, "no");
        Assert.True(await device.Enter());
        Assert.False(Player.isChatAdministrators);

        var (_, namesake) = await device.Server.Enter();
        // Two players now have the same name, so "helper" with this name is ambiguous and has to
        // be refused below.
        await device.Server.ChangeRow(namesake.Id, (PlayerProfile profile) => profile.nickname = Player.UserName);
        string[][] invalidCommands =
        [
            ["give", "nobody", "5", "x"], ["give", Player.ShortId, "圣女_99", "x"],
            ["helper", Player.UserName], ["code", "A", "many"], ["dance"]
        ];
        foreach (string[] command in invalidCommands)
            await Assert.ThrowsAsync<FormatException>(() => device.Server.RunCommand(command));
    });

    [Fact]
    public void Player_rows_are_requested_until_they_arrive() => TestDevice.Play(async device =>
    {
        await device.GivePlayer<HeirloomInventory>(static inventory => inventory.infos = [new() { id = 7, level = 3 }]);
        await device.GivePlayer((Account account) => account.unlockHero = new() { ["圣女"] = true });
        await device.Server.ChangeRow(Player.ObjectId,
            (Experience level) => (level.xpLevel, level.xpValue) = (3, 50));
        await device.SignIn.SignOut();
        // The disruption is set only after the rows were prepared, so that it hits the loading in
        // Enter and not the preparation.
        device.Disruption = Disruption.Lose(nameof(LoadPlayer));
        Assert.True(await device.Enter());
        // None of these values are those of a new account, so they can only come from rows that
        // arrived after the loss.
        Assert.Equal((3, "圣女", 3, 50), (Player.Heirlooms.infos.Single().level,
            Player.unlockHero.Keys.Single(),
            Player.PlayerLevel, Player.PlayerXP));
        Assert.NotEmpty(Player.herosPrice);
    });

    [Fact]
    public void Signing_out_while_rows_are_loaded_leaves_nothing_to_the_next_player() =>
        TestDevice.Play(async device =>
    {
        await device.GivePlayer<HeirloomInventory>(static inventory => inventory.infos = [new() { id = 7, level = 3 }]);
        await device.GivePlayer((MatchStatistics statistics) =>
        {
            // Both places are filled because the player has a copy in each, and both are checked
            // for remains.
            statistics.totalField = 90;
            statistics.matchData = new() { totalField = 90 };
        });
        string firstAccountId = Player.ObjectId;
        await device.SignIn.SignOut();
        for (int i = 0; i < 2; i++)
        {
            var entering = device.Enter();
            // The id is set before all rows are there, so signing out now can hit the loading
            // midway.
            await device.Until(() => Player.ObjectId.Length > 0);
            await Task.Delay(i * 10);               // real time: the rows may or may not have arrived by now
            await device.SignIn.SignOut();
            await device.SignIn.SignInWithNewAccount();
            Assert.True(await device.Enter());
            // The interrupted sign-in is awaited before the checks, so that its late rows have had
            // their chance to do harm.
            await entering;
            Assert.Empty(Player.Heirlooms.infos);
            Assert.Equal((0, 0), (Player.totalField, Player.matchData.totalField));
            await device.SignIn.SignOut();
        }
        string[] count = await device.Server.Sql<string>("""
            select cast(count(*) as text) from record where class = 'InheritForm' and owner = @first
            """, new { first = firstAccountId });
        // The row of the first account must be neither deleted nor doubled by the interrupted
        // loading.
        Assert.Equal(["1"], count);
    });

    [Theory]
    [InlineData(nameof(SignInWithKey))]
    [InlineData(nameof(OpenChat))]
    [InlineData(nameof(LoadPlayer))]
    public void Signing_out_while_the_server_is_slow_isnt_undone_by_a_late_response(string delayedRequest) =>
        TestDevice.Run(async device =>
    {
        // Only one response is held back. Otherwise the LoadPlayer of the second account below
        // would be delayed too.
        var delay = device.Disruption = Disruption.DelayResponse(delayedRequest, times: 1);
        var entering = device.Enter();
        await delay.WaitForRequest();
        var login = LoginManager.Instance!;
        await login.SignOut();
        // For the two earlier requests the response arrives while nobody is signed in. For
        // LoadPlayer another account is signed in first, so that the late rows meet a player they
        // don't belong to.
        if (delayedRequest != nameof(LoadPlayer)) await delay.End();
        else
        {
            await device.SignIn.SignInWithNewAccount();
            Assert.True(await login.LoadPlayer());
            // A new account has a ladder score of 400, so 37 points give 437. If the late rows
            // replaced this profile, the score would fall back to 400.
            TapDataStorage.Instance.GetOwn<PlayerProfile>().score = 37;
            await delay.End();
        }
        await entering;
        bool isSignedInAgain = delayedRequest == nameof(LoadPlayer);
        Assert.Equal(isSignedInAgain, Player.ObjectId != "");
        // The player and the connection must agree on who is signed in. Without a session both
        // sides are the empty string.
        Assert.Equal(Player.ObjectId, Cloud.Connection.SignedIn?.User.Id ?? "");
        Assert.Equal(isSignedInAgain ? 437 : 400, Player.LadderScore);
        // Signing out on purpose doesn't count as a failed login.
        Assert.False(login.HasFailed);
    });

    /// <summary>An operator restores an old backup while the player is signed in, and later the right one.</summary>
    [Fact]
    public void Player_whose_account_is_lost_is_told_and_gets_it_back_once_the_server_has_it() =>
        TestDevice.Run(async device =>
    {
        await Cloud.Connection.DisposeAsync();
        // The client knows that a server with another name than "localhost" is the same one as before.
        Cloud.Connection = new(device.Server.Address, new("http://cats.invalid:27015"))
        {
            RequestTimeout = Wait.Timeout
        };
        Assert.True(await device.Enter());
        string firstAccountId = Player.ObjectId;
        device.Show(new MainMenu());
        // Renaming the class hides the key without losing it, so that the account can come back
        // later.
        await ReplaceDatabase("update record set class = 'away' where class = '_Key' returning 1");
        await device.Until(() => device.IsShown("message"));
        Assert.Equal("", Player.ObjectId);
        device.Tap("confirmLabel");                                                // starts over with a new account
        await device.Until(() => IsSignedIn(isFirstAccount: false));
        device.Show(new MainMenu());
        // One statement swaps the two: the first account's key returns and the new account's key
        // is hidden. Two separate updates would first give both the same class and could no longer
        // tell them apart.
        await ReplaceDatabase("""
            update record set class = case class when 'away' then '_Key' else 'away' end
            where class in ('away', '_Key') returning 1
            """);
        // Nothing is tapped here: the client has to find its way back to the first account by
        // itself.
        await device.Until(() => IsSignedIn(isFirstAccount: true));

        // The comparisons are read from left to right: whether the ids are equal is compared with
        // isFirstAccount.
        bool IsSignedIn(bool isFirstAccount) => LoginManager.PlayerLoaded is { IsCompleted: true, Result: true }
            && Player.ObjectId == firstAccountId == isFirstAccount;

        async Task ReplaceDatabase(string query)
        {
            await device.Server.Stop();
            await device.Server.Sql<int>(query);
            // Without its session the client has to sign in again with its key, and so notices
            // that the key is missing or back.
            await device.Server.Sql<int>("delete from record where class = '_Session' returning 1");
            await device.Server.Restart();
        }
    });

    [Fact]
    public void Sign_in_is_repeated_if_the_first_request_is_lost() => TestDevice.Run(async device =>
    {
        device.Disruption = Disruption.Lose("");
        Assert.True(await device.Enter());
    });

    [Fact]
    public void Sign_in_with_a_wrong_host_name_shows_the_reason() => TestDevice.Run(async device =>
    {
        device.Disruption = Disruption.Refuse(nameof(SignInWithKey), CloudError.WrongHostName);
        // A wrong host name ends the sign-in at once, unlike a busy server, where it goes on
        // waiting. The home screen is shown only afterwards and must still give the reason.
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        var question = PopUpUI.GetOrCreate(home);
        await device.Until(() =>
            question.IsShown && question.Node.Find<Widget>("message").Text == ErrorTexts.WrongHostName);
    });

    [Fact]
    public void Question_about_a_failed_sign_in_closes_no_question_that_has_replaced_it() =>
        TestDevice.Run(async device =>
    {
        device.Disruption = Disruption.Refuse(nameof(SignInWithKey), CloudError.WrongHostName);
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        var popUp = PopUpUI.GetOrCreate(home);
        await device.Until(() => popUp.IsShown);
        // The same popup now shows another question. The successful retry may close only its own
        // question, so this one must stay.
        popUp.ShowPopUp("提示", "请更新到最新版本", "确定", "");
        device.Disruption = null;
        Assert.True(await LoginManager.Instance!.TryAgain());
        Assert.True(await LoginManager.PlayerLoaded);
        // A popup that was told to close would have time to disappear during this run.
        device.Screen.Run(.2f, .05f);
        Assert.True(popUp.IsShown);
    });

    /// <summary>Many players with the same IP address are signing in. The player only has to wait.</summary>
    [Fact]
    public void Sign_in_at_a_busy_server_shows_that_the_player_has_to_wait() => TestDevice.Run(async device =>
    {
        device.Disruption = Disruption.Refuse(nameof(SignInWithKey), CloudError.RateLimited);
        device.Show(new MainMenu());
        ConnectionBanner.ShowIn(device.Screen.App);
        var entering = device.Enter();
        // The band may not exist yet, so FindOrNull is used. The pattern is false for null, and
        // the wait goes on.
        await device.Until(() => device.Screen.App.Scenes.All[^1].Root.FindOrNull("lineBand")
            is Widget { IsShown: true, Text: "现在人很多，马上轮到你" });
        Assert.False(entering.IsCompleted);
        // Once the server stops refusing, the same sign-in has to succeed without a new call.
        device.Disruption = null;
        await device.Until(() => entering.IsCompleted && !device.IsShown("lineBand"));
        Assert.True(await entering);
    });

    [Fact]
    public void Sign_in_fails_without_a_server() => TestDevice.Run(async device =>
    {
        device.IsOffline = true;
        // A missing connection is reported as false, not as an exception.
        Assert.False(await device.Enter());
    });
}
