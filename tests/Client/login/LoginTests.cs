using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Login;

[Trait("Needs", "server")]
public sealed class LoginTests
{
    static UserManager CurrentUser => UserManager.Instance;

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void New_account_gets_its_rows_and_keeps_them(bool isUnreliable) => TestDevice.Play(async device =>
    {
        Assert.Equal((false, 100, 400, true), (CurrentUser.isCompletedNoviceGuidanceGame, CurrentUser.CreditScore,
            CurrentUser.LadderScore, CurrentUser.isRookie));
        Assert.Equal(["传承页1", "传承页2", "传承页3"], CurrentUser.Heirlooms.inheritPageInfos.Select(HeirloomSets.NameOf));
        Assert.Equal(25, CurrentUser.qualifyingConfigData.Count);
        Assert.Contains(128, CurrentUser.heroVoucher.Values);

        await TapDataStorage.Instance.SetCustomData(customLayout: new() { ["stick"] = "1,2" });
        await device.GivePlayer((Account account) => account.isCompletedNoviceGuidance = true);
        await device.GivePlayer((Account account) => account.coin = 70);
        string accountId = CurrentUser.ObjectId;
        await device.SignIn.SignOut();
        Assert.True(await device.Enter());
        Assert.Equal((accountId, 70, true, "1,2"), (CurrentUser.ObjectId, CurrentUser.Coin,
            CurrentUser.isCompletedNoviceGuidanceGame,
            CurrentUser.customLayout["stick"]));

        var rows = await device.Server.Sql<string>("select class from record where owner = @who and class not like '\\_%' escape '\\' order by class",
            new { who = accountId });
        string[] made =
            [MatchStatistics.Class, SeasonPass.Class, Credit.Class, PlayerSettings.Class, HeirloomInventory.Class,
                PlayerMail.Class,
                PetInfo.Class, Experience.Class, DailyTaskProgress.Class, PrivacySettings.Class, Account.Class];
        Assert.Equal(made, rows);
    }, isUnreliable);

    [Fact]
    public void Gifts_and_permissions_from_an_operator_apply_at_the_next_start() => TestDevice.Run(async device =>
    {
        await device.Server.RunCommand("give", "everybody", "50", "节日", "喵");
        for (int i = 0; i < 2; i++)
        {
            Assert.True(await device.Enter());
            var mails = await TapDataStorage.Instance.GetMail(isNewMail: true);
            Assert.Equal(["节日 50", .. Enumerable.Repeat("给你 圣女_1", i), "欢迎来到Velmora 300"],
                mails!.Select(static mail => mail.As<PlayerMail>())
                    .Select(static mail => $"{mail.title} {mail.rewardContent}")
                    .OrderDescending(StringComparer.Ordinal));
            Assert.Equal(i == 1, CurrentUser.isChatAdministrators);
            await device.Server.RunCommand("give", CurrentUser.ShortId, "圣女_1", "给你");
            foreach (string list in (string[])["helper", "helper"])
                await device.Server.RunCommand(list, CurrentUser.UserName);
            await device.SignIn.SignOut();
        }
        await device.Server.RunCommand("helper", CurrentUser.UserName, "no");
        Assert.True(await device.Enter());
        Assert.False(CurrentUser.isChatAdministrators);

        await device.Server.ChangeRow((await device.Server.Enter()).Item2.Id,
            (PlayerProfile profile) => profile.nickname = CurrentUser.UserName);
        foreach (string[] wrong in (string[][])[["give", "nobody", "5", "x"],
            ["give", CurrentUser.ShortId, "圣女_99", "x"],
            ["helper", CurrentUser.UserName], ["code", "A", "many"], ["dance"]])
            await Assert.ThrowsAsync<FormatException>(() => device.Server.RunCommand(wrong));
    });

    [Fact]
    public void Player_records_are_requested_until_they_arrive() => TestDevice.Play(async device =>
    {
        await device.GivePlayer<HeirloomInventory>(static inventory => inventory.infos = [new() { id = 7, level = 3 }]);
        await device.GivePlayer((Account account) => account.unlockHero = new() { ["圣女"] = true });
        await device.Server.ChangeRow(CurrentUser.ObjectId,
            (Experience level) => (level.xpLevel, level.xpValue) = (3, 50));
        await device.SignIn.SignOut();
        device.LosesResponseTo = nameof(LoadPlayer);
        Assert.True(await device.Enter());
        Assert.Null(device.LosesResponseTo);
        Assert.Equal((3, "圣女", 3, 50), (CurrentUser.Heirlooms.infos.Single().level,
            CurrentUser.unlockHero.Keys.Single(),
            CurrentUser.PlayerLevel, CurrentUser.PlayerXP));
        Assert.NotEmpty(CurrentUser.herosPrice);
    });

