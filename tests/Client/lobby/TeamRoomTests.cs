using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Settings;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A player and his friends, from the call into his room to the search that they end or lose together.</summary>
[Trait("Needs", "server")]
public sealed class TeamRoomTests
{
    [Fact]
    public void A_friend_who_stops_the_search_ends_it_for_both_and_they_meet_in_their_room() => Device.Play(async device =>
    {
        var (home, room, friend) = await Search(device);
        await friend.Leave(room);
        await device.Until(() => Here == home && !Menu.isMatching && device.HasRead("不再匹配，搜索结束了"));
        Assert.False(Menu.Team.CanStart);                                           // the friend may still come
        await device.Until(static () => Menu.Team.CanStart);
    });

    [Fact]
    public void Whom_he_has_called_he_hears_as_any_other_once_that_friend_has_come_or_was_silent_for_long() => Device.Play(async device =>
    {
        var (road, user) = await device.Befriend();
        await road.Ask(new SetPresence(Online: true, Keys: new() { ["appVersion"] = MenuManager.matchVersion }));
        var friend = new Mate(road, user);
        string room = await Gather(device);
        async Task<bool> IsCalled() => (await road.Ask(new ListFriends(0, 1))).Single().RichPresence?.ContainsKey(Invitation.Key) == true;
        // Where the server is slow, that friend has been silent for long before he hears it: then he is called again.
        Task Invite() => device.Until(() =>
        {
            if (!Menu.Team.HasCalled(user.Id) && TapFriendsAPI.Instance.GetFriendInfo(user.Id) is { RichPresence: not null } known) Menu.Team.Invite(known);
            return IsCalled();
        });

        await Invite();
        device.Screen.Run(31, 1);
        await device.Until(async () => !await IsCalled());
        await Invite();
        await device.Until(() => friend.IsLetInto(room));
        await device.Until(async () => !await IsCalled());
        await friend.Leave(room);
        await road.Ask(new SetPresence(true, new() { ["opType"] = Invitation.Key, [Invitation.Key] = $"theirs/{Own.ObjectId}/0" }));
        await device.Until(() => device.IsShown("invitation"));
    });

    /// <summary>Two seats are free, and he doesn't know who has time.</summary>
    [Fact]
    public void Four_friends_are_called_at_once_and_each_reads_it() => Device.Play(async device =>
    {
        (Connection Road, User User)[] friends = [await device.Befriend(), await device.Befriend(), await device.Befriend(), await device.Befriend()];
        string room = await Gather(device);
        Call();
        Assert.All(friends, static friend => Assert.True(Menu.Team.HasCalled(friend.User.Id)));
        await device.Until(async () =>
        {
            Call();                                                 // where the server is slow, they may have been silent for long by now
            var said = (await friends[0].Road.Ask(new ListFriends(0, 1))).Single().RichPresence;
            return Array.TrueForAll(friends, friend => Invitation.Read(said).Any(call => (call.Room, call.Player) == (room, friend.User.Id)));
        });

        void Call()
        {
            foreach (var (_, user) in friends)
                if (!Menu.Team.HasCalled(user.Id)) Menu.Team.Invite(new(user, true, new() { ["appVersion"] = MenuManager.matchVersion }));
        }
    });

