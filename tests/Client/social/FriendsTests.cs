using Velmora.Client.Lobby;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Social;

[Trait("Needs", "server")]
public sealed class FriendsTests
{
    [Fact]
    public void A_tap_means_the_friend_in_the_row_though_the_list_has_another_order_by_now() => Device.Play(async device =>
    {
        for (int i = 0; i < 2; i++)
        {
            var (_, friend) = await device.Befriend();
            await device.Server.Give(friend.Id, (Person person) => person.nickname = "friend " + i);
        }
        await TapFriendsAPI.Instance.InitFriendInfos();
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        var room = Panel.Of<RoomView>(home);
        room.Open();
        device.Screen.Run(.5f, .05f);
        var row = room.Widgets.Find<ScrollList>("friendsParent").Kids[0];
        UserManager.Instance.friendInfos.Reverse();
        device.Screen.App.Stage.Tap(row.Find("chatBtn"));
        Assert.Contains(Panel.Of<ChatView>(home).Widgets.Find<Widget>("friendNameTxt").Text, row.Find<Widget>("nameTxt").Text);
    });

    /// <summary>He became one after home had read how far its player's friends have come.</summary>
    [Fact]
    public void A_friend_s_badge_follows_him() => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        await device.Until(static () => UserManager.Instance.areFriendsKnown);
        var (_, friend) = await device.Befriend();
        var page = Panel.Of(device.Screen.App.Scenes.All[^1], "friends")!;
        foreach (int level in (int[])[3, 20])
        {
            await device.Server.Give(friend.Id, (PlayerRank rank) => (rank.userId, rank.level) = (friend.Id, level));
            page.Open();
            string badge = UserManager.Instance.rankingSmallIcons[level - 1];
            var friends = page.Widgets.Find<ScrollList>("itemParent");
            await device.Until(() => friends.Kids is [var row, ..] && row.Find<Widget>("rankIcon") is { Visible: true } icon && icon.Look == badge);
            page.Close();
            device.Screen.Run(.5f, .05f);
        }
    });

    [Fact]
    public void A_friend_s_card_says_what_he_does_also_when_that_changes() => Device.Play(async device =>
    {
        var (road, friend) = await device.Befriend();
        device.Show(new MainMenu());
        var card = Panel.Of<PlayerDetails>(device.Screen.App.Scenes.All[^1]);
        card.ShowCard(friend.Id, "", "Mimi", new(900, 500));
        foreach (var (said, read) in ((string?, string)[])[("匹配&" + DateTimeUtil.GetSecondsTimestamp(), "1分钟"), ("匹配中", "匹配中"), (null, "在线")])
        {
            await road.Ask(new SetPresence(Online: true, Keys: new() { ["status"] = said }));
            await device.Until(() => card.Widgets.Find<Widget>("cardStateTxt").Text.Contains(read));
        }
    });

    [Fact]
    public void What_is_done_about_a_player_is_told_when_the_server_has_done_it() => Device.Play(async device =>
    {
        const string sent = "已发送好友申请", blocked = "拉黑成功，不会收到该玩家聊天信息", failed = "没连上服务器，请再试一次";
        var (_, user) = await device.Server.Enter();
        var card = Panel.Of<PlayerDetails>(device.Screen.Scene);
        foreach (bool isCutOff in (bool[])[true, false])
        {
            device.IsCutOff = isCutOff;
            foreach (string button in (string[])["addFriendBtn", "blockBtn"])
            {
                card.Show(user.Id, "", "Mimi", level: 0);
                device.Screen.Run(.5f, .05f);
                device.Tap(button);
            }
            device.Screen.Run(.5f, .05f);
            device.Tap("confirmLabel");
            await device.Until(() => isCutOff ? device.HasRead(failed) : device.HasRead(sent) && device.HasRead(blocked));
            if (isCutOff) Assert.Equal([failed], device.Screen.Heard);                     // to ask for friendship waits for the line
        }
    });

    [Fact]
    public void Somebody_is_found_by_his_name_and_by_the_ID_in_his_settings() => Device.Play(async device =>
    {
        var (road, user) = await device.Server.Enter();
        await device.Server.Give(user.Id, (Person person) => person.nickname = "Mimi");
        device.Show(new MainMenu());
        var page = Panel.Of<FriendsView>(device.Screen.App.Scenes.All[^1]);
        page.Open();
        device.Screen.Run(.5f, .05f);
        foreach (string typed in (string[])["mIMI", user.ShortId])
        {
            device.Type("input", typed);
            device.Tap("search");
            await device.Until(() => device.IsShown("addBtn"));
            device.Tap("addBtn");
            await device.Until(() => !device.IsShown("popUpView"));
            device.Screen.Run(.5f, .05f);
        }
        FriendRequest[] asked = [];
        await Wait.Until(async () => (asked = await road.Ask(new ListFriendRequests(0, 9))).Length > 0);
        Assert.Equal(UserManager.Instance.ObjectId, Assert.Single(asked).From.Id);
    });
}
