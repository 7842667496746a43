using System.Diagnostics;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Players in a team room who search for matches without a lobby. They poll the room, as clients do.</summary>
sealed class TestTeam
{
    static readonly TimeSpan idleInterval = TimeSpan.FromSeconds(1), pollInterval = TimeSpan.FromSeconds(.1),
        maxWait = TimeSpan.FromMinutes(2);

    readonly Connection leader;

    TestTeam(Connection leader) => this.leader = leader;

    /// <summary>The name of the team room.</summary>
    public string Room { get; } = RoomProperties.CreatePrivateName();

    static RoomClientIdentity Guest(Connection player) => new("eu", "", player.Id, 1);

    /// <summary>The options with which clients open a team room.</summary>
    public static RoomOptions Options(MatchModeType mode) => new(MatchMode.Of(mode).HasTeamRoom ? 3 : 1)
    {
        IsVisible = false, PlayerTtl = 60_000, EmptyRoomTtl = 60_000,
        Properties = new() { { RoomProperties.RoomType, RoomProperties.TeamRoomType }, { RoomProperties.Mode, mode } }
    };

    /// <param name="players">the leader first</param>
    public static async Task<TestTeam> Gather(MatchModeType mode, params Connection[] players)
    {
        var team = new TestTeam(players[0]);
        foreach (var player in players)
        {
            await player.Request(new LoadPlayer());
            await player.Request(new JoinRoom(Guest(player), TestMatchRoom.NextNumber(), JoinMethod.JoinOrCreate,
                team.Room, Options: Options(mode)));
            _ = team.KeepPolling(player);
            if (player == players[0])
                await team.UpdateProperties(player, new() { { RoomProperties.InvitedPlayers,
                    [.. players.Select(static connection => connection.SignedIn!.User.Id)] } });
        }
        return team;
    }

    /// <summary>Gathers the players, and lets them search.</summary>
    public static async Task<TestTeam> Search(MatchModeType mode, params Connection[] players)
    {
        var team = await Gather(mode, players);
        await team.StartSearch();
        return team;
    }

    async Task KeepPolling(Connection player)
    {
        while (true)
            try
            {
                await Task.Delay(idleInterval);                 // wall clock: players who send nothing count as absent
                await player.Request(new PollRooms(Guest(player), Room));
            }
            catch (CloudException exception) when (exception.IsTransient) { }
            catch (Exception exception) when (exception is CloudException or OperationCanceledException) { return; }
    }

    public Task StartSearch() => UpdateProperties(leader, new() { { RoomProperties.IsSearching, true } });

    Task UpdateProperties(Connection player, Properties changes) =>
        player.Request(new UpdateRoom(Guest(player), Room, [new(TestMatchRoom.NextNumber(), changes)]));

    /// <summary>Returns the room's current state.</summary>
    public async Task<RoomState> Poll() => (await leader.Request(new PollRooms(Guest(leader), Room))).Room!;

    /// <summary>Waits until the search has ended.</summary>
    /// <returns>the match, or null if there is none</returns>
    public async Task<string?> FindMatch()
    {
        for (var watch = Stopwatch.StartNew(); watch.Elapsed < maxWait; await Task.Delay(pollInterval))
        {
            var properties = (await Poll()).Properties;
            if (properties.Get(RoomProperties.Match) is { Length: > 0 } match) return match;
            if (!properties.Get(RoomProperties.IsSearching)) return null;
        }
        return null;
    }

    /// <summary>Reports to the room that a player has returned from the match.</summary>
    public Task ReturnFrom(string match, Connection player) =>
        UpdateProperties(player, new() { { RoomProperties.Match, match } });

    /// <returns>the match for which the player has to stay in the room, or an empty string</returns>
    public Task<string> Leave(Connection player, string knownMatch = "", bool keepsSeat = false) =>
        player.Request(new LeaveRoom(Guest(player), Room, keepsSeat, knownMatch));
}