    [Fact]
    public void A_friend_who_goes_home_as_the_search_begins_ends_it_at_once() => Device.Play(async device =>
    {
        string home = await Gather(device);
        var friend = await Call(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        var gone = new TaskCompletionSource();
        device.Delay = asked => asked.Name == nameof(SeekRoom) ? gone.Task : Task.CompletedTask;
        Menu.Team.OnStartMatching();
        await device.Until(static () => Menu.isMatching);
        await friend.Leave(home, goesHome: true);
        gone.SetResult();
        await device.Until(() => device.HasRead("有好友离开了，匹配已取消"));
        await device.Until(() => Here == home && Menu.Team.CanStart);
    });

    [Fact]
    public void Who_signs_out_says_farewell_and_his_friends_search_without_him() => Device.Play(async device =>
    {
        var (_, room, friend) = await Search(device);
        string me = Own.ObjectId;
        device.Delay = asked => asked.Name == nameof(LeaveRoom) ? Task.Delay(500) : Task.CompletedTask;         // clock: his line is slow
        bool isSaid = false;
        device.Answered = asked => isSaid |= asked.Name == nameof(LeaveRoom);
        await LoginManager.Instance!.Leave();
        Assert.True(isSaid, "he is out before his friends can know it");
        await device.Until(() => friend.HasHeard(room, has => has.Get(InRoom.Stopped).Contains(me)));
    });

    [Fact]
    public void Who_has_yet_to_answer_when_a_friend_declines_the_match_reads_so_at_once_and_does_not_pay_for_it() => Device.Play(async device =>
    {
        string home = await Gather(device, played: 0);
        var friend = await Call(device, played: 0);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        await device.Until(() => Menu.isMatching && Here != null && Here != home);
        string search = (await friend.Search(home)).Name;
        Assert.NotEqual(home, search);
        await device.Until(() => device.IsShown("refuseBtn"));
        var declines = await friend.Decline(search);
        await device.Until(() =>
        {
            declines();
            return device.HasRead("没来参加对局");
        });
        Assert.Equal(0, Own.SuspensionTime);
    });

    [Fact]
    public void Who_accepts_an_invitation_sees_the_room_of_his_friend_and_nothing_else_then_and_afterwards() => Device.Play(async device =>
    {
        await Open(device);
        var (road, user) = await device.Befriend();
        await new Mate(road, user).Enter(Seeking.Create, "theirs", new(3));
        var scene = device.Screen.App.Scenes.All[0];
        scene.Root.Component<NoticeView>()?.ShowNotice();
        Panel.Of(scene, "gear")!.Open();
        SelectionHero.Of(scene, static _ => { }).ChangeActive();
        device.Screen.App.Stage.Root.ComponentBelow<LanguageView>()!.OnChangeActive();
        PopUpUI.Of(scene).ShowPopUp("", "?", "yes", "no");
        NewNameView.Of(scene).Show("", "code", static _ => { });
        await road.Ask(new SetPresence(true, new() { ["opType"] = "inviteable", ["inviteable"] = $"theirs/{Own.ObjectId}/0" }));
        await device.Until(() => device.IsShown("invitation"));
        device.Screen.App.Stage.Tap(scene.Root.Find("invitation").Find("confirmLabel"));
        await device.Until(static () => Here == "theirs");
        device.Screen.Run(.5f, .05f);
        Assert.Equal(["data/screens/team.json"], Seen());
        Panel.In(scene, "team")!.Close();
        Panel.In(scene, "modes")!.Close();                                          // one step back from each room
        device.Screen.Run(.5f, .05f);
        Assert.Equal(["data/screens/menu.json"], Seen());

        string[] Seen() =>
            [.. scene.Root.Kids.Where(static kid => kid.Visible && kid.Name is not ("" or "messages")).Select(static kid => kid.Table ?? kid.Name)];
    });

    /// <summary>A friend calls him while he is on his way there.</summary>
    [Fact]
    public void His_own_room_opens_under_the_question_of_a_friend() => Device.Play(async device =>
    {
        await Open(device);
        var (road, _) = await device.Befriend();
        await road.Ask(new SetPresence(true, new() { [Invitation.Key] = $"theirs/{Own.ObjectId}/0" }));
        await device.Until(() => device.IsShown("invitation"));
        Menu.PlayGame((int)MatchModeType.Matching);
        await device.Until(static () => Menu.Team.CanStart && Menu.Team.Seats[0] != null);
        device.Screen.App.Stage.Tap(device.Screen.App.Stage.Root.Find("invitation").Find("cancelLabel"));       // a test can't tap what lies below
        await device.Until(async () => (await road.Ask(new ListFriends(0, 1))).Single().RichPresence?.ContainsKey("declined") == true);
    });

    [Fact]
    public void Two_who_come_in_the_same_moment_both_get_a_seat() => Device.Play(async device =>
    {
        await Gather(device);
        await Task.WhenAll(Call(device), Call(device));
        await device.Until(static () => Menu.Team.Seats.Select(static seat => seat?.UserId).Distinct().Count(static id => id != null) == 3);
    });

    /// <summary>Somebody else has opened a room, and this player is called there.</summary>
    [Fact]
    public void A_room_that_has_gone_on_without_a_player_tells_him_so() => Device.Play(async device =>
    {
        await Open(device);
        var host = await Mate.Come(device);
        string me = Own.ObjectId;
        var cases = new (Properties? Room, string? Reads, Func<bool> Then)[]
        {
            (new(), null, static () => Menu.Page == MenuPage.TeamRoom && MenuManager.Room!.PlayerCount == 2),
            (new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [host.Id] } }, "该房间已开始匹配", IsHome),
            (new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [host.Id, me] }, { InRoom.Leader, host.Id } }, "开始匹配了", static () => Menu.isMatching),
            (new() { { InRoom.SentOut, [host.Id, me] } }, "由于您游戏未准备，已被踢出该房间", IsHome),
            (new() { { InRoom.HasBegun, true } }, "该房间已开始游戏", IsHome),
            (null, "该房间已解散", IsHome)
        };
        for (int i = 0; i < cases.Length; i++)
        {
            var (room, words, then) = cases[i];
            if (room != null) await host.Enter(Seeking.Create, "room" + i, new(3) { Properties = room });
            Menu.Follow("room" + i, MatchModeType.Matching);
            await device.Until(() => (words == null || device.HasRead(words)) && then());
            Game.GoHome();
            await device.Until(IsHome);
            if (room != null) await host.Leave("room" + i);
        }

        static bool IsHome() => Menu.IsAtHome && Game.Guide.Here == null;
    });
}