    [Fact]
    public void Signing_out_while_records_are_loaded_leaves_nothing_to_the_next_player() =>
        TestDevice.Play(async device =>
    {
        await device.GivePlayer<HeirloomInventory>(static inventory => inventory.infos = [new() { id = 7, level = 3 }]);
        await device.GivePlayer((MatchStatistics battles) => (battles.totalField, battles.matchData) =
            (90, new() { totalField = 90 }));
        string first = CurrentUser.ObjectId;
        await device.SignIn.SignOut();
        for (int i = 0; i < 2; i++)
        {
            var late = device.Enter();
            await device.Until(() => CurrentUser.ObjectId.Length > 0);
            await Task.Delay(i * 10);               // clock: the records may or may not have arrived by now
            await device.SignIn.SignOut();
            await device.SignIn.WithNewAccount();
            Assert.True(await device.Enter());
            await late;
            Assert.Equal((0, 0, 0), (CurrentUser.Heirlooms.infos.Count, CurrentUser.totalField,
                CurrentUser.matchData.totalField));
            await device.SignIn.SignOut();
        }
        Assert.Equal("1", (await device.Server.Sql<string>("select cast(count(*) as text) from record where class = 'InheritForm' and owner = @first",
            new { first })).Single());
    });

    [Theory]
    [InlineData(nameof(SignInWithKey))]
    [InlineData(nameof(OpenChat))]
    [InlineData(nameof(LoadPlayer))]
    public void Signing_out_while_the_server_is_slow_isnt_undone_by_its_late_response(string slow) =>
        TestDevice.Run(async device =>
    {
        var (isAsked, late) = (false, new TaskCompletionSource());
        device.DelayResponse = answered =>
        {
            if (isAsked || answered.Name != slow && !answered.Body.GetRawText().Contains(slow))
                return Task.CompletedTask;
            isAsked = true;
            return late.Task;
        };
        var first = device.Enter();
        await device.Until(() => isAsked);
        var login = LoginManager.Instance!;
        await login.SignOut();
        if (slow != nameof(LoadPlayer)) late.SetResult();
        else
        {
            await device.SignIn.WithNewAccount();
            Assert.True(await login.LoadPlayer());
            TapDataStorage.Instance.GetOwn<PlayerProfile>().score = 37;
            late.SetResult();
        }
        await first;
        Assert.Equal(slow != nameof(LoadPlayer) ? ("", 400, false) : (Cloud.Connection.SignedIn!.User.Id, 437, false),
            (CurrentUser.ObjectId, CurrentUser.LadderScore, login.HasFailed));
        Assert.Equal(CurrentUser.ObjectId, Cloud.Connection.SignedIn?.User.Id ?? "");
    });

    [Fact]
    public void Sign_in_is_repeated_if_the_first_request_is_lost() => TestDevice.Run(async device =>
    {
        device.LosesResponseTo = "";
        Assert.True(await device.Enter());
        Assert.Null(device.LosesResponseTo);
    });

    [Fact]
    public void Sign_in_with_a_wrong_host_name_shows_the_reason() => TestDevice.Run(async device =>
    {
        device.Delay = static request => request.Name == nameof(SignInWithKey)
            ? throw new CloudException(CloudError.WrongHostName, "no") : Task.CompletedTask;
        Assert.False(await device.Enter());
        var home = new MainMenu();
        device.Show(home);
        await device.Until(() => PopUpUI.GetOrCreate(home) is { IsShown: true, Node: var question }
            && question.Find<Widget>("message").Text == ErrorTexts.OtherName);
    });

    /// <summary>Many players at the same IP address came first. The player doesn't have to press anything.</summary>
    [Fact]
    public void Sign_in_at_a_busy_server_shows_that_the_player_has_to_wait() => TestDevice.Run(async device =>
    {
        bool isFull = true;
        device.Delay = request => isFull && request.Name == nameof(SignInWithKey)
            ? throw new CloudException(CloudError.RateLimited, "others come first")
            : Task.CompletedTask;
        device.Show(new MainMenu());
        ConnectionBanner.ShowIn(device.Screen.App);
        var entering = device.Enter();
        await device.Until(() => device.Screen.App.Scenes.All[^1].Root.FindOrNull("lineBand") is Widget { IsShown: true,
            Text: "现在人很多，马上轮到你" });
        Assert.False(entering.IsCompleted);
        isFull = false;
        await device.Until(() => entering.IsCompleted && !device.IsShown("lineBand"));
        Assert.True(await entering);
    });

    [Fact]
    public void Sign_in_fails_without_a_server() => TestDevice.Run(async device =>
    {
        device.IsOffline = true;
        Assert.False(await device.Enter());
    });
}
