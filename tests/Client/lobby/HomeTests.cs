using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Lobby;

[Trait("Needs", "server")]
public sealed class HomeTests
{
    static UserManager Own => UserManager.Instance;

    [Theory]
    [InlineData(1, 0, 450, 3, 50, true)]
    [InlineData(1, 0, 100, 2, 0, true)]
    [InlineData(5, 70, 0, 5, 70, false)]
    [InlineData(31, 79_999, 1, 32, 0, true)]
    [InlineData(98, 0, 400_000, 99, 80_000, true)]
    public void Experience_makes_levels_up_to_99_and_is_still_there_later(int level, int had, int gained, int then, int left, bool isUp) => Device.Play(async device =>
    {
        await TapDataStorage.Instance.SetPlayerXpLevel(level);
        await TapDataStorage.Instance.SetPlayerXpValue(had);
        Assert.True(await device.Enter());
        var info = PlayerLevel.AddXP(gained);
        Assert.Equal((then, left, isUp), (info.playerLevel, info.currentXp, info.levelUp));
        await TapDataStorage.Instance.Settled();
        await device.SignIn.Out();
        Assert.True(await device.Enter());
        Assert.Equal((then, left), (Own.PlayerLevel, Own.PlayerXP));
    });

    [Fact]
    public void Another_account_on_the_same_device_begins_at_level_1_and_what_was_gained_early_counts() => Device.Play(async device =>
    {
        PlayerLevel.AddXP(450);
        await device.SignIn.Out();
        await device.SignIn.Anew();
        PlayerLevel.AddXP(20);                                   // nobody knows yet how far he is
        LoginManager.Instance!.Go();
        Assert.True(await LoginManager.Record);
        Assert.Equal((1, 20), (Own.PlayerLevel, Own.PlayerXP));
    });

    [Theory]
    [InlineData("一二三四五六七八九十", "一二三四五六七八九")]
    [InlineData("ABCDEFGHIJKLMN", "ABCDEFGHIJKL")]
    [InlineData("abcdefghijklmnopq喵喵", "abcdefghijklmnopq喵")]
    [InlineData("  Mimi ", "Mimi")]
    [InlineData("abcdefghijklmnopq😺😺", "abcdefghijklmnopq😺")]
    [InlineData(null, "")]
    public void A_name_is_cut_where_its_room_ends_and_never_within_a_character(string? typed, string kept) => Assert.Equal(kept, NickName.VerifyName(typed));

    [Fact]
    public void The_first_new_name_is_free_the_second_costs_99_once_and_others_find_it() => Device.Play(async device =>
    {
        await Cloud.Connection.Ask(new BuyOnTrial("Product2"));
        await TapCloud.Instance.CollectPaid();
        int had = Own.Voucher;
        var home = new MainMenu();
        device.Show(home);
        string before = Own.UserName;
        foreach (string refused in (string[])["", "😺😺😺😺😺😺😺😺😺😺😺😺"])
        {
            await Rename(refused);
            Assert.Equal((before, true), (Own.UserName, NewNameView.Of(home).IsShown));
            device.Tap("nameCancel");
        }
        foreach (var (name, costs) in ((string, int)[])[("毛线球", 0), ("Mimi", 99)])
        {
            await Rename(name);
            device.Tap("confirmLabel");
            await device.Until(() => home.Root.Find<Widget>("NameText").Text == name);
            await TapDataStorage.Instance.Settled();
            Assert.Equal(had -= costs, await TapDataStorage.Instance.GetVoucher());
            Assert.Equal(Own.ObjectId, Assert.Single((await TapFriendsAPI.Instance.SearchUserByName(name))!).User.Id);
            device.Screen.Run(.1f, .05f);
        }

        async Task Rename(string name)
        {
            device.Tap("ChangeNameButton");
            device.Type("nameInput", name);
            device.Tap("nameConfirm");
            device.Tap("nameConfirm");                 // impatient
            for (int i = 0; i < 20; i++)
            {
                device.Screen.Run(.05f, .05f);
                await Task.Delay(10);
            }
        }
    });
}
