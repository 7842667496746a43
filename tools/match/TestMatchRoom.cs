using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Puts players into a room whose match begins at once, without a lobby.</summary>
static class TestMatchRoom
{
    /// <param name="rules">
    /// fingerprint of the clients' rules. Without it, players can't return to their match after the server's rules have
    /// changed
    /// </param>
    /// <param name="room">name of the room; by default one that nobody can guess</param>
    /// <returns>the requests with which the players enter the match</returns>
    public static async Task<EnterMatch[]> Create(IReadOnlyList<Connection> players, MatchModeType mode,
        Properties? extraProperties = null, string rules = "", string? room = null)
    {
        room ??= RoomProperties.CreatePrivateName();
        var properties = new Properties
        {
            { RoomProperties.Mode, mode }, { RoomProperties.HasBots, true }, { RoomProperties.HasStarted, true }
        };
        for (int i = 0; i < players.Count; i++)
            properties.Add(RoomProperties.GetSideKey(players[i].SignedIn!.User.Id), i % 2);
        properties.Merge(extraProperties ?? []);
        var options = new RoomOptions(Math.Max(MatchMode.Of(mode).Seats, players.Count))
        {
            Properties = properties, PlayerTtl = 60_000, EmptyRoomTtl = 60_000
        };
        var guests = players.Select(player => new RoomClientIdentity("eu", rules, player.Id, 1)).ToArray();
        for (int i = 0; i < players.Count; i++)
        {
            var method = i == 0 ? JoinMethod.Create : JoinMethod.Join;
            await players[i].Request(new JoinRoom(guests[i], NextNumber(), method, room, Options: options));
        }
        return [.. guests.Select(client => new EnterMatch(client, room))];
    }

    static readonly Lock gate = new();
    static long lastNumber;

    /// <summary>
    /// Returns a number for a request to the room service. It is always higher than the last one, even if the clock
    /// hasn't advanced, because a repeated number would lead to the same room.
    /// </summary>
    public static long NextNumber()
    {
        lock (gate)
        {
            lastNumber = Math.Max(lastNumber + 1, Environment.TickCount64);
            return lastNumber;
        }
    }
}
