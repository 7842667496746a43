/*
 * Checks on a test device with a server when the rankings load, reload and change. Rankings holds
 * the lists for a scene, while QualifyingView, LeaderboardView and PlayerView are the pages that
 * show them or prompt a new request. The tests change rank rows or friendships on the server,
 * close and reopen a page, and wait for the new state to reach the client. Frames are run after a
 * page closes and before it opens again.
 */
using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Ranks;

[Trait("Needs", "server")]
public sealed class RankTests
{
    /// <summary>Players have no rank on the server before their first ranked match.</summary>
    [Fact]
    public void Rankings_show_the_first_star_of_a_new_player() => TestDevice.Play(async device =>
    {
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        // The friends' list must have loaded before the page opens, so that the star is looked up
        // in a real answer.
        await device.Until(() => rankings.friendsRankingInfos != null);
        Panel.GetOrCreate<QualifyingView>(device.Screen.Scene).Open();
        await device.Until(() => rankings.GetOwnEntry(isLadder: false, isFriends: true).Stars == 1);
    });

    [Fact]
    public void Rankings_are_requested_again_only_after_the_first_ranked_match() => TestDevice.Play(async device =>
    {
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        await device.Until(() => rankings.AreLoaded && Cloud.Connection.PendingRequests == 0);
        // Keeping the list object shows whether a load took place, since a new answer puts a
        // different object in the field, even with equal content.
        var oldEntries = rankings.friendsRankingInfos;
        var page = Panel.GetOrCreate<QualifyingView>(device.Screen.Scene);
        page.Open();
        await device.Until(() => device.IsShown("playBtn"));
        await device.Until(static () => Cloud.Connection.PendingRequests == 0);
        // A second of frames gives the page the chance to send an unwanted request before the
        // lists are compared.
        device.Screen.Run(1, .05f);
        Assert.Same(oldEntries, rankings.friendsRankingInfos);
        page.Close();
        device.Screen.Run(.1f, .05f);
        // This rank row stands for the first ranked match; the next opening has to replace the old
        // list.
        await device.GivePlayer<PlayerRank>(static rank => rank.level = 7);
        page.Open();
        await device.Until(() => !ReferenceEquals(oldEntries, rankings.friendsRankingInfos));
    });

    [Fact]
    public void Rankings_drop_a_former_friend_when_they_open_again() => TestDevice.Play(async device =>
    {
        var (_, friend) = await device.AddFriend();
        await device.Server.ChangeRow(friend.Id, static (PlayerRank rank) =>
        {
            rank.userName = "Mimi";
            rank.level = 9;
            rank.stars = 1;
        });
        var page = Panel.GetOrCreate<LeaderboardView>(device.Screen.Scene);
        var rankings = Rankings.GetOrCreate(device.Screen.Scene);
        // The first pass expects the friend in the list. The second ends the friendship and
        // expects the entry to be gone.
        foreach (bool isFriend in (bool[])[true, false])
        {
            if (!isFriend) await TapFriendsAPI.Instance.DeleteFriend(friend.Id);
            page.OnChangeActive(0);
            await device.Until(() =>
            {
                var entries = rankings.GetEntries(isLadder: false, isFriends: true);
                // Both conditions must hold in the same check: the lists are up to date, and the
                // friend's presence equals isFriend.
                return rankings.AreCurrent && isFriend == entries.Exists(entry => entry.UserId == friend.Id);
            }, $"the rankings are current, and the friend is listed: {isFriend}");
            page.Close();
            device.Screen.Run(.1f, .05f);            // a player can't close and open it within one frame
        }
    });

    [Fact]
    public void Ladder_page_opens_the_rankings_of_the_ladder() => TestDevice.Play(async device =>
    {
        await Qualifying.EnsureTiersLoaded();
        var page = Panel.GetOrCreate<QualifyingView>(device.Screen.Scene);
        var board = Panel.GetOrCreate<LeaderboardView>(device.Screen.Scene);
        // The ladder comes first, so the second pass also proves that Open leads back to the
        // ordinary rankings after OpenLadder.
        foreach (var (open, title) in ((Action, string)[])[(page.OpenLadder, "好友天梯榜"), (page.Open, "好友排位榜")])
        {
            open();
            page.Widgets.Find<Widget>("rankings").Click();
            device.Screen.Run(.1f, .05f);
            Assert.Equal(MenuManager.Localization(title), board.Widgets.Find<Widget>("title").Text);
            board.Close();
            page.Close();
            device.Screen.Run(.1f, .05f);
        }
    });

    [Fact]
    public void Profile_shows_the_current_rank_each_time_it_opens() => TestDevice.Play(async device =>
    {
        await Qualifying.EnsureTiersLoaded();
        var (_, friend) = await device.AddFriend();
        var page = Panel.GetOrCreate<PlayerView>(device.Screen.Scene);
        // The second pass changes a rank that the page has already shown, so a remembered level 5
        // would fail at level 9.
        foreach (int level in (int[])[5, 9])
        {
            await device.Server.ChangeRow(friend.Id, (PlayerRank rank) => rank.level = level);
            page.Show(friend.Id, "", friend.Nickname);
            // Stored levels start at 1 and the names are looked up from 0: level 5 asks for index
            // 4, and level 9 for index 8.
            string name = UserManager.Instance.GetQualifyingLevelName(level - 1, isHomePage: false);
            await device.Until(() => page.Widgets.Find<Widget>("rankTxt").Text == name);
            page.Close();
            device.Screen.Run(.1f, .05f);
        }
    });

    /// <summary>The player has more friends than a single request can load.</summary>
    [Fact]
    public void Rankings_include_all_friends_however_many_there_are() => TestDevice.Play(async device =>
    {
        const int friendCount = 600;
        // Each friend needs three rows, so 600 friends make 1800 rows in one call. The friend
        // infos are read afterwards, because the client has to know the new friendships before it
        // loads rankings.
        await device.Server.InsertRow(Enumerable.Range(0, friendCount).SelectMany(static i => Friend("friend" + i, i)));
        await TapFriendsAPI.Instance.InitFriendInfos();
        var rankings = await Rankings.GetOrCreate(device.Screen.Scene).GetOrLoad();
        foreach (bool isLadder in (bool[])[false, true])
        {
            // The own entry counts even with no rank or score. A friend missing from the ladder
            // answer has level 0 and score 0 and drops out, so the ladder reaches 601 only if all
            // friends' rows were loaded.
            int count = rankings!.GetEntries(isLadder, isFriends: true)
                .Count(static entry => entry.IsOwn || entry.Level + entry.Score > 0);
            Assert.Equal((isLadder, friendCount + 1), (isLadder, count));
        }

        // Builds a profile with a ladder score, a rank, and a friendship that belongs to the local
        // player. Levels run from 1 to 9 and repeat: number 8 gets level 9, number 9 gets level 1
        // again.
        static (string, string, object, string?)[] Friend(string id, int number) =>
        [
            (PlayerProfile.Class, id, new { nickname = id, score = number }, id),
            (PlayerRank.Class, id, new { userId = id, userName = id, level = 1 + number % 9, stars = 1 }, null),
            (Server.Friendship.Class, UserManager.Instance.ObjectId, new { other = id }, null)
        ];
    });
}
